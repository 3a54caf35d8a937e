// Reports made at random, which must give the same rows with those of their joins that the trimmer leaves.

#include <tvqe/query_trimmer.h>

#include <algorithm>
#include <random>

#include "core/variants.h"
#include "drivers/host_connection.h"
#include "engine/report_objects.h"
#include "trimmer/cqtv_query_trimmer.h"

namespace tv {
namespace {

using Rows = std::vector<std::u16string>;

constexpr int sourceTableCount = 3;
// Stands for a report that can't be opened. It can't be mistaken for a result, as rowsWith ends
// each row with a space.
const Rows refused = {u"no rowset"};
const std::vector<std::u16string> columnNames = {u"a", u"b"};

// Holds one random report at a time: makeReport fills tables, fields and joins, and rowsWith and
// describe read them. The joins are passed separately, so that the same tables and fields can be
// queried with the whole joins and with the trimmed ones.
struct TrimmedReports : HostConnection {
  TrimmedReports() {
    for (int i = 0; i < sourceTableCount; ++i) makeTable(nameOf(i), u"a INTEGER, b INTEGER");
  }

  // Both ends can come up.
  int number(int first, int last) { return std::uniform_int_distribution(first, last)(random); }
  bool chance(int oneIn) { return number(1, oneIn) == 1; }
  // The result refers into the list. Where a list is written in the call, it lasts only to the end
  // of that expression, so the value must be used or copied there. A value that is listed more
  // than once is picked more often.
  template <class T>
  const T& pick(const std::vector<T>& values) {
    return values[static_cast<std::size_t>(number(0, static_cast<int>(values.size()) - 1))];
  }
  static std::u16string nameOf(int sourceTable) { return u"trimmed" + toText(std::int64_t{sourceTable}); }
  // Table 0 is A, table 1 is B; toField counts back from the letter to the index.
  static std::u16string aliasOf(std::size_t table) { return std::u16string(1, static_cast<char16_t>(u'A' + table)); }

  void fillTables() {
    for (int i = 0; i < sourceTableCount; ++i) {
      run(u"DELETE FROM " + nameOf(i));
      // Each table has this row, so none is empty, and since 0 = 0 and 0 <= 0 it satisfies every
      // link that addJoin can make. Up to five random rows follow. They may repeat, which lets a
      // join multiply rows, and column a may be NULL, which matches nothing.
      std::u16string rows = u"(0, 0)";
      for (int row = number(0, 5); row > 0; --row)
        rows += u", (" + pick<std::u16string>({u"1", u"2", u"3", u"NULL"}) + u", " +
                pick<std::u16string>({u"1", u"2", u"3"}) + u")";
      run(u"INSERT INTO " + nameOf(i) + u" VALUES " + rows);
    }
  }

