/*
 * Turns a tree of criteria nodes into plain data once and then tests rows against it. The
 * constructor runs Compiler, which resolves fields to columns or parameter values, makes keys for
 * constant texts and sorts lists of one kind. Matching walks the nodes and lets Test visit a
 * condition's criterion in whatever form it has. Results have three states, so that beside a field
 * without a value a comparison and its negation can both fail. Keys of row texts share two
 * buffers, one for the tested value and one for its counterpart, so calls must not overlap.
 */
#include "criteria/compiled_criteria.h"

#include <tvplatform/text.h>

#include <algorithm>
#include <cmath>
#include <iterator>
#include <optional>

#include "core/cqe_range_value.h"
#include "core/getters.h"
#include "core/messages.h"
#include "core/texts.h"
#include "core/variants.h"
#include "criteria/range_info_walks.h"
#include "driverkit/like_pattern.h"

namespace tv {

namespace {

constexpr LikeWildcards wildcards{u'?', u'*', u'\\'};

// The key is made once while compiling, not for each row. It needs the same case setting as the
// keys of row values, or equal texts would differ.
struct Constant {
  Variant value;
  std::u16string key;  // of a text
};
struct Column {
  std::size_t index;
};
using Scalar = std::variant<Constant, Column>;

// ---- What a condition compares with ----

struct Operand;
struct List {
  std::vector<Operand> elements;
  // What the elements are sorted by, when all of them are numbers, dates or texts; VT_EMPTY otherwise.
  VARTYPE order = VT_EMPTY;
  // After sorting, numbers[i] belongs to elements[i]; for texts it stays empty.
  std::vector<double> numbers;  // about the values of numbers and dates
};
struct Range {
  Scalar start;
  bool startInclusive;
  Scalar end;
  bool endInclusive;
};
// In a test for equality None matches nothing, so the negated test holds for a value that isn't
// null. Unusable throws, but only once such a value is tested, not while compiling.
enum class Object { None, Unusable };
struct Operand {
  std::variant<Constant, Column, List, Range, Object> form;
};

struct Condition {
  Scalar value;
  QEValueTypeEnum type;
  QERangeOperatorEnum rangeOperator;  // never a negated one
  bool isNegated;
  Operand criterion;
};

// ---- Finding a value in a list ----

// Values of one kind are equal only if their numbers or their texts are.
VARTYPE searchKind(const VARIANT& value) {
  if (value.vt == VT_I4) return VT_R8;
  // NaN has no place in a sorted order, so a list with one stays unsorted and is searched element
  // by element.
  if (value.vt == VT_R8) return std::isnan(value.dblVal) ? VT_EMPTY : VT_R8;
  if (VariantIsInteger(value) || value.vt == VT_CY || value.vt == VT_DECIMAL) return VT_R8;
  return value.vt == VT_DATE || value.vt == VT_BSTR ? value.vt : VT_EMPTY;
}

double searchNumber(const VARIANT& value) {
  if (value.vt == VT_I4) return value.lVal;
  return value.vt == VT_R8 || value.vt == VT_DATE ? value.dblVal : VariantGetDouble(value);
}

const Constant& constantOf(const Operand& operand) { return std::get<Constant>(operand.form); }
const std::u16string& keyOf(const Operand& operand) { return constantOf(operand).key; }
double numberOf(const Operand& operand) { return searchNumber(constantOf(operand).value); }

// The first number that isn't less. Without branches, which the processor could only guess, it is twice as fast as
// the standard search.
std::size_t lowerBound(const std::vector<double>& numbers, double number) {
  // The answer stays between first and first + count. For 4 in {1, 3, 5, 7} the probe of 3 moves
  // first to 2, both probes of 5 leave it there, and the result is index 2.
  std::size_t first = 0;
  for (std::size_t count = numbers.size(); count > 0;) {
    const std::size_t half = (count + 1) / 2;
    first += numbers[first + half - 1] < number ? half : 0;
    count -= half;
  }
  return first;
}

void sort(List& list) {
  const auto kindOf = [](const Operand& element) {
    const auto* constant = std::get_if<Constant>(&element.form);
    return constant ? searchKind(constant->value) : VT_EMPTY;
  };
  if (list.elements.empty()) return;
  const VARTYPE kind = kindOf(list.elements.front());
  // A single field, range or value of another kind leaves the list as given, with order still
  // VT_EMPTY: {3, 1.5, 2} becomes {1.5, 2, 3}, but {3, "a"} stays.
  if (kind == VT_EMPTY || !std::ranges::all_of(list.elements, [&](const auto& e) { return kindOf(e) == kind; })) return;
  list.order = kind;
  if (kind == VT_BSTR) {
    std::ranges::sort(list.elements, {}, keyOf);
    return;
  }
  std::ranges::sort(list.elements, {}, numberOf);
  // Filled after sorting, because contains uses an index found in numbers for elements too.
  std::ranges::transform(list.elements, std::back_inserter(list.numbers), numberOf);
}

}  // namespace

// And and Or nodes have children, field nodes a condition. As compile refuses other types, matches
// can read the condition without asking whether there is one.
struct CompiledCriteria::Node {
  QERangeNodeTypeEnum type;
  std::vector<Node> children;
  std::optional<Condition> condition;
};

// ---- Compiling ----

class CompiledCriteria::Compiler {
 public:
  Compiler(const FieldResolver& resolve, bool isCaseSensitive) : resolve_(resolve), isCaseSensitive_(isCaseSensitive) {}

