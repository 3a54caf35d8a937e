/*
 * Answers a host's question for foreign keys: turns the two optional tables into driver records,
 * has the data source fetch the keys and wraps each one in an object of a read-only collection.
 */
#include "catalogue/cqe_foreign_key_info.h"
#include "core/messages.h"
#include "session/cqe_connection.h"
#include "session/tables/cqe_table.h"
#include "session/tables/cqe_tables.h"

namespace tv {

// A host gives a table or the name of one; anything else stands for none.
std::optional<Owned<DbTableInfo>> CQEConnection::recordOfTable(const VARIANT& table) {
  ComPtr<IQETable> found;
  if (VariantIsInterface(table)) found = query<IQETable>(VariantGetInterface(table));
  else if (VariantIsString(table)) found = tables().findKnown(VariantGetString(table));
  else return std::nullopt;
  // An object that isn't a table and a name that isn't known are errors. Taking them for none
  // would drop the restriction the host asked for.
  if (!found) throw QEException(E_INVALIDARG);
  return TableToDbTableInfo(found.get());
}

HRESULT CQEConnection::GetForeignKeyInfo(VARIANT primaryKeyTable, VARIANT foreignKeyTable,
                                         IQEForeignKeyInfoItems** items) {
  return answer(items, [&] {
    if (!isOpenNow()) throw QEException(QE_E_CONNECTION_CLOSED, message::connectionIsClosed);
    // Both records have to outlive the fetch, which gets bare pointers into them, or null for a
    // side not given.
    const auto primaryKeyRecord = recordOfTable(primaryKeyTable);
    const auto foreignKeyRecord = recordOfTable(foreignKeyTable);
    const auto keys = source_->fetchForeignKeys(primaryKeyRecord ? primaryKeyRecord->get() : nullptr,
                                                foreignKeyRecord ? foreignKeyRecord->get() : nullptr);

    const auto list = make<CQEForeignKeyInfoItems>(sessionLink(), readOnlyCollection);
    for (const auto& key : keys) list->addObject(make<CQEForeignKeyInfo>(sessionLink(), tables(), *key).get());
    return list;
  });
}

}  // namespace tv
