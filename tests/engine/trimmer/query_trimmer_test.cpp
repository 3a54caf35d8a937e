/*
 * Checks that the query trimmer drops the table joins a report doesn't need. Fakes play the
 * report: required fields and formulas name tables, and joins carry links between fields. A test
 * fills joins and required, calls trim() and compares the text that describe() makes of the
 * result; trimAgain() sets the required fields anew but works on the joins the last run left.
 * Where trimming isn't possible, the trimmer must give back the very collection it got.
 */
#include <gtest/gtest.h>
#include <tvqe/query_trimmer.h>
#include <tvqe/repository.h>

#include <algorithm>
#include <map>
#include <memory>
#include <random>
#include <set>

#include "core/getters.h"
#include "engine/report_objects.h"
#include "module/class_table.h"

namespace tv {
namespace {

class UsedTable final : public ComObject<IRepositoryTable> {
 public:
  explicit UsedTable(std::u16string alias) : alias_(std::move(alias)) {}
  HRESULT get_Alias(BSTR* alias) override {
    *alias = Bstr(alias_).detach();
    return S_OK;
  }
  HRESULT get_Name(BSTR*) override { return E_NOTIMPL; }
  HRESULT get_Description(BSTR*) override { return E_NOTIMPL; }
  HRESULT get_QualifiedName(BSTR*) override { return E_NOTIMPL; }
  HRESULT get_Fields(IRepositoryCollection<IFieldDefinition>**) override { return E_NOTIMPL; }
  HRESULT get_DataConnection(IRepositoryDataConnection**) override { return E_NOTIMPL; }
  HRESULT get_Properties(IDefinitionProperties**) override { return E_NOTIMPL; }

 private:
  const std::u16string alias_;
};

class UsedTables final : public ComObject<IRepositoryCollection<IRepositoryTable>> {
 public:
  explicit UsedTables(std::u16string aliases) : aliases_(std::move(aliases)) {}
  HRESULT get_Count(std::int32_t* count) override {
    *count = static_cast<std::int32_t>(aliases_.size());
    return S_OK;
  }
  HRESULT get_Item(std::int32_t position, IRepositoryTable** table) override {
    *table = make<UsedTable>(aliases_.substr(static_cast<std::size_t>(position), 1)).detach();
    return S_OK;
  }

 private:
  const std::u16string aliases_;  // a letter each
};

class Formula final : public ComObject<IFormulaDependencies> {
 public:
  explicit Formula(std::u16string tables) : tables_(std::move(tables)) {}
  HRESULT get_UsedObjects(IRepositoryCollection<IRepositoryTable>** tables) override {
    *tables = make<UsedTables>(tables_).detach();
    return S_OK;
  }

 private:
  const std::u16string tables_;
};

// Fields are written as "Ax": field "x" of the table A.
struct QueryTrimmer : testing::Test {
  QueryTrimmer() {
    ComPtr<IClassFactory> factory;
    constexpr GUID trimmerClass = guid("24E61A37-1EF7-41DE-BD4E-A1AA5F056CA9");
    EXPECT_EQ(getClassObject(classTable(), trimmerClass, IClassFactory::iid, factory.putVoid()), S_OK);
    EXPECT_EQ(factory->CreateInstance(nullptr, IQTVQueryTrimmer::iid, trimmer.putVoid()), S_OK);
  }

