/*
 * Tests that records are copied deeply, freed completely and handed over in lists. Helpers fill
 * records with heap texts and lists that the record then owns, and outlive copies a record, frees
 * the contents of its source and gives the copy for checking. Some records carry their size in
 * structSize, and a copy takes over only those later fields that lie within it. Leaks and double
 * frees show under a sanitizer rather than as failed expectations.
 */
#include "driverkit/records.h"

#include <gtest/gtest.h>
#include <tvplatform/unknown.h>

#include <cstring>
#include <memory>
#include <string>

#include "driverkit/values.h"

namespace tv {
namespace {

std::u16string_view text(const char16_t* field) { return textOf(field); }

// Gives a list whose array and texts pass to the record that it is stored in.
char16_t** texts(std::initializer_list<std::u16string_view> items) {
  char16_t** list = newList<char16_t>(items.size());
  char16_t** next = list;
  for (auto item : items) *next++ = newText(item);
  return list;
}

// Hands the record over to a list of one, so that the list's owner frees both.
template <class R>
R** listOf(Owned<R> record) {
  R** list = newList<R>(1);
  list[0] = record.release();
  return list;
}

DbPropertyCollection* oneProperty(std::u16string_view name) {
  Owned<DbProperty> property;
  property->name = newText(name);
  Owned<DbPropertyCollection> collection;
  collection->items = listOf(std::move(property));
  collection->count = 1;
  return collection.release();
}

Owned<DbFieldInfo> field(std::u16string_view name) {
  Owned<DbFieldInfo> field;
  field->name = newText(name);
  field->expressionText = newText(u"expression");
  field->description = newText(u"description");
  field->valueType = QEStringValue;
  field->precision = 7;
  return field;
}

// Frees the source of the copy that it gives: whatever both shared shows under the address sanitizer.
template <class R>
Owned<R> outlive(Owned<R>&& source) {
  Owned<R> copy(source.get());
  // The source is still destroyed by its own Owned later, so freeRecord must leave nothing in it
  // that could be freed again.
  freeRecord(*source);
  return copy;
}

Owned<DbTableInfo> fullTable() {
  Owned<DbTableInfo> table;
  table->name = newText(u"name");
  table->description = newText(u"description");
  table->qualifiedName = newText(u"qualified");
  table->qualifierCount = 2;
  table->qualifiers = texts({u"catalogue", u"owner"});
  table->tableType = 3;
  table->alias = newText(u"alias");
  table->isFlat = table->isLinkable = 1;
  table->externalIndexes = newText(u"indexes");
  table->maintainPre9Behaviour = 1;
  table->fileName = newText(u"file");
  table->binaryData = new std::uint8_t[3]{1, 2, 3};
  table->binaryDataLength = 3;
  table->qualifierDescriptions = texts({u"second catalogue", u"second owner"});
  table->omitCatalog = table->omitOwner = 1;
  // A fresh table already owns a collection, which is swapped out and destroyed so that it doesn't
  // leak.
  Owned<DbPropertyCollection>::destroy(std::exchange(table->tableProperties, oneProperty(u"property")));
  return table;
}

TEST(Records, TableIsCopiedWhole) {
  const Owned<DbTableInfo> copy = outlive(fullTable());
  EXPECT_EQ(text(copy->name), u"name");
  EXPECT_EQ(text(copy->description), u"description");
  EXPECT_EQ(text(copy->qualifiedName), u"qualified");
  ASSERT_EQ(copy->qualifierCount, 2u);
  EXPECT_EQ(text(copy->qualifiers[1]), u"owner");
  EXPECT_EQ(text(copy->qualifierDescriptions[1]), u"second owner");
  EXPECT_EQ(copy->tableType, 3u);
  EXPECT_EQ(text(copy->alias), u"alias");
  EXPECT_EQ(copy->binaryData[2], 3);
  ASSERT_EQ(copy->tableProperties->count, 1u);
  EXPECT_EQ(text(copy->tableProperties->items[0]->name), u"property");
}

// Which of the later fields a source of a size gives, in the order of the record.
TEST(Records, OlderTablesGiveOnlyWhatTheyKnow) {
  // A letter stands for each field, from i for externalIndexes to p for tableProperties. A field
  // counts when it lies wholly within the size: at 79 the pointer externalIndexes lacks one byte,
  // at 80 it is known, and 82 adds the two bytes of maintainPre9Behaviour. A size of 200, beyond
  // the last field, gives no more than 136.
  struct {
    std::uint32_t size;
    std::string known;
  } const cases[] = {{0, ""},           {72, ""},         {79, ""},        {80, "i"},        {82, "i9"},
                     {95, "i9"},        {96, "i9f"},      {109, "i9f"},    {110, "i9fb"},    {119, "i9fb"},
                     {120, "i9fbq"},    {121, "i9fbq"},   {122, "i9fbqc"}, {124, "i9fbqco"}, {135, "i9fbqco"},
                     {136, "i9fbqcop"}, {200, "i9fbqcop"}};
  Owned<DbTableInfo> source = fullTable();
  for (const auto& [size, known] : cases) {
    source->structSize = size;
    const Owned<DbTableInfo> copy = source;
    std::string found;
    if (copy->externalIndexes) found += 'i';
    if (copy->maintainPre9Behaviour) found += '9';
    if (copy->fileName) found += 'f';
    if (copy->binaryData) found += 'b';
    if (copy->qualifierDescriptions) found += 'q';
    if (copy->omitCatalog) found += 'c';
    if (copy->omitOwner) found += 'o';
    // A copy has a collection even when its source is too old to know one; it is then empty.
    ASSERT_TRUE(copy->tableProperties);
    if (copy->tableProperties->count) found += 'p';
    EXPECT_EQ(found, known) << size;
    EXPECT_EQ(copy->structSize, sizeof(DbTableInfo));
    // The length goes along with the data, so a size that hides the data gives 0.
    EXPECT_EQ(copy->binaryDataLength, copy->binaryData ? 3u : 0u);
    EXPECT_EQ(copy->isLinkable, 1);
    EXPECT_EQ(text(copy->qualifiers[0]), u"catalogue");
  }
}

TEST(Records, OlderParametersGiveOnlyWhatTheyKnow) {
  Owned<DbParameterInfo> source;
  source->defaultValue = makeTextValue(u"default").release();
  source->allowsDiscreteValues = source->isPartOfGroup = source->groupNumber = 1;
  source->groupIsMutuallyExclusive = source->shownAsRadioButtons = source->shownAsCheckBoxes = 1;
  for (std::uint32_t known = 0; known <= 6; ++known) {
    // The six 16-bit fields follow one another from offset 64: with 3 known the size is 70, and
    // only the first three are copied.
    source->structSize = 64 + 2 * known;
    const Owned<DbParameterInfo> copy = source;
    EXPECT_EQ(text(static_cast<char16_t*>(copy->defaultValue->data)), u"default");
    const std::uint16_t found[] = {copy->allowsDiscreteValues,     copy->isPartOfGroup,       copy->groupNumber,
                                   copy->groupIsMutuallyExclusive, copy->shownAsRadioButtons, copy->shownAsCheckBoxes};
    for (std::uint32_t i = 0; i < 6; ++i) EXPECT_EQ(found[i], i < known) << known << " known, field " << i;
  }
}

TEST(Records, LogonDataBelongsToTheRecordOnlyWhenItSaysSo) {
  std::uint8_t kept[] = {1, 2, 3};
  Owned<DbLogonInfo> source;
  source->binaryData = kept;
  source->binaryDataLength = 3;
  // The bytes lie on the stack, so the record must not free them; its copy gets bytes of its own
  // and says that it may.
  source->canFreeBinaryData = 0;
  Owned<DbLogonInfo> copy = source;
  EXPECT_NE(copy->binaryData, kept);
  EXPECT_EQ(copy->binaryData[2], 3);
  EXPECT_EQ(copy->canFreeBinaryData, 1);

  // Too short for the binary data, which the copy then lacks, along with its length. The nested
  // records are there all the same.
  source->structSize = 28;
  copy = source;
  EXPECT_FALSE(copy->binaryData);
  EXPECT_EQ(copy->binaryDataLength, 0u);
  EXPECT_TRUE(copy->logonProperties);
  EXPECT_TRUE(copy->additionalValue);
}

TEST(Records, FetchOptionsAndNamesOfOlderSizes) {
  // Size 8 ends before flag, and 10 takes it in. Owned copies what the pointer shows, so the
  // options may lie on the stack.
  DbFetchTableInfoOptions options{.structSize = 8, .value = 5, .flag = 1};
  EXPECT_EQ(Owned(&options)->flag, 0);
  EXPECT_EQ(Owned(&options)->value, 5u);
  options.structSize = 10;
  EXPECT_EQ(Owned(&options)->flag, 1);

  Owned<DbNameList> names;
  names->description = newText(u"description");
  names->structSize = 40;
  EXPECT_FALSE(Owned(names.get())->description);
}

TEST(Records, CountWithoutItsArrayIsZero) {
  Owned<DbTableInfo> table;
  // Without qualifiers the count would promise five entries that aren't there, so the copy sets it
  // to 0 and drops the descriptions, which the same count measures.
  table->qualifierCount = 5;
  table->qualifierDescriptions = newList<char16_t>(5);
  EXPECT_EQ(Owned(table.get())->qualifierCount, 0u);
  EXPECT_FALSE(Owned(table.get())->qualifierDescriptions);

  Owned<DbForeignKeyColumns> columns;
  // The count covers both arrays of columns; as primaryKeyColumns is missing, the copy counts
  // none.
  columns->columnCount = 1;
  columns->foreignKeyColumns = texts({u"column"});
  EXPECT_EQ(Owned(columns.get())->columnCount, 0u);

  Owned<DbLogonInfo> logon;
  logon->binaryDataLength = 9;
  EXPECT_EQ(Owned(logon.get())->binaryDataLength, 0u);
  EXPECT_TRUE(copyList<DbFieldInfo>(nullptr, 3).empty());
}

TEST(Records, KeysAndIndexes) {
  // A copy of no record is a fresh one, complete with its nested columns.
  EXPECT_EQ(Owned<DbForeignKeyInfo>(nullptr)->columns->columnCount, 0u);

  Owned<DbForeignKeyInfo> key;
  key->primaryKeyName = newText(u"primary");
  key->foreignKeyName = newText(u"foreign");
  key->columns->foreignKeyTable = newText(u"orders");
  key->columns->primaryKeyTable = newText(u"customers");
  key->columns->columnCount = 1;
  key->columns->foreignKeyColumns = texts({u"customer"});
  key->columns->primaryKeyColumns = texts({u"id"});
  const auto keyCopy = outlive(std::move(key));
  EXPECT_EQ(text(keyCopy->foreignKeyName), u"foreign");
  EXPECT_EQ(text(keyCopy->columns->primaryKeyTable), u"customers");
  EXPECT_EQ(text(keyCopy->columns->primaryKeyColumns[0]), u"id");

  Owned<DbIndexInfo> index;
  index->name = newText(u"index");
  index->fieldCount = 2;
  index->fieldNames = texts({u"a", u"b"});
  index->hasUniqueValues = 1;
  const auto indexCopy = outlive(std::move(index));
  EXPECT_EQ(text(indexCopy->fieldNames[1]), u"b");
  EXPECT_EQ(indexCopy->hasUniqueValues, 1);
}

TEST(Records, QualifierTreeForgetsParents) {
  Owned<DbNameList> root;
  Owned<DbNameList> child;
  child->name = newText(u"owner");
  // Parents are borrowed pointers. Copied as they are, they would point into the source, which
  // outlive frees, so the copy has none.
  child->parent = root.get();
  root->childCount = 1;
  root->children = listOf(std::move(child));
  root->parent = root.get();
  const auto copy = outlive(std::move(root));
  EXPECT_FALSE(copy->parent);
  EXPECT_FALSE(copy->children[0]->parent);
  EXPECT_EQ(text(copy->children[0]->name), u"owner");
}

TEST(Records, ServerFunctionTree) {
  // Built from the innermost record outwards, since listOf and release give each finished record
  // to the one around it.
  Owned<DbServerFunctionArgument> type;
  type->name = newText(u"VARCHAR");
  Owned<DbTypeMappingList> mapping;
  mapping->count = 1;
  mapping->items = listOf(std::move(type));
  mapping->argumentIndex = 1;
  Owned<DbServerFunctionArgument> argument;
  argument->name = newText(u"value");
  Owned<DbServerFunctionInfo> function;
  function->name = newText(u"CONVERT");
  function->argumentCount = 1;
  function->arguments = listOf(std::move(argument));
  function->typeMapping = mapping.release();
  Owned<DbServerFunctionCategory> category;
  category->name = newText(u"Conversion");
  category->functionCount = 1;
  category->functions = listOf(std::move(function));
  Owned<DbServerFunctionInfoList> list;
  list->categoryCount = 1;
  list->categories = listOf(std::move(category));

  const auto copy = outlive(std::move(list));
  const DbServerFunctionInfo& copied = *copy->categories[0]->functions[0];
  EXPECT_EQ(text(copy->categories[0]->name), u"Conversion");
  EXPECT_EQ(text(copied.arguments[0]->name), u"value");
  EXPECT_EQ(text(copied.typeMapping->items[0]->name), u"VARCHAR");
  EXPECT_EQ(copied.typeMapping->argumentIndex, 1u);
}

Owned<DbRangeInfoNode> condition(std::u16string_view name) {
  Owned<DbRangeCondition> condition;
  condition->field = field(name).release();
  condition->value = makeTextValue(u"value").release();
  Owned<DbRangeInfoNode> node;
  node->nodeType = DbRangeNode_FieldRange;
  node->condition = condition.release();
  return node;
}

Owned<DbRangeInfoNode> conditionsWithGap() {
  Owned<DbRangeInfoNode> node;
  node->nodeType = DbRangeNode_And;
  node->childCount = 3;
  node->children = newList<DbRangeInfoNode>(3);
  node->children[0] = condition(u"a").release();
  node->children[2] = condition(u"c").release();
  return node;
}

TEST(Records, RangeTreeWithMissingChild) {
  const auto copy = outlive(conditionsWithGap());
  // The gap stays in its place: closing it would move c to index 1.
  ASSERT_EQ(copy->childCount, 3u);
  EXPECT_FALSE(copy->children[1]);
  EXPECT_EQ(text(copy->children[2]->condition->field->name), u"c");
}

TEST(Records, QueryOwnsAllItsParts) {
  Owned<DbQueryDefinition> query;
  query->nTables = 1;
  query->tables = listOf(fullTable());
  query->fieldCount = 1;
  query->fields = listOf(field(u"a"));
  // Borrowed: the table belongs to query->tables and must be freed through that list alone.
  query->fields[0]->table = query->tables[0];
  query->joinTree = new DbJoinTreeNode;
  query->joinTree->linkTree = new DbLinkTreeNode;
  query->joinTree->linkTree->operand = makeTextValue(u"operand").release();
  query->recordSelection = conditionsWithGap().release();
  query->groupSelection = conditionsWithGap().release();
  Owned<DbSortField> sort;
  sort->field = field(u"a").release();
  query->sortCount = 1;
  // Sorts, groups and top-N records pass through outlive on their way in, so their own copying is
  // tested as well.
  query->sorts = listOf(outlive(std::move(sort)));
  Owned<DbGroupField> group;
  group->field = field(u"a").release();
  query->groupCount = 1;
  query->groups = listOf(outlive(std::move(group)));
  Owned<DbTopNInfo> topN;
  topN->groupField = field(u"a").release();
  topN->summaryField = field(u"b").release();
  query->topNCount = 1;
  query->topNs = listOf(outlive(std::move(topN)));
  query->parameterCount = 1;  // without values
  query->parameters = listOf(Owned<DbParameterInfo>());

  const Owned<DbQueryDefinition> moved = std::move(query);
  // Moving hands the lists over and leaves the source empty, so the borrowed table pointer stays
  // valid.
  EXPECT_EQ(query->nTables, 0u);  // NOLINT(bugprone-use-after-move)
  EXPECT_EQ(moved->fields[0]->table, moved->tables[0]);
}

TEST(Records, OptionsKeepClauseModifications) {
  Owned<DbQueryModifications> modifications;
  // These clauses lie inside the modifications record rather than behind pointers, but their texts
  // are on the heap and need copying and freeing.
  for (DbClauseModification* clause : {&modifications->from, &modifications->where, &modifications->orderBy}) {
    clause->isOverridden = 1;
    clause->prefix = newText(u"prefix");
    clause->suffix = newText(u"suffix");
  }
  Owned<DbQueryOptionsBlock> options;
  options->modifications = modifications.release();
  Owned<DbQueryOptionsBlock> copy = outlive(std::move(options));
  EXPECT_EQ(text(copy->modifications->orderBy.suffix), u"suffix");
  EXPECT_EQ(copy->modifications->from.isOverridden, 1);
  // Freed by hand here and once more when copy goes out of scope, so the pointer must be null in
  // between.
  freeRecord(*copy);
  EXPECT_FALSE(copy->modifications);
}

TEST(Records, SmallOnes) {
  Owned<DbFetchTableOptions> options;
  options->tableNamePattern = newText(u"a%");
  options->ownerNamePattern = newText(u"b%");
  EXPECT_EQ(text(outlive(std::move(options))->ownerNamePattern), u"b%");

  Owned<DbBindInfo> binding;
  binding->fieldOrdinal = 4;
  // Naming the field switches the binding to names and clears the ordinal 4. The second call
  // replaces the first name, which must not leak.
  SetDbBindInfoFieldName(*binding, u"first");
  SetDbBindInfoFieldName(*binding, u"second");
  const auto copy = outlive(std::move(binding));
  EXPECT_EQ(text(copy->fieldName), u"second");
  EXPECT_EQ(copy->bindType, DbBindType_ByName);
  EXPECT_EQ(copy->fieldOrdinal, 0u);

  EXPECT_FALSE(DbCopyString(nullptr));
  // An empty text still gets an array, for its final zero; the caller frees it with delete[].
  std::unique_ptr<char16_t[]> empty(DbCopyString(u""));
  EXPECT_EQ(empty[0], 0);
}

TEST(Records, LongChainsAndDeepTrees) {
  Owned<DbErrorInfo> errors;
  // Long enough that recursion from one error to the next, in copying or freeing, could exhaust
  // the stack. Each error goes in front, so the head has status 99,999 and the second after it
  // 99,997.
  for (std::uint32_t i = 0; i < 100'000; ++i) {
    Owned<DbErrorInfo> error;
    error->status = i;
    error->message = newText(u"message");
    error->next = errors.release();
    errors = std::move(error);
  }
  const auto copy = outlive(std::move(errors));
  EXPECT_EQ(copy->next->next->status, 99'997u);

  DbJoinTreeNode* tree = nullptr;
  for (int i = 0; i < 5'000; ++i) {
    auto* join = new DbJoinTreeNode;
    // The new node takes the tree so far as its first child and becomes the root, giving a chain
    // 5,000 deep.
    join->firstChild = std::exchange(tree, join);
  }
  Owned<DbJoinTreeNode>::destroy(tree);
}

TEST(Records, ListsCrossTheContractAndBack) {
  std::vector<Owned<DbFieldInfo>> fields;
  for (auto name : {u"a", u"b", u"c"}) fields.push_back(field(name));
  EXPECT_EQ(pointersTo(fields)[1], fields[1].get());
  // Starts at a value other than 3, to show that releaseList sets it.
  std::uint32_t count = 7;
  DbFieldInfo** list = releaseList(std::move(fields), count);
  ASSERT_EQ(count, 3u);
  // Leaves a gap in the list. In its place copyList gives a fresh record, whose name is null, so
  // the indexes keep their meaning.
  Owned<DbFieldInfo>::destroy(std::exchange(list[1], nullptr));
  const auto copies = copyList(list, count);
  destroyList(list, count);
  ASSERT_EQ(copies.size(), 3u);
  EXPECT_FALSE(copies[1]->name);
  EXPECT_EQ(text(copies[2]->name), u"c");

  EXPECT_FALSE(releaseList(std::vector<Owned<DbFieldInfo>>{}, count));
  EXPECT_EQ(count, 0u);

  DbParameterInfo** parameters = listOf(Owned<DbParameterInfo>());
  DbValue** values = nullptr;
  // Copes with values being null, and sets parameters to null after freeing them.
  FreeDbParameterValueArrays(1, parameters, values);
  EXPECT_FALSE(parameters);
}

// Runs out of memory when it is copied.
struct Uncopyable : IUnknown {
  HRESULT QueryInterface(const GUID&, void**) override { return E_NOINTERFACE; }
  // Copying an interface value has to take a reference, so the failure strikes here.
  std::uint32_t AddRef() override { throw std::bad_alloc(); }
  std::uint32_t Release() override { return 0; }
};

TEST(Records, FailedCopyLeavesNothingBehind) {
  // Declared before the table, so it is still alive when the table that points at it is destroyed.
  Uncopyable object;
  Owned<DbTableInfo> table = fullTable();
  Owned<DbProperty>::destroy(std::exchange(table->tableProperties->items[0], nullptr));
  Owned<DbProperty> property;
  property->name = newText(u"name");
  IUnknown* pointer = &object;
  auto* cell = new std::uint8_t[sizeof pointer];
  // An interface value's data is a heap cell that holds the pointer's bytes, not the object
  // itself.
  std::memcpy(cell, &pointer, sizeof pointer);
  SetDbValueBuffer(*property->value, QEInterfacePtrValue, cell);
  table->tableProperties->items[0] = property.release();

  DbTableInfo copy;
  EXPECT_THROW(copyRecord(copy, table.get()), std::bad_alloc);
  // The failure lies deep in the nested properties, yet whatever the copy had already taken must
  // be gone, its name included.
  EXPECT_FALSE(copy.name);
}

}  // namespace
}  // namespace tv