  Node compile(IQERangeInfoNode* node, int level = 0) const {
    Node compiled{ask(node, &IQERangeInfoNode::get_NodeType, QERange_AndNode), {}, {}};
    switch (compiled.type) {
      case QERange_AndNode:
      case QERange_OrNode:
        for (const auto& child : statedNodesOf(node))
          compiled.children.push_back(compile(child.get(), nextTreeLevel(level)));
        return compiled;
      case QERange_FieldRangeNode:
        compiled.condition = condition(node);
        return compiled;
      default:
        throw QEException(E_UNEXPECTED);
    }
  }

 private:
  Condition condition(IQERangeInfoNode* node) const {
    ComPtr<IQEField> field;
    QEValueTypeEnum type = QEUnknownValue;
    Variant criterion;
    ThrowIfFailed(node->get_Field(field.put()));
    ThrowIfFailed(field->get_DataType(&type));
    ThrowIfFailed(node->get_Value(&criterion));
    const QERangeOperatorEnum given = ask(node, &IQERangeInfoNode::get_Operator, QESelectIfEqual);
    // Relies on a negated operator having an even number, one above the operator that it negates.
    // The negation is taken out here and applied to the result in matches.
    const bool isNegated = given >= QESelectIfNotEqual && given <= QESelectIfNotIsNull && given % 2 == 0;
    const auto test = isNegated ? static_cast<QERangeOperatorEnum>(given - 1) : given;
    // A null test may ask about a parameter without a value, so it goes round the check in
    // compared.
    FieldSource tested = test == QESelectIfIsNull ? resolve_(field.get()) : compared(field.get());
    return {scalar(std::move(tested)), type, test, isNegated, operand(criterion)};
  }

  // Taken for null, a parameter without a value would select other rows than the host means.
  FieldSource compared(IQEField* field) const {
    FieldSource source = resolve_(field);
    if (const auto* value = std::get_if<Variant>(&source); value && value->vt == VT_EMPTY)
      throw QEException(E_INVALIDARG, message::parameterWithoutValue, ask(field, &IQEField::get_Name));
    return source;
  }

  Constant constant(Variant value) const {
    Constant result{std::move(value), {}};
    if (result.value.vt == VT_BSTR) makeTextKey(view(result.value.bstrVal), !isCaseSensitive_, result.key);
    return result;
  }

  Scalar scalar(FieldSource source) const {
    if (const auto* column = std::get_if<std::size_t>(&source)) return Column{*column};
    return constant(std::move(std::get<Variant>(source)));
  }

