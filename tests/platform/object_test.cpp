/*
 * Checks how objects built on ComObject answer for their interfaces, count references and end.
 * Small classes cover the special cases: an interface at an offset inside its class, a part that
 * shares the identity of its outer object, an object that is not deleted by Release, and a
 * reference taken during destruction. ModuleUse::count serves as the leak check, as it must return
 * to its starting value once the objects are gone. The last test repeats this across a module
 * boundary.
 */
#include <gtest/gtest.h>
#include <tvplatform/module.h>

#include "platform/note.h"

using tv::ComPtr;

namespace {

struct IStamp : IUnknown {
  static constexpr GUID iid = tv::guid("5A2A1F60-2C5D-4F0E-9B52-6E1C4A6F0B10");
  virtual std::int32_t Number() = 0;
};

// An implementation whose interface is not its first base.
class Stamp : public std::u16string, public IStamp {
 public:
  std::int32_t Number() override { return 7; }
};

// IStamp follows a string base inside Stamp, so its pointer differs from the start of the object
// and must be adjusted by a proper cast. The dispatch methods are there only to make the class
// concrete.
class StampedNote : public tv::ComObject<IPaper, Stamp> {
  HRESULT GetTypeInfoCount(std::uint32_t*) override { return E_NOTIMPL; }
  HRESULT GetTypeInfo(std::uint32_t, std::uint32_t, ITypeInfo**) override { return E_NOTIMPL; }
  HRESULT GetIDsOfNames(const GUID&, const char16_t* const*, std::uint32_t, std::uint32_t, std::int32_t*) override {
    return E_NOTIMPL;
  }
  HRESULT Invoke(std::int32_t, const GUID&, std::uint32_t, std::uint16_t, DISPPARAMS*, VARIANT*, EXCEPINFO*,
                 std::uint32_t*) override {
    return E_NOTIMPL;
  }
  HRESULT get_Owner(IUnknown** owner) override {
    // The caller receives a reference of its own, so it is added before the pointer is handed out.
    unknown()->AddRef();
    *owner = unknown();
    return S_OK;
  }
};

// Answers for IStamp with a part.
class Album : public tv::ComObject<IEnumVARIANT> {
 public:
  // The part receives the outer object's identity, while stamp_ keeps the part's own IUnknown.
  Album() : stamp_(tv::Aggregated<StampedNote>::make(unknown())) {}

  HRESULT QueryInterface(const GUID& iid, void** object) override {
    // stamp_ has to answer this by itself. If it passed the question on to the outer object, the
    // two would call each other without end.
    return iid == IStamp::iid ? stamp_->QueryInterface(iid, object) : ComObject::QueryInterface(iid, object);
  }
  HRESULT Next(std::uint32_t, VARIANT*, std::uint32_t*) override { return E_NOTIMPL; }
  HRESULT Skip(std::uint32_t) override { return E_NOTIMPL; }
  HRESULT Reset() override { return E_NOTIMPL; }
  HRESULT Clone(IEnumVARIANT**) override { return E_NOTIMPL; }

 private:
  ComPtr<IUnknown> stamp_;
};

// Ends when its owner says so.
class OwnedStamp : public tv::ComObject<IStamp> {
 public:
  ~OwnedStamp() override = default;
  std::uint32_t Release() override {
    // Counts down but deletes nothing, which lets the object live on the stack.
    --references_;
    return 1;
  }
  std::int32_t Number() override { return static_cast<std::int32_t>(references_); }
};

// Lends itself out while it ends.
class LastWords : public tv::ComObject<IStamp> {
 public:
  std::int32_t Number() override { return 0; }

 private:
  // The query adds and releases a reference while the object is ending; that release must not
  // start a second destruction.
  ~LastWords() override { EXPECT_TRUE(tv::query<IStamp>(unknown())); }
};

}  // namespace

