/*
 * Checks that each thread has one slot for an error object, which reading, clearing or the
 * thread's end empties, with ModuleUse's count showing when objects are released.
 */
#include <gtest/gtest.h>
#include <tvplatform/object.h>

#include <thread>

using tv::ComPtr;

namespace {

// The tests only ask whether the object is kept, so its details are never needed.
class Mishap final : public tv::ComObject<IErrorInfo> {
 public:
  HRESULT GetGUID(GUID*) override { return E_NOTIMPL; }
  HRESULT GetSource(BSTR*) override { return E_NOTIMPL; }
  HRESULT GetDescription(BSTR*) override { return E_NOTIMPL; }
  HRESULT GetHelpFile(BSTR*) override { return E_NOTIMPL; }
  HRESULT GetHelpContext(std::uint32_t*) override { return E_NOTIMPL; }
};

}  // namespace

TEST(ErrorInfo, IsKeptForItsThreadUntilRead) {
  const std::int32_t objects = tv::ModuleUse::count();
  SetErrorInfo(0, tv::make<Mishap>().get());
  std::thread([] {
    ComPtr<IErrorInfo> info;
    // The first thread has already set its object, yet this thread's slot is empty.
    EXPECT_EQ(GetErrorInfo(0, info.put()), S_FALSE);
    SetErrorInfo(0, tv::make<Mishap>().get());  // released when the thread ends
  }).join();
  // After the join only the first thread's object is left, hence the one extra.
  EXPECT_EQ(tv::ModuleUse::count(), objects + 1);

  ComPtr<IErrorInfo> info;
  EXPECT_EQ(GetErrorInfo(0, info.put()), S_OK);
  EXPECT_TRUE(info);
  // The first read emptied the slot. By now info has let go of the object too, so the count is
  // back at its start.
  EXPECT_EQ(GetErrorInfo(0, info.put()), S_FALSE);
  EXPECT_EQ(tv::ModuleUse::count(), objects);

  SetErrorInfo(0, tv::make<Mishap>().get());
  SetErrorInfo(0, nullptr);
  EXPECT_EQ(GetErrorInfo(0, info.put()), S_FALSE);
}