  Scalar rangeEnd(Variant value) const {
    // Through compared, a VT_EMPTY parameter is refused here; as a constant it would count as an
    // open end.
    const auto field = query<IQEField>(VariantGetInterface(value));
    return field ? scalar(compared(field.get())) : constant(std::move(value));
  }

  // A parameter may stand for a value of any form, even for itself.
  Operand operand(const VARIANT& value, int level = 0) const {
    if (VariantIsArray(value) && !VariantIsByteArray(value)) return {list(VariantGetArray(value), level)};
    if (!VariantIsInterface(value)) return {constant(value)};
    IUnknown* const object = VariantGetInterface(value);
    if (!object) return {Object::None};
    if (const auto range = query<IQERangeValue>(object)) {
      RangeEnd start = startOf(range.get());
      RangeEnd end = endOf(range.get());
      return {
          Range{rangeEnd(std::move(start.value)), start.isInclusive, rangeEnd(std::move(end.value)), end.isInclusive}};
    }
    const auto field = query<IQEField>(object);
    if (!field) return {Object::Unusable};
    const FieldSource source = compared(field.get());
    if (const auto* column = std::get_if<std::size_t>(&source)) return {Column{*column}};
    // The parameter's value is compiled like one given directly, so it may be a list or a range.
    // The level rises with each such step, as it does for nested lists.
    return operand(std::get<Variant>(source), nextTreeLevel(level));
  }

  List list(SAFEARRAY* array, int level) const {
    List list;
    // An array without exactly one dimension becomes a list without elements, which no value
    // equals. SafeArrayElements would throw for more dimensions.
    if (SafeArrayGetElementCount(array) < 0) return list;
    for (const VARIANT& element : SafeArrayElements(array))
      list.elements.push_back(operand(element, nextTreeLevel(level)));
    sort(list);
    return list;
  }

  // A reference is enough, as the compiler lives only while the constructor of CompiledCriteria
  // runs.
  const FieldResolver& resolve_;
  const bool isCaseSensitive_;
};

// ---- Testing a row ----

// One condition, asked about one value after the other.
struct CompiledCriteria::Test {
  // Owns nothing: the key belongs to a Constant or is one of the two buffers, and then changes
  // when that buffer is filled again.
  struct Value {
    const VARIANT& content;
    const std::u16string& key;
  };
  // Nothing can be said of a value beside a field that has none, also not that they differ. Of conditions the least
  // true one decides where all must hold, else the truest.
  enum Truth { No, Unknown, Yes };

  static bool matches(const Node& node, CompiledCriteria& criteria, RowValues& row) {
    const auto matchesRow = [&](const Node& child) { return matches(child, criteria, row); };
    // Both searches stop at the first child that decides, so the columns of later ones aren't
    // asked for. Without children an And node passes and an Or node fails.
    if (node.type == QERange_AndNode) return std::ranges::all_of(node.children, matchesRow);
    if (node.type == QERange_OrNode) return std::ranges::any_of(node.children, matchesRow);

    const Condition& condition = *node.condition;
    const Value value = read(condition.value, criteria, row, 0);
    // Decided before the criterion is visited, so a null value passes no negated comparison
    // either, and an operator that doesn't fit the criterion throws nothing for it.
    if (VariantIsNull(value.content)) return condition.rangeOperator == QESelectIfIsNull && !condition.isNegated;
    const Test test{criteria, row, condition, value};
    // Unknown is neither Yes nor No, so it fails with and without negation.
    return std::visit(test, condition.criterion.form) == (condition.isNegated ? No : Yes);
  }

  static Value read(const Scalar& scalar, CompiledCriteria& criteria, RowValues& row, int buffer) {
    if (const auto* constant = std::get_if<Constant>(&scalar)) return {constant->value, constant->key};
    return withKey(row.value(std::get<Column>(scalar).index), criteria, buffer);
  }
  static Value withKey(const VARIANT& content, CompiledCriteria& criteria, int buffer) {
    std::u16string& key = criteria.keys_[buffer];
    // For other types the buffer keeps an older key. Nobody reads it, as keys count only where
    // both sides are texts.
    if (content.vt == VT_BSTR) makeTextKey(view(content.bstrVal), !criteria.isCaseSensitive_, key);
    return {content, key};
  }

