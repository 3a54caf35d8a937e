#include <tvqe/query.h>

#include "semlar_view/semlar_view_source.h"
#include "semlar_view/view_fields.h"
#include "semlar_view/view_fixture.h"

namespace tv {
namespace {

using Names = std::vector<std::u16string>;

// What the repository keeps from a user, or asks of one.
struct ViewRights : SemlarViewTest {
  ViewRights() {
    auto& shop = addFile(u"shop");
    auto& orders = repository.addTable(shop, u"orders", {{u"id", QEInt32sValue}, {u"region"}, {u"price"}});
    auto& customers = repository.addTable(shop, u"customers", {{u"id", QEInt32sValue}, {u"region"}});
    sales = &repository.addView(u"Sales");
    sales->tables = {&orders, &customers};
    sales->addElement(u"Orders", orders.fields);
    sales->addElement(u"Customers", customers.fields);
    connection = connectTo(u"Sales");
    EXPECT_EQ(connection->Open(QEOpenConnection_DesignOnly), S_OK);
    used = make<CQEFields>(session->sessionLink());
  }

  ComPtr<IQETable> table(std::u16string_view name) {
    return findItem<IQETable>(ask(connection.get(), &IQEConnection::get_Tables).get(), Variant(name));
  }
  ComPtr<IQEField> field(std::u16string_view element, std::u16string_view name) {
    return findItem<IQEField>(ask(table(element).get(), &IQETable::get_Fields).get(), Variant(name));
  }
  void addFilter(std::vector<std::pair<std::size_t, std::size_t>> fields) {
    std::vector<ComPtr<IFieldDefinition>> definitions;
    for (const auto& [element, position] : fields)
      definitions.push_back(position < 9 ? sales->elements[element]->fields[position] : nullptr);
    sales->filters.push_back(ComPtr<IUnknown>(make<MemoryFilter>(definitions)->unknown()));
  }
  Names hiddenFields(HRESULT expected = S_OK) {
    hidden.reset();
    EXPECT_EQ(connection->get_HiddenFields(used.get(), hidden.put()), expected);
    return names(hidden);
  }
  static Names names(const ComPtr<IQEFields>& fields) {
    Names names;
    if (fields)
      for (const auto& item : itemsOf<IQEField>(fields.get()))
        names.push_back(ask(item.get(), &IQEField::get_FullName));
    return names;
  }