  // The tables go by their aliases, so that some of them are the same one in the source.
  void makeReport() {
    tables.assign(static_cast<std::size_t>(number(2, 5)), {});
    // Half of the reports stay on one connection. In the others each table draws its own, so they
    // may still end up on the same one.
    const bool isOnOneConnection = chance(2);
    for (std::size_t i = 0; i < tables.size(); ++i) {
      ComPtr<IQETable> table;
      ask((isOnOneConnection || chance(2) ? hostConnection_ : otherConnection_).get(), &IQEConnection::get_Tables)
          ->get_Item(Variant(nameOf(number(0, sourceTableCount - 1))), table.put());
      // The alias goes to a copy, so that one table of the source can stand in the report several
      // times under different letters.
      table->MakeCopy(tables[i].put());
      tables[i]->put_Alias(Bstr(aliasOf(i)).get());
    }

    fields = make<ReportFields>();
    for (std::size_t i = 0; i < tables.size(); ++i) {
      // Each table gives a field in one of two cases. The last one must give it if there is none
      // yet, so a report always has a field to read.
      if (chance(2) || (i + 1 == tables.size() && fields->items.empty())) fields->Add(anyField(i).get());
    }

    // A circle of joins that differ is refused more often than not.
    joinTypes.assign(1, QEInnerJoin);
    enforcements.assign(1, chance(4) ? QETableJoinEnforcedBoth : QETableJoinEnforcedNotEnforced);
    if (chance(2)) {
      joinTypes = {QEInnerJoin, QELeftOuterJoin, QERightOuterJoin};
      enforcements = {QETableJoinEnforcedNotEnforced, QETableJoinEnforcedNotEnforced, QETableJoinEnforcedFrom,
                      QETableJoinEnforcedTo, QETableJoinEnforcedBoth};
    }
    joins = make<ReportTableJoins>();
    for (std::size_t i = 1; i < tables.size(); ++i) {
      // Joins each table to one before it, for example table 3 to 0, 1 or 2, which makes no
      // circle. In one of eight cases the join is left out and the report falls into separate
      // parts.
      if (!chance(8)) addJoin(i, below(i));
    }
    // The product is 0 in four of its six cases, so two thirds of the reports get no extra join,
    // and the others get one or two.
    for (int more = number(0, 2) * number(0, 1); more > 0; --more) {
      // At least 1, so that a lower table is left to join to; a table is thus never joined to
      // itself here.
      const std::size_t to = 1 + below(tables.size() - 1);
      addJoin(to, below(to));  // closes a circle
    }
    // Otherwise the joins would always come in the order of the tables.
    std::ranges::shuffle(joins->items, random);
  }
  // Gives 0 to limit - 1, so the limit must be at least 1.
  std::size_t below(std::size_t limit) { return static_cast<std::size_t>(number(0, static_cast<int>(limit) - 1)); }
  ComPtr<ReportDatabaseField> anyField(std::size_t table) {
    return make<ReportDatabaseField>(aliasOf(table), pick(columnNames));
  }
  void addJoin(std::size_t from, std::size_t to) {
    // Either side can be the earlier table, which matters for outer joins and for an enforcement
    // of one side.
    if (chance(2)) std::swap(from, to);
    const auto join = make<ReportTableJoin>();
    join->from = aliasOf(from);
    join->to = aliasOf(to);
    join->type = pick(joinTypes);
    join->enforced = pick(enforcements);
    for (int links = chance(4) ? 2 : 1; links > 0; --links) {
      const auto link = make<ReportFieldLink>();
      link->from = anyField(from);
      // One link in twenty ends at any table of the report, even the one it starts from, whatever
      // the join itself says.
      link->to = anyField(chance(20) ? below(tables.size()) : to);
      // Three of four links compare for equality.
      link->comparison = pick<QELinkOperatorEnum>({QEEqualLink, QEEqualLink, QEEqualLink, QELessThanOrEqualLink});
      join->links->Add(link.get());
    }
    joins->Add(join.get());
  }

  // ---- What a host does with its report ----

  ComPtr<IQEField> toField(const ComPtr<IUnknown>& own) {
    // Finds the engine's field for a report's field: the letter of the alias gives the table's
    // copy, the name the field in it.
    const auto reportField = query<IReportDatabaseField>(own);
    Bstr name;
    reportField->get_Name(0, name.put());
    const std::u16string alias = ask(reportField.get(), &IReportDatabaseField::get_TableAlias);
    ComPtr<IQEField> field;
    ask(tables[static_cast<std::size_t>(alias[0] - u'A')].get(), &IQETable::get_Fields)
        ->get_Item(Variant(name.view()), field.put());
    return field;
  }
  // Opens the report as a query with the given joins and returns its rows as sorted texts, or
  // refused if the engine won't open it.
  Rows rowsWith(const ReportTableJoins& joins) {
    ComPtr<IQEQueryInfo> query;
    session_->CreateQueryInfo(query.put());
    for (const auto& field : fields->items)
      ask(query.get(), &IQEQueryInfo::get_RequiredFields)->Add(toField(field).get());
    for (const auto& item : joins.items) {
      const auto& join = static_cast<ReportTableJoin&>(*item);
      for (const auto& linkItem : static_cast<ReportFieldLinks&>(*join.links).items) {
        const auto& own = static_cast<ReportFieldLink&>(*linkItem);
        ComPtr<IQELink> link;
        session_->CreateLink(link.put());
        link->put_FromField(toField(own.from).get());
        link->put_ToField(toField(own.to).get());
        link->put_LinkOperator(own.comparison);
        // The query takes links and not joins, so each link carries the type and enforcement of
        // the join it belongs to.
        link->put_JoinType(join.type);
        link->put_EnforceJoin(join.enforced);
        ask(query.get(), &IQEQueryInfo::get_Links)->Add(link.get());
      }
    }
    ComPtr<IQERowset> rowset;
    if (FAILED(query->OpenRowset(QEOpenRowset_CreateComposite, rowset.put()))) return refused;
    Rows rows;
    for (VARIANT_BOOL isAtEnd; rowset->get_EOF(&isAtEnd) == S_OK && !isAtEnd; rowset->MoveNext()) {
      rows.emplace_back();
      for (const auto& field : fields->items) {
        ComPtr<IQERowsetColumn> column;
        ask(rowset.get(), &IQERowset::get_Columns)->get_Item(Variant(toField(field).get()), column.put());
        rows.back() += VariantToString(ask(column.get(), &IQERowsetColumn::get_Value)) + u' ';
      }
    }
    // Other joins may bring the same rows in another order. Equal rows are all kept, so a removed
    // join that had multiplied rows is noticed.
    std::ranges::sort(rows);
    return rows;
  }

