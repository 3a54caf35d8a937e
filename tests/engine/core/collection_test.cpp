/*
 * Tests that a collection with name lookup asks an item for its name on Add, and which failures to
 * tell it are accepted.
 */
#include "core/collection.h"

#include "engine/session/session_fixture.h"

namespace tv {
namespace {

using Items =
    QEObjectCollectionWithNameLookup<IQETypeMappingItems, IQETypeMappingItem, &IQETypeMappingItem::get_NativeTypeName>;

// A host's object that can't tell its name.
class Nameless final : public ComObject<Dispatch<IQETypeMappingItem>> {
 public:
  explicit Nameless(HRESULT reason) : reason_(reason) {}
  HRESULT get_Session(IQESession**) override { return E_NOTIMPL; }
  HRESULT get_NativeTypeName(BSTR*) override { return reason_; }
  HRESULT get_MappedType(QEValueTypeEnum*) override { return E_NOTIMPL; }

 private:
  const HRESULT reason_;
};

using Collection = SessionTest;

TEST_F(Collection, ItemHasNoNameOnlyWhenItSaysSo) {
  // E_NOTIMPL means that the item has no name, and it is added all the same. Another failure goes
  // back to the caller and leaves the collection as it was.
  const auto items = make<Items>(session->sessionLink());
  EXPECT_EQ(items->Add(make<Nameless>(E_NOTIMPL).get()), S_OK);
  EXPECT_EQ(items->Add(make<Nameless>(E_OUTOFMEMORY).get()), E_OUTOFMEMORY);
  EXPECT_EQ(items->size(), 1u);
}

}  // namespace
}  // namespace tv