  Truth operator()(const Constant& criterion) const { return passes({criterion.value, criterion.key}) ? Yes : No; }
  Truth operator()(const Column& criterion) const {
    const VARIANT& content = row.value(criterion.index);
    if (VariantIsNull(content) && condition.rangeOperator != QESelectIfIsNull) return Unknown;
    return passes(withKey(content, criteria, 1)) ? Yes : No;
  }

  Truth operator()(const List& list) const {
    requireListOperator();
    // The sorted search can't serve times, whose days don't count: 0.375 and 45000.375 are both
    // nine o'clock, yet far apart in the order.
    if (condition.rangeOperator == QESelectIfEqual && condition.type != QETimeValue && list.order != VT_EMPTY &&
        searchKind(value.content) == list.order)
      return contains(list) ? Yes : No;
    // With a list of 4 and a field without a value, 4 gives Yes, while 5 gives Unknown and so
    // passes neither the condition nor its negation. An empty list gives No.
    Truth isAmong = No;
    for (const Operand& element : list.elements)
      if (isAmong = std::max(isAmong, std::visit(*this, element.form)); isAmong == Yes) break;
    return isAmong;
  }

  bool contains(const List& list) const {
    if (list.order == VT_BSTR) return std::ranges::binary_search(list.elements, value.key, {}, keyOf);
    // Numbers that differ behind their 15th digit are equal.
    const double number = searchNumber(value.content);
    // The window is wider than the equality of 15 digits, so compare has the last word on what
    // lies in it. For 1000 it reaches 1e-10 to either side.
    const double tolerance = 1e-13 * std::abs(number);
    for (std::size_t i = lowerBound(list.numbers, number - tolerance);
         i < list.numbers.size() && list.numbers[i] <= number + tolerance; ++i) {
      const Constant& element = constantOf(list.elements[i]);
      if (compare({element.value, element.key}) == VARCMP_EQ) return true;
    }
    return false;
  }

  Truth operator()(const Range& range) const {
    requireEqual();
    const auto isWithin = [&](const Scalar& end, bool isInclusive, HRESULT inner) {
      const Value limit = read(end, criteria, row, 1);
      if (VariantIsNull(limit.content)) return std::holds_alternative<Column>(end) ? Unknown : Yes;  // or an open end
      const HRESULT order = compare(limit);
      return order == inner || (order == VARCMP_EQ && isInclusive) ? Yes : No;
    };
    // One end can rule a value out whatever the other is. From 5 up to a field without a value, 3
    // gives No and passes the negated condition; 7 gives Unknown and passes neither.
    const Truth isBehindStart = isWithin(range.start, range.startInclusive, VARCMP_GT);
    if (isBehindStart == No) return No;
    return std::min(isBehindStart, isWithin(range.end, range.endInclusive, VARCMP_LT));
  }

  Truth operator()(Object object) const {
    requireEqual();
    if (object == Object::Unusable) throw ResultError(E_INVALIDARG);
    return No;
  }

  void requireEqual() const {
    if (condition.rangeOperator != QESelectIfEqual) throw ResultError(E_INVALIDARG);
  }
  void requireListOperator() const {
    // Patterns and prefixes may come in lists too, where one that fits is enough. Less and greater
    // throw for a list.
    if (condition.rangeOperator != QESelectIfLike && condition.rangeOperator != QESelectIfStartWith) requireEqual();
  }