  // The same name gives the same object each time, which nameOf() depends on, as it compares
  // pointers. fields_ owns the object; the returned pointer is borrowed.
  IUnknown* f(const std::u16string& name) {
    ComPtr<IUnknown>& field = fields_[name];
    if (!field) field = make<ReportDatabaseField>(name.substr(0, 1), name.substr(1));
    return field.get();
  }
  void require(const std::vector<std::u16string>& names) {
    required = make<ReportFields>();
    for (const auto& name : names) required->Add(f(name));
  }
  struct Comparison {
    std::u16string from;
    std::u16string to;
    QELinkOperatorEnum comparison = QEEqualLink;
  };
  // The first comparison alone decides which tables the join names, so all comparisons of one call
  // should be between the same two. Tests use the returned join to change its tables or
  // enforcement after it was added.
  ComPtr<ReportTableJoin> join(const std::vector<Comparison>& comparisons, QEJoinTypeEnum type = QEInnerJoin) {
    const auto join = make<ReportTableJoin>();
    join->from = comparisons.front().from.substr(0, 1);
    join->to = comparisons.front().to.substr(0, 1);
    join->type = type;
    for (const auto& [from, to, comparison] : comparisons) {
      const auto link = make<ReportFieldLink>();
      link->from = ComPtr<IUnknown>(f(from));
      link->to = ComPtr<IUnknown>(f(to));
      link->comparison = comparison;
      join->links->Add(link.get());
    }
    joins->Add(join.get());
    return join;
  }
  void joinChain() {
    join({{u"Ax", u"Bx"}}, QELeftOuterJoin);
    join({{u"By", u"Cy"}}, QEInnerJoin);
  }

  // What is left of the joins: "A1B Ax4Bx" names the tables, the join's type, and the links with their operators.
  std::string trim(HRESULT result = S_OK) {
    // Sets both inputs each time, so that trim() starts from the full set of joins and not from an
    // earlier result.
    trimmer->put_RequiredFields(required.get());
    trimmer->put_TableJoins(joins.get());
    EXPECT_EQ(trimmer->Trim(), result);
    return describe(ask(trimmer.get(), &IQTVQueryTrimmer::get_TableJoins).get());
  }
  std::string trimAgain() {
    trimmer->put_RequiredFields(required.get());
    EXPECT_EQ(trimmer->Trim(), S_OK);
    return describe(ask(trimmer.get(), &IQTVQueryTrimmer::get_TableJoins).get());
  }
  std::string describe(IReportTableJoins* joins) {
    // Compares pointers: a new collection with the same joins is not untouched.
    if (joins == this->joins.get()) return "untouched";
    std::string text;
    for (const auto& item : static_cast<ReportTableJoins*>(joins)->items) {
      const auto& join = static_cast<ReportTableJoin&>(*item);
      if (!text.empty()) text += ", ";
      text += toUtf8(join.from) + std::to_string(join.type) + toUtf8(join.to);
      for (const auto& linkItem : static_cast<ReportFieldLinks&>(*join.links).items) {
        const auto& link = static_cast<ReportFieldLink&>(*linkItem);
        text += ' ' + nameOf(link.from) + std::to_string(link.comparison) + nameOf(link.to);
      }
    }
    return text;
  }
  // Only the report's own field objects have names.
  std::string nameOf(const ComPtr<IUnknown>& field) {
    for (const auto& [name, known] : fields_)
      if (known == field) return toUtf8(name);
    return "?";
  }

  // The trimmer's new collection comes from this registered class, which is also why describe()
  // can cast it. Declared before trimmer, it is unregistered only after trimmer is released.
  std::unique_ptr<RegisteredClass<ReportTableJoins>> joinsClass =
      std::make_unique<RegisteredClass<ReportTableJoins>>(IReportTableJoins::classId);
  ComPtr<IQTVQueryTrimmer> trimmer;
  ComPtr<ReportFields> required = make<ReportFields>();
  ComPtr<ReportTableJoins> joins = make<ReportTableJoins>();