  MemoryView* sales = nullptr;
  ComPtr<IQEConnection> connection;
  ComPtr<CQEFields> used;
  ComPtr<IQEFields> hidden;
};

TEST_F(ViewRights, FindWhatAFieldIsToTheRepository) {
  const auto definitionOf = [&](const ComPtr<IQEField>& field) {
    return findViewField(*session, field.get()).definition();
  };
  const auto price = field(u"Orders", u"price");
  EXPECT_EQ(definitionOf(price), sales->elements[0]->fields[2]);
  ComPtr<IQESummaryField> summary;
  session->CreateSummaryField(summary.put());
  summary->put_SummarizedField(price.get());
  EXPECT_EQ(definitionOf(summary), sales->elements[0]->fields[2]);

  ComPtr<IQEConnection> ordinary;
  ComPtr<IQETable> plainTable;
  ComPtr<IQEField> plainField;
  session->CreateConnection(ordinary.put());
  ordinary->MakeTable(Bstr(u"t").get(), nullptr, nullptr, nullptr, QETableType_BaseTable, VARIANT_TRUE,
                      plainTable.put());
  plainTable->MakeFieldWithId(Bstr(u"id").get(), Bstr(u"f").get(), nullptr, QEStringValue, QEFieldKind_Database, 1, 0,
                              plainField.put());
  EXPECT_FALSE(definitionOf(plainField));
  EXPECT_FALSE(findViewField(*session, plainField.get()).view);

  // Such a connection keeps nothing back.
  used->addObject(plainField.get());
  EXPECT_EQ(ordinary->get_HiddenFields(used.get(), hidden.put()), S_OK);
  EXPECT_FALSE(hidden);
  ComPtr<IQEParameters> own;
  ComPtr<IQEParameters> parameters;
  ordinary->get_ConnectionParameters(own.put());
  EXPECT_EQ(ordinary->get_UsedConnectionParameters(0, used.get(), parameters.put()), S_OK);
  EXPECT_EQ(parameters, own);
}

TEST_F(ViewRights, NameTheFieldsThatRowFiltersNeed) {
  used->addObject(field(u"Orders", u"id").get());
  EXPECT_TRUE(hiddenFields().empty());
  EXPECT_FALSE(hidden);

  addFilter({{0, 0}, {0, 1}});
  sales->filters.push_back(ComPtr<IUnknown>(make<ReportFields>()->unknown()));  // no row filter
  EXPECT_EQ(hiddenFields(), Names{u"TavrinHiddenTable.region"});
  EXPECT_EQ(sales->lastUser, -1);
  EXPECT_EQ(sales->lastUsedFields, Names{u"id"});
  const auto first = itemsOf<IQEField>(hidden.get()).front();
  EXPECT_EQ(ask(first.get(), &IQEField::get_Id),
            ask(query<IRepositoryObject>(sales->elements[0]->fields[1]).get(), &IRepositoryObject::get_CUID));

  addFilter({{0, 1}, {1, 1}});  // one that is known, and a namesake of it
  EXPECT_EQ(hiddenFields(), (Names{u"TavrinHiddenTable.region", u"TavrinHiddenTable.region"}));
  EXPECT_EQ(ask(first.get(), &IQEField::get_Name), u"region");  // the earlier answer is still good
  EXPECT_FALSE(table(u"TavrinHiddenTable"));

  // A host that kept the table finds the latest fields in it.
  ComPtr<IQETable> kept;
  connection->MakeTable(Bstr(u"TavrinHiddenTable").get(), nullptr, nullptr, nullptr, QETableType_BaseTable,
                        VARIANT_TRUE, kept.put());
  EXPECT_EQ(ask(ask(kept.get(), &IQETable::get_Fields).get(), &IQEFields::get_Count), 2);
}

TEST_F(ViewRights, NeverNameTooFewFields) {
  used->addObject(field(u"Orders", u"id").get());
  addFilter({{0, 1}, {0, 2}});
  for (const char* function : {"GetRowFilters", "get_Filters", "get_Count", "get_Item", "GetTableModelMetaData",
                               "GetFilterFields", "GetFilterName", "get_ValueType", "get_CUID", "FindObject"}) {
    for (const int successes : {0, 1}) {
      repository.fail(function, 0x80047000, successes);
      ComPtr<IQEFields> fields;
      const HRESULT result = connection->get_HiddenFields(used.get(), fields.put());
      EXPECT_TRUE(successes > 0 || FAILED(result)) << function;
      EXPECT_TRUE(FAILED(result) ? !fields : names(fields).size() == 2) << function;
      EXPECT_EQ(repository.openScopes, 0) << function;
      repository.fail(function, 0);
    }
  }
  repository.fail("GetTableModelMetaData", S_FALSE);
  hiddenFields(E_POINTER);
  repository.fail("GetTableModelMetaData", 0);
  EXPECT_EQ(hiddenFields().size(), 2u);
  addFilter({{0, 9}});  // a field that the repository can't show
  ComPtr<IQEFields> fields;
  EXPECT_TRUE(FAILED(connection->get_HiddenFields(used.get(), fields.put())));
}

// A field without its id could not be read, whichever call for an id fails.
TEST_F(ViewRights, NameNoFieldWithoutItsId) {
  used->addObject(field(u"Orders", u"id").get());
  addFilter({{0, 1}});
  repository.forgetCalls();
  ASSERT_EQ(hiddenFields().size(), 1u);
  for (int successes = repository.count("get_CUID") - 1; successes >= 0; --successes) {
    repository.fail("get_CUID", 0x80047012, successes);
    EXPECT_TRUE(hiddenFields(failureCode(0x80049306)).empty()) << successes;
  }
}

// A query uses fields in more places than those that it delivers.
TEST_F(ViewRights, HoldForAQuery) {
  ComPtr<IQEQueryInfo> query;
  session->CreateQueryInfo(query.put());
  EXPECT_TRUE(FAILED(query->get_HiddenFields(hidden.put())));
  ask(query.get(), &IQEQueryInfo::get_RequiredFields)->Add(field(u"Orders", u"id").get());
  ask(query.get(), &IQEQueryInfo::get_GroupFields)->Add(field(u"Orders", u"price").get());
  sales->filters.push_back(ComPtr<IUnknown>(make<MemoryFilter>(sales->tables[0]->fields)->unknown()));
  EXPECT_EQ(query->get_HiddenFields(hidden.put()), S_OK);
  EXPECT_EQ(sales->lastUsedFields, (Names{u"id", u"price"}));
  EXPECT_EQ(names(hidden).size(), 3u);

  sales->filters.clear();
  addFilter({{0, 1}});  // only stands for another field
  EXPECT_EQ(query->get_HiddenFields(hidden.put()), S_OK);
  EXPECT_FALSE(hidden);
}

TEST_F(ViewRights, NameTheParametersThatFieldsNeed) {
  used->addObject(field(u"Orders", u"price").get());
  ComPtr<IQEParameters> parameters;
  const auto count = [&](IQEFields* fields) {
    parameters.reset();
    EXPECT_EQ(connection->get_UsedConnectionParameters(42, fields, parameters.put()), S_OK);
    return parameters ? ask(parameters.get(), &IQEParameters::get_Count, -1) : -1;
  };
  EXPECT_EQ(count(nullptr), -1);
  EXPECT_EQ(count(used.get()), 0);
  EXPECT_EQ(sales->lastUser, 42);
  EXPECT_EQ(sales->lastUsedFields, Names{u"price"});
  sales->parameters.push_back(ComPtr<IUnknown>(make<ReportFields>()->unknown()));  // no parameter
  sales->addParameter({u"Region"});
  EXPECT_EQ(count(used.get()), 1);
  sales->hasParameters = false;
  EXPECT_EQ(count(used.get()), -1);
}

}  // namespace
}  // namespace tv