  bool passes(const Value& criterion) const {
    if (VariantIsArray(criterion.content) && !VariantIsArray(value.content))
      return passesAny(VariantGetArray(criterion.content));
    switch (condition.rangeOperator) {
      case QESelectIfEqual:
        if (areTexts(criterion)) return value.key == criterion.key;
        // A constant null equals nothing and gives No, so the negated condition holds. A null
        // column has already given Unknown.
        return !VariantIsNull(criterion.content) && compare(criterion) == VARCMP_EQ;
      case QESelectIfLessThan:
        return !VariantIsNull(criterion.content) && compare(criterion) == VARCMP_LT;
      case QESelectIfGreaterThan:
        return !VariantIsNull(criterion.content) && compare(criterion) == VARCMP_GT;
      case QESelectIfLike:
        return requireTexts(criterion) && MatchLikePattern(view(value.content.bstrVal), view(criterion.content.bstrVal),
                                                           criteria.isCaseSensitive_, wildcards);
      case QESelectIfStartWith:
        return requireTexts(criterion) &&
               HasPrefix(view(value.content.bstrVal), view(criterion.content.bstrVal), criteria.isCaseSensitive_);
      case QESelectIfIsNull:
        // The value isn't null, as matches has dealt with those. The No from here lets the negated
        // test pass.
        return false;
      default:
        throw ResultError(E_UNEXPECTED);
    }
  }

  // Beside a single value the bytes of a block count one by one.
  bool passesAny(SAFEARRAY* array) const {
    requireListOperator();
    for (const VARIANT& element : SafeArrayElements(array))
      if (passes(withKey(element, criteria, 1))) return true;
    return false;
  }

  bool areTexts(const Value& criterion) const { return value.content.vt == VT_BSTR && criterion.content.vt == VT_BSTR; }
  // False for a text that isn't there.
  bool requireTexts(const Value& criterion) const {
    if (!areTexts(criterion) || !criterion.content.bstrVal) throw ResultError(E_INVALIDARG);
    return value.content.bstrVal != nullptr;
  }

  // As CompareVariants, whose work on texts the keys have done before.
  HRESULT compare(const Value& criterion) const {
    if (!areTexts(criterion)) return compareOthers(criterion.content);
    const int order = compareTextKeys(value.key, criterion.key);
    return order < 0 ? VARCMP_LT : order > 0 ? VARCMP_GT : VARCMP_EQ;
  }
  // Sources that keep truth as a number write 1 for it, and all have it behind what is false.
  HRESULT compareOthers(const VARIANT& criterion) const {
    // VARIANT_TRUE is -1 and would stand before false. As 1 and 0, true equals a stored 1 and is
    // greater than false.
    if (value.content.vt != VT_BOOL && criterion.vt != VT_BOOL) return compareAlike(value.content, criterion);
    const auto withoutTruth = [](const VARIANT& other) {
      return other.vt == VT_BOOL ? Variant(other.boolVal != VARIANT_FALSE ? 1 : 0) : Variant(other);
    };
    return compareAlike(withoutTruth(value.content), withoutTruth(criterion));
  }
  // A source may keep any text among its numbers. It stands behind them all.
  HRESULT compareAlike(const VARIANT& content, const VARIANT& criterion) const {
    try {
      return CompareVariants(content, criterion, condition.type, criteria.isCaseSensitive_);
    } catch (const ResultError& error) {
      const bool isText = content.vt == VT_BSTR;
      // Only a type mismatch with a text on exactly one side gets an order: where "abc" and 5
      // can't be compared, "abc" is the greater. Other errors go on to the caller.
      if (error.result() != DISP_E_TYPEMISMATCH || isText == (criterion.vt == VT_BSTR)) throw;
      return isText ? VARCMP_GT : VARCMP_LT;
    }
  }

  CompiledCriteria& criteria;
  RowValues& row;
  const Condition& condition;
  const Value& value;
};

CompiledCriteria::CompiledCriteria(IQERangeInfoNode* criteria, const FieldResolver& resolve, bool isCaseSensitive)
    : root_(criteria ? std::make_unique<Node>(Compiler(resolve, isCaseSensitive).compile(criteria)) : nullptr),
      isCaseSensitive_(isCaseSensitive) {}

// Defaulted here, where Node is complete, because std::unique_ptr needs the whole type to delete
// it.
CompiledCriteria::CompiledCriteria(CompiledCriteria&&) noexcept = default;
CompiledCriteria& CompiledCriteria::operator=(CompiledCriteria&&) noexcept = default;
CompiledCriteria::~CompiledCriteria() = default;

bool CompiledCriteria::matches(RowValues& row) { return !root_ || Test::matches(*root_, *this, row); }

}  // namespace tv