  // Written into the failure message, so that a failing report can be understood without running
  // it again.
  std::string describe(const ReportTableJoins& joins) {
    std::string text;
    const auto nameOf = [](const ComPtr<IUnknown>& own) {
      const auto field = query<IReportDatabaseField>(own);
      Bstr name;
      field->get_Name(0, name.put());
      return toUtf8(ask(field.get(), &IReportDatabaseField::get_TableAlias)) + "." + toUtf8(name.view());
    };
    for (const auto& item : joins.items) {
      const auto& join = static_cast<ReportTableJoin&>(*item);
      text += "\njoin type " + std::to_string(join.type) + ", enforced " + std::to_string(join.enforced) + ":";
      for (const auto& linkItem : static_cast<ReportFieldLinks&>(*join.links).items) {
        const auto& link = static_cast<ReportFieldLink&>(*linkItem);
        text += ' ' + nameOf(link.from) + (link.comparison == QEEqualLink ? " = " : " <= ") + nameOf(link.to);
      }
    }
    return text;
  }

  // A second connection, for reports whose tables don't all lie on one.
  const ComPtr<IQEConnection> otherConnection_ = connect();
  const RegisteredClass<ReportTableJoins> joinsClass{IReportTableJoins::classId};
  // The fixed seed repeats the same reports in each run. Another standard library may draw others
  // from it, since the distribution's method is left to the library.
  std::mt19937 random{11};
  std::vector<ComPtr<IQETable>> tables;
  std::vector<QEJoinTypeEnum> joinTypes;
  std::vector<QETableJoinEnforcedEnum> enforcements;
  ComPtr<ReportFields> fields;
  ComPtr<ReportTableJoins> joins;
};

TEST_F(TrimmedReports, GiveTheRowsOfTheWholeOnes) {
  int trimmedCount = 0;
  std::size_t rowCount = 0;
  for (int round = 0; round < 500; ++round) {
    // Rounds 0, 20 and so on to 480 get new rows, so 25 fillings serve 500 reports.
    if (round % 20 == 0) fillTables();
    makeReport();
    const auto trimmer = make<CQTVQueryTrimmer>();
    trimmer->put_RequiredFields(fields.get());
    trimmer->put_TableJoins(joins.get());
    ASSERT_EQ(trimmer->Trim(), S_OK);
    // Keeps the trimmed joins alive for the reference below.
    const auto left = ask(trimmer.get(), &IQTVQueryTrimmer::get_TableJoins);
    const auto& trimmed = static_cast<const ReportTableJoins&>(*left);

    const Rows expected = rowsWith(*joins);
    // A report that is refused whole must be refused trimmed as well, and the other way round.
    ASSERT_EQ(rowsWith(trimmed), expected)
        << "report " << round << ":" << describe(*joins) << "\ntrimmed:" << describe(trimmed);
    // Refused reports prove little and don't count towards the totals.
    if (expected == refused) continue;
    if (trimmed.items.size() < joins->items.size()) ++trimmedCount;
    rowCount += expected.size();
  }
  // Without these limits the test would also pass if the trimmer left every join in place, or if
  // nearly all reports were refused or empty.
  EXPECT_GT(trimmedCount, 100);
  EXPECT_GT(rowCount, 2000u);
}

}  // namespace
}  // namespace tv