 private:
  std::map<std::u16string, ComPtr<IUnknown>> fields_;
};

TEST_F(QueryTrimmer, KeepsTheJoinsThatRequiredFieldsNeed) {
  joinChain();
  require({u"Az", u"Bz"});
  EXPECT_EQ(trim(), "A2B Ax4Bx");
  // B isn't required, but the only way from A to C leads over it, so both joins stay.
  require({u"Cz", u"Az"});
  EXPECT_EQ(trim(), "A2B Ax4Bx, B1C By4Cy");
  require({u"Az"});
  EXPECT_EQ(trim(), "");
}

TEST_F(QueryTrimmer, TrimsWhatItLeftOnceMore) {
  joinChain();
  require({u"Az", u"Cz"});
  EXPECT_EQ(trim(), "A2B Ax4Bx, B1C By4Cy");
  // Starts from both joins left above; with A no longer required, its join goes.
  require({u"Cz", u"Bz"});
  EXPECT_EQ(trimAgain(), "B1C By4Cy");
}

TEST_F(QueryTrimmer, KeepsEveryLinkOfACircleAgainAndAgain) {
  join({{u"Ax", u"Bx"}});
  join({{u"By", u"Cy"}});
  // Closes the circle. Two joins would already connect the three tables, but each is a condition
  // of its own.
  join({{u"Ax", u"Cy"}});
  require({u"Az", u"Bz", u"Cz"});
  EXPECT_EQ(trim(), "A1B Ax4Bx, B1C By4Cy, A1C Ax4Cy");
  EXPECT_EQ(trimAgain(), "A1B Ax4Bx, B1C By4Cy, A1C Ax4Cy");
}

// Whichever links there are, in whichever order and direction.
TEST_F(QueryTrimmer, WhatItLeavesJoinsAllTablesThatAreNeededOrCompared) {
  std::mt19937 random(1);
  for (int round = 0; round < 300; ++round) {
    std::vector<Comparison> links = {{u"Ab", u"Ba"}, {u"Ac", u"Ca"}, {u"Ad", u"Da"},
                                     {u"Bc", u"Cb"}, {u"Bd", u"Db"}, {u"Cd", u"Dc"}};
    std::ranges::shuffle(links, random);
    // Among three tables there are only three pairs, so any four of the six connect all four
    // tables.
    links.resize(4 + random() % 3);  // which reach all tables
    joins = make<ReportTableJoins>();
    for (Comparison& link : links) {
      if (random() % 2) std::swap(link.from, link.to);
      join({link}, round % 2 && random() % 3 == 0 ? QELeftOuterJoin : QEInnerJoin);
    }
    std::vector<std::u16string> fields = {u"Az", u"Bz", u"Cz", u"Dz"};
    std::ranges::shuffle(fields, random);
    fields.resize(2 + random() % 3);
    require(fields);

    std::string left = trim();
    for (int again = 0; again < 4 && left != "untouched"; ++again, left = trimAgain()) {
      // named collects the tables of the required fields and every capital A to D in the text, so
      // tables that only a join or link mentions count too. joined grows from the first field's
      // table along the joins left, and must end up the same.
      std::set<char> named, joined{static_cast<char>(fields[0][0])};
      for (const auto& field : fields) named.insert(static_cast<char>(field[0]));
      std::ranges::copy_if(left, std::inserter(named, named.end()), [](char c) { return c >= 'A' && c <= 'D'; });
      // A pass adds at least one table while any can still be reached, so as many passes as tables
      // are enough in whatever order the joins come.
      for (std::size_t step = 0; step < named.size(); ++step) {
        for (const auto& item :
             static_cast<ReportTableJoins&>(*ask(trimmer.get(), &IQTVQueryTrimmer::get_TableJoins)).items) {
          const auto& join = static_cast<ReportTableJoin&>(*item);
          const char from = static_cast<char>(join.from[0]), to = static_cast<char>(join.to[0]);
          if (joined.contains(from) || joined.contains(to)) joined.insert({from, to});
        }
      }
      ASSERT_EQ(joined, named) << left;
    }
  }
}

TEST_F(QueryTrimmer, KeepsEnforcedJoins) {
  const auto only = join({{u"Ax", u"Bx"}});
  require({u"Az"});
  // Only A is required. Enforcing the to side, B, keeps the join; enforcing A's side alone
  // doesn't.
  for (const auto& [enforced, left] : {std::pair(QETableJoinEnforcedNotEnforced, ""),
                                       {QETableJoinEnforcedFrom, ""},
                                       {QETableJoinEnforcedTo, "A1B Ax4Bx"},
                                       {QETableJoinEnforcedBoth, "A1B Ax4Bx"}}) {
    only->enforced = enforced;
    EXPECT_EQ(trim(), left) << enforced;
  }
}

TEST_F(QueryTrimmer, KeepsALinkTheOtherWayRound) {
  join({{u"Ax", u"Bx"}, {u"Ay", u"By", QELessThanLink}});
  join({{u"By", u"Ay", QELessThanLink}});  // closes no circle: it is a further condition
  require({u"Az", u"Bz"});
  EXPECT_EQ(trim(), "A1B Ax4Bx Ay16By, B1A By16Ay");
}

// As in the host's query, a link goes from its own first field, whichever table the join names first.
TEST_F(QueryTrimmer, DoesNotTurnLinksRound) {
  const auto outer = join({{u"Bx", u"Ax", QELessThanLink}}, QELeftOuterJoin);
  std::swap(outer->from, outer->to);
  require({u"Az", u"Bz"});
  EXPECT_EQ(trim(), "A2B Bx16Ax");
  require({u"Az"});
  // The reverse of KeepsEnforcedJoins: the link's first field belongs to B, so From means B's side
  // here, although the join names A first.
  for (const auto& [enforced, left] : {std::pair(QETableJoinEnforcedFrom, "A2B Bx16Ax"), {QETableJoinEnforcedTo, ""}}) {
    outer->enforced = enforced;
    EXPECT_EQ(trim(), left) << enforced;
  }
}

TEST_F(QueryTrimmer, FormulasNeedAllTheirTables) {
  joinChain();
  required->Add(make<Formula>(u"AB").get());
  EXPECT_EQ(trim(), "A2B Ax4Bx");
}

// Both joins lead to the same table, and its fields have an alias by which the report doesn't know it.
TEST_F(QueryTrimmer, TellsAliasesOfOneTableApart) {
  // join() takes the table name M from the field; the join then calls it L, and the second one N.
  // The trimmer has to go by the joins' names, so only the join to N stays although both links
  // have fields of M.
  join({{u"Ex", u"Mx"}})->to = u"L";
  join({{u"Ey", u"My"}})->to = u"N";
  require({u"Ez", u"Nz"});
  EXPECT_EQ(trim(), "E1N Ey4My");
}

// In the join of two other tables, nothing would tell whose field it is.
TEST_F(QueryTrimmer, AFieldOfAnUnknownAliasKeepsAJoinOfItsTable) {
  join({{u"Mx", u"Bx"}})->from = u"A";
  join({{u"By", u"Cy"}});
  join({{u"Mx", u"Cy"}})->from = u"A";
  require({u"Az", u"Bz", u"Cz"});
  EXPECT_EQ(trim(), "A1B Mx4Bx, B1C By4Cy, A1C Mx4Cy");
  require({u"Az", u"Cz"});
  EXPECT_EQ(trimAgain(), "A1C Mx4Cy");
}

TEST_F(QueryTrimmer, LeavesTheJoinsWhenALinkDoesNotTellItsFields) {
  const auto only = join({{u"Ax", u"Bx"}});
  auto& link = static_cast<ReportFieldLink&>(*static_cast<ReportFieldLinks&>(*only->links).items[0]);
  require({u"Az", u"Bz"});
  // Takes away one end at a time and puts it back, so each round lacks a single field. The joins
  // stay whether the link answers with a failure or with S_OK and no field.
  for (ComPtr<IUnknown>* const field : {&link.from, &link.to}) {
    const auto kept = std::exchange(*field, nullptr);
    for (const HRESULT answer : {E_FAIL, S_OK}) {
      link.answerWithoutField = answer;
      EXPECT_EQ(trim(), "untouched");
    }
    *field = kept;
  }
}

// The others alone would make the planner leave out a table, or begin with another one.
TEST_F(QueryTrimmer, KeepsAllJoinsWhereTheOthersWouldGiveAnotherQuery) {
  join({{u"Ax", u"Bx"}});
  join({{u"Cy", u"By"}})->enforced = QETableJoinEnforcedFrom;
  join({{u"Ax", u"Cx"}})->enforced = QETableJoinEnforcedFrom;
  require({u"Az"});
  EXPECT_EQ(trim(), "A1B Ax4Bx, C1B Cy4By, A1C Ax4Cx");

  joins = make<ReportTableJoins>();
  join({{u"Bx", u"Cx"}});
  // A is in no join and C isn't required, yet the join of B and C stays.
  require({u"Az", u"Bz"});
  EXPECT_EQ(trim(), "B1C Bx4Cx");
}

TEST_F(QueryTrimmer, GivesTheReportsOwnJoinsInANewCollection) {
  joinChain();
  require({u"Bz", u"Cz"});
  trim();
  const auto left = ask(trimmer.get(), &IQTVQueryTrimmer::get_TableJoins);
  // Compares object pointers: the result holds the report's second join itself and no copy of it.
  EXPECT_EQ(static_cast<ReportTableJoins&>(*left).items, std::vector{joins->items[1]});
  EXPECT_EQ(joins->items.size(), 2u);
}

TEST_F(QueryTrimmer, LeavesTheJoinsWhenItCannotTrim) {
  EXPECT_EQ(trimmer->Trim(), S_OK);  // nothing is set
  joinChain();
  // GetErrorInfo also clears the thread's error, so each check needs one reported anew.
  const auto saysWhy = [] {
    ComPtr<IErrorInfo> error;
    GetErrorInfo(0, error.put());
    return ask(error.get(), &IErrorInfo::GetDescription).starts_with(u"The query has no field of a table.");
  };
  EXPECT_EQ(trim(E_FAIL), "untouched");  // no required fields
  EXPECT_TRUE(saysWhy());

  // Differs from an empty list: Trim() succeeds here, but still leaves the reason as error info.
  required->Add(make<Formula>(u"").get());
  EXPECT_EQ(trim(), "untouched");  // none that needs a table
  EXPECT_TRUE(saysWhy());

  require({u"Az", u"Cz"});
  // Without the registered class no new collection can be made; once it is back, the same input is
  // trimmed.
  joinsClass.reset();
  EXPECT_EQ(trim(), "untouched");
  joinsClass = std::make_unique<RegisteredClass<ReportTableJoins>>(IReportTableJoins::classId);
  EXPECT_NE(trim(), "untouched");

  join({{u"Cz", u"Ax"}}, QELeftOuterJoin);  // closes a circle
  EXPECT_EQ(trim(), "untouched");
  ComPtr<IErrorInfo> error;
  // S_OK means that an error object was there, otherwise it would be S_FALSE; so Trim() left a
  // reason although it succeeded.
  EXPECT_EQ(GetErrorInfo(0, error.put()), S_OK);
}

TEST_F(QueryTrimmer, HandsBackWhatItIsGiven) {
  class Filters final : public ComObject<IReportRecordFilters> {};
  // Needs no methods of its own, as the test only asks for the same pointer back after a trim.
  const auto filters = make<Filters>();
  EXPECT_EQ(ask(trimmer.get(), &IQTVQueryTrimmer::get_RecordFilters), nullptr);
  trimmer->put_RecordFilters(filters.get());
  joinChain();
  require({u"Az"});
  EXPECT_EQ(trim(), "");
  EXPECT_EQ(ask(trimmer.get(), &IQTVQueryTrimmer::get_RecordFilters), filters);
  EXPECT_EQ(trimmer->get_RecordFilters(nullptr), E_POINTER);
}

}  // namespace
}  // namespace tv
