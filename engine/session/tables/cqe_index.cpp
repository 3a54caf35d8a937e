#include "session/tables/cqe_index.h"

#include "core/getters.h"
#include "driverkit/records.h"
#include "session/tables/cqe_fields.h"

namespace tv {

IndexDescription describe(const DbIndexInfo& record) {
  IndexDescription index{
      .name = std::u16string(textOf(record.name)),
      .isPrimaryKey = record.isPrimaryKey == 1,
      .hasUniqueValues = record.hasUniqueValues == 1,
  };
  for (std::uint32_t i = 0; i < record.fieldCount; ++i)
    if (const auto name = textOf(record.fieldNames[i]); !name.empty()) index.fieldNames.emplace_back(name);
  return index;
}

IndexDescription describe(IQEIndex* index) {
  if (const auto own = engineObject<CQEIndex>(index)) return own->description();
  IndexDescription description{
      .name = ask(index, &IQEIndex::get_Name),
      .isPrimaryKey = ask(index, &IQEIndex::get_IsPrimaryKey) != VARIANT_FALSE,
      .hasUniqueValues = ask(index, &IQEIndex::get_HasUniqueValues) != VARIANT_FALSE,
  };
  ComPtr<IQEFields> fields;
  ThrowIfFailed(index->get_Fields(fields.put()));
  for (const auto& field : itemsOf<IQEField>(fields.get()))
    description.fieldNames.push_back(ask(field.get(), &IQEField::get_Name));
  return description;
}

HRESULT CQEIndex::get_Fields(IQEFields** fields) {
  return answer(fields, [&] {
    const auto found = make<CQEFields>(sessionLink(), readOnlyCollection);
    const auto tableFields = ask(&table_, &IQETable::get_Fields);
    for (const std::u16string& name : index_.fieldNames)
      if (const auto field = findItem<IQEField>(tableFields.get(), Variant(name))) found->addObject(field.get());
    return found;
  });
}

HRESULT CQEIndex::Update(IQEIndex* index, VARIANT_BOOL* isChanged) {
  if (!index || !isChanged) return report(E_POINTER);
  *isChanged = VARIANT_FALSE;
  return method([&] {
    IndexDescription current = describe(index);
    isOffline_ = false;
    if (current == index_) return;
    *isChanged = VARIANT_TRUE;
    index_ = std::move(current);
  });
}

}  // namespace tv