TEST(Object, AnswersEveryInterfaceWithOneIdentity) {
  const std::int32_t objects = tv::ModuleUse::count();
  {
    const auto note = tv::make<Note>();
    EXPECT_EQ(tv::ModuleUse::count(), objects + 1);
    for (const GUID& iid : {IUnknown::iid, IDispatch::iid, IPaper::iid, INote::iid, ISupportErrorInfo::iid}) {
      ComPtr<IUnknown> face;
      ASSERT_EQ(note->QueryInterface(iid, face.putVoid()), S_OK);
      // COM demands that IUnknown, asked for through whichever interface, yields the same pointer.
      EXPECT_EQ(tv::query<IUnknown>(face).get(), note->unknown());
    }
    // Starts out non-null so that the check below proves that the failed query cleared it.
    void* missing = &missing;
    EXPECT_EQ(note->QueryInterface(IStamp::iid, &missing), E_NOINTERFACE);
    EXPECT_EQ(missing, nullptr);
    EXPECT_EQ(note->QueryInterface(IStamp::iid, nullptr), E_POINTER);

    EXPECT_EQ(note->InterfaceSupportsErrorInfo(INote::iid), S_OK);
    // Only INote was named in ErrorInfoFor; its base interface is not included by inheritance.
    EXPECT_EQ(note->InterfaceSupportsErrorInfo(IPaper::iid), S_FALSE);
  }
  EXPECT_EQ(tv::ModuleUse::count(), objects);
}

TEST(Object, FindsAnInterfaceThatIsNotTheFirstBaseOfItsClass) {
  const auto stamp = tv::query<IStamp>(tv::make<StampedNote>());
  EXPECT_EQ(stamp->Number(), 7);
}

TEST(Object, APartIsOneWithItsOuterObject) {
  const std::int32_t objects = tv::ModuleUse::count();
  auto stamp = tv::query<IStamp>(tv::make<Album>());  // now the only reference on the whole
  EXPECT_EQ(stamp->Number(), 7);
  EXPECT_TRUE(tv::isSameObject(stamp.get(), tv::query<IEnumVARIANT>(stamp).get()));
  // Counting on the part's interface counts on the whole, where stamp holds the single reference:
  // 1 becomes 2, then 1 again.
  EXPECT_EQ(stamp->AddRef(), 2u);
  EXPECT_EQ(stamp->Release(), 1u);
  // The album and its part are counted as one object each.
  EXPECT_EQ(tv::ModuleUse::count(), objects + 2);
  stamp.reset();
  EXPECT_EQ(tv::ModuleUse::count(), objects);
}

TEST(Object, AClassMayEndItsObjectsInItsOwnWay) {
  OwnedStamp stamp;
  {
    // take adopts the reference the object was born with, so the count stays 1 and falls to 0 at
    // the end of the block.
    const auto reference = ComPtr<IStamp>::take(&stamp);
    EXPECT_EQ(reference->Number(), 1);
  }
  EXPECT_EQ(stamp.Number(), 0);
}

TEST(Object, MayBeLentOutWhileItEnds) { tv::make<LastWords>(); }

TEST(Object, LivesAndEndsInTheModuleThatMadeIt) {
  const std::int32_t objects = tv::ModuleUse::count();
  const std::u16string path = tv::modulePath(nullptr);
  const tv::ModuleHandle module = tv::loadModule(path.substr(0, path.rfind(u'/')) + u"/test_modules/notes.dll");
  ASSERT_TRUE(module);
  const auto makeNote = reinterpret_cast<INote* (*)()>(tv::findExport(module, "makeNote"));
  const auto useCount = reinterpret_cast<std::int32_t (*)()>(tv::findExport(module, "useCount"));

  auto note = ComPtr<INote>::take(makeNote());
  EXPECT_EQ(useCount(), 1);
  // The library keeps a count of its own, so a note made there leaves the count of the test
  // program unchanged.
  EXPECT_EQ(tv::ModuleUse::count(), objects);
  tv::Bstr text;
  EXPECT_EQ(note->get_Text(text.put()), S_OK);
  EXPECT_EQ(text.view(), u"from afar");
  EXPECT_EQ(note->put_Text(tv::Bstr(u"from here").get()), S_OK);
  // The note's code lies in the module, so its last reference must go before the module is
  // unloaded.
  note.reset();
  EXPECT_EQ(useCount(), 0);
  tv::unloadModule(module);
}
