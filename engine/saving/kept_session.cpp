#include "criteria/cqe_link.h"
#include "query/cqe_query_info.h"
#include "saving/kept_properties.h"
#include "session/cqe_connection.h"
#include "session/cqe_session.h"
#include "session/tables/cqe_expression_field.h"
#include "session/tables/cqe_summary_field.h"
#include "session/tables/cqe_table.h"

namespace tv {

// ---- The session: the root of every file ----

RecordKind CQESession::recordKind() const { return {tag::session, 2306}; }

void CQESession::keep(SavedRecord& record) {
  if (&record.session() != this) failToPersist();  // something of another session is among the objects
  record.contents(
      {tag::connections, tag::connection}, {connections_.begin(), connections_.end()},
      [&](const RecordHeader& header) { return makeSavedConnection(header); },
      [&](const auto& connection) { addConnection(*connection); });

  // Whoever refers to these keeps them.
  const SessionLink link = SessionLink::counted(this);
  const auto keepObjects = [&]<class Object>(const PersistTag& list, const PersistTag& item,
                                             std::type_identity<Object>) {
    record.contents(
        {list, item, 0}, {}, [&] { return make<Object>(link); }, [](const auto&) {});
  };
  keepObjects(tag::summaryFields, tag::summaryField, std::type_identity<CQESummaryField>());
  keepObjects(tag::links, tag::link, std::type_identity<CQELink>());
  if (record.since(2305)) keepObjects(tag::queryInfos, tag::queryInfo, std::type_identity<CQEQueryInfo>());
}

// ---- Connections ----

RecordKind DataSource::recordKind() const { return {tag::connection, 2306}; }

RecordKind CQEConnection::recordKind() const { return source_->recordKind(); }

Persistent* CQEConnection::savedWithin() { return &owner(); }

void CQEConnection::keep(SavedRecord& record) {
  source_->keep(record, [&] { keepOwn(record); });
}

void CQEConnection::keepOwn(SavedRecord& record) {
  std::u16string driver = dbDll() ? dbDll()->settings().dllName : std::u16string();
  record.value(u"DatabaseDLL", driver);
  if (record.isLoading()) source_->setDriver(driver);
  record.value(u"DatabaseType", databaseType_);
  record.value(u"ServerName", serverName_);

  keepProperties(record, tag::logonProperties, &logonProperties(), [&](const ComPtr<CQEProperty>& property) {
    const std::u16string name = ask(property.get(), &IQEProperty::get_Name);
    if (name != u"Use Saved Properties" && name != u"Refreshed From Repository")
      logonProperties().addObject(property.get());
  });
  // A connection without a driver has none; why is the session's latest error.
  if (record.isPreparing()) get_Properties(ComPtr<IQEProperties>().put());
  keepProperties(record, tag::properties, properties_.get(), [&](const auto& property) {
    if (!properties_) properties_ = make<CQEProperties>(sessionLink());
    properties_->addObject(property.get());
    lacksProperties_ = true;
  });

  record.contents(
      {tag::tables, tag::table}, {}, [&] { return make<CQETable>(*this, TableDescription()); }, [](const auto&) {});
  record.contents(
      {tag::expressionFields, tag::expressionField}, {},
      [&] { return make<CQEExpressionField>(*this, u"", FieldDescription()); }, [](const auto&) {});
  if (record.since(2305)) record.value(u"BinaryLogonData", binaryLogonData_);
  if (!record.since(2306)) return;

  // Asked for during a logon, they would stay empty for good.
  if (state_ != QEConnectionOpening) ThrowIfFailed(get_ConnectionParameters(ComPtr<IQEParameters>().put()));
  record.include(savedItems(parameters_));
  record.contents(
      {tag::connectionParameters, tag::parameter}, savedItems(parameters_),
      [&] { return make<CQEParameter>(sessionLink()); },
      [&](const auto& parameter) { parameters_->addObject(parameter.get()); });
}

}  // namespace tv
