/*
 * Lets scripts call the members of a table by name and by number, with arguments converted to the
 * types that the parameters declare. findIds turns a name into an id, and invoke looks up the row
 * for that id and kind, checks the argument count and fills one slot of Values for each parameter.
 * It then makes the call, and only after success does it move the out values into the caller's
 * variables and the result. Values frees just the slots it filled with something of its own, so an
 * early return leaks nothing and leaves borrowed arguments alone.
 */
#include <tvplatform/dispatch_members.h>
#include <tvplatform/element.h>
#include <tvplatform/values.h>

#include <algorithm>
#include <bit>

#include "result_of.h"

namespace tv::dispatch {
namespace {

bool isNamed(const Member& member, std::u16string_view name) {
  // Folds A to Z only. The table's bytes go through unsigned char, since a negative char would
  // widen to a different UTF-16 unit.
  const auto lower = [](char16_t c) { return c >= u'A' && c <= u'Z' ? static_cast<char16_t>(c + 32) : c; };
  return std::equal(name.begin(), name.end(), member.name.begin(), member.name.end(),
                    [&](char16_t a, char b) { return lower(a) == lower(static_cast<unsigned char>(b)); });
}

// A property can have two rows with the same id, one to read and one to write. Either put flag
// selects the Kind::put row; a get or a method call takes the first row that isn't one.
const Member* find(std::span<const Member> members, std::int32_t id, std::uint16_t kind) {
  const bool isPut = kind & (DISPATCH_PROPERTYPUT | DISPATCH_PROPERTYPUTREF);
  for (const Member& member : members)
    if (member.id == id && isPut == (member.kind == Kind::put)) return &member;
  return nullptr;
}

// Scripts name the new value of a property, and nothing else.
bool hasNamedArguments(const Member& member, const DISPPARAMS& arguments) {
  if (member.kind != Kind::put) return arguments.cNamedArgs > 0;
  return arguments.cNamedArgs > 1 || (arguments.cNamedArgs == 1 && *arguments.rgdispidNamedArgs != DISPID_PROPERTYPUT);
}

bool isMissing(const VARIANT& value) { return value.vt == VT_ERROR && value.scode == DISP_E_PARAMNOTFOUND; }

// The values that a member is called with, one for each parameter.
class Values {
 public:
  Values() = default;
  Values(const Values&) = delete;
  Values& operator=(const Values&) = delete;
  ~Values() {
    // Each round clears the lowest marked slot and drops its bit: 0b0101 frees slot 0, then slot
    // 2.
    for (; owned_ != 0; owned_ &= owned_ - 1) VariantClear(&values_[std::countr_zero(owned_)]);
  }

  VARIANT* data() { return values_; }

  // The slot is owned, so what the member leaves there is freed if the call fails. A VT_VARIANT
  // parameter starts as VT_EMPTY.
  void setOut(std::size_t index, const Parameter& parameter) {
    VARIANT& value = own(index);
    if (parameter.type != VT_VARIANT) value.vt = parameter.type;
  }

  // A typed parameter gets zero; a VARIANT one gets the marker that tells the member the argument
  // was left out.
  void setMissing(std::size_t index, const Parameter& parameter) {
    values_[index] = VARIANT{};
    if (parameter.type != VT_VARIANT) return;
    values_[index].vt = VT_ERROR;
    values_[index].scode = DISP_E_PARAMNOTFOUND;
  }

  void set(std::size_t index, const Parameter& parameter, const VARIANT& source) {
    if (parameter.iid) return setObject(index, *parameter.iid, source);
    // A value of the right type is borrowed bit by bit and not marked as owned, as it stays the
    // caller's. Only a conversion makes something that has to be freed.
    if (parameter.type == VT_VARIANT || parameter.type == source.vt) values_[index] = source;
    else check(VariantChangeType(&own(index), &source, 0, parameter.type));
  }

  // The bit in owned_ stays set, but an empty VARIANT is left behind, so the destructor doesn't
  // free what the caller now owns.
  VARIANT take(std::size_t index) { return std::exchange(values_[index], VARIANT{}); }

 private:
  // Marks and empties the slot before it is filled, so the destructor finds a valid VARIANT even
  // if the filling throws.
  VARIANT& own(std::size_t index) {
    owned_ |= 1u << index;
    return values_[index] = VARIANT{};
  }

  void setObject(std::size_t index, const GUID& iid, const VARIANT& source) {
    VARIANT& value = own(index);
    // Empty, Null and a null pointer all reach the member as a null object.
    if (source.vt == VT_EMPTY || source.vt == VT_NULL) return;
    if (source.vt != VT_UNKNOWN && source.vt != VT_DISPATCH) throw ResultError(DISP_E_TYPEMISMATCH);
    if (!source.punkVal) return;
    ComPtr<IUnknown> object;
    if (FAILED(source.punkVal->QueryInterface(iid, object.putVoid()))) throw ResultError(DISP_E_TYPEMISMATCH);
    value.vt = VT_UNKNOWN;
    value.punkVal = object.detach();
  }

  // owned_ has one bit for each slot.
  static_assert(maxParameters <= 32);
  std::uint32_t owned_ = 0;
  VARIANT values_[maxParameters];  // each is set before it is used
};

// Nothing is converted on the way back, so the variable must be a Variant or have exactly the
// parameter's type.
bool canHold(const VARIANT& reference, const Parameter& parameter) {
  return reference.byref && (reference.vt == (VT_BYREF | VT_VARIANT) || reference.vt == (VT_BYREF | parameter.type));
}

// Replaces what the caller's variable held.
void store(const VARIANT& reference, VARIANT value) {
  if (reference.vt == (VT_BYREF | VT_VARIANT)) {
    VariantClear(reference.pvarVal);
    *reference.pvarVal = value;
    return;
  }
  // The old content is released last, when the variable already holds its new value.
  VARIANT old = viewElement(value.vt, reference.byref);
  std::memcpy(reference.byref, &value.llVal, elementSize(value.vt));
  VariantClear(&old);
}

}  // namespace

HRESULT findIds(std::span<const Member> members, const char16_t* const* names, std::uint32_t count, std::int32_t* ids) {
  if (!names || !ids) return E_POINTER;
  if (count == 0) return S_OK;
  // Behind the member's name stand those of parameters, which have none.
  std::fill_n(ids, count, DISPID_UNKNOWN);
  const auto member = std::find_if(members.begin(), members.end(),
                                   [&](const Member& candidate) { return names[0] && isNamed(candidate, names[0]); });
  if (member == members.end()) return DISP_E_UNKNOWNNAME;
  ids[0] = member->id;
  // Further names make the call fail although ids[0] is valid by then.
  return count == 1 ? S_OK : DISP_E_UNKNOWNNAME;
}

HRESULT invoke(std::span<const Member> members, IDispatch* object, std::int32_t id, std::uint16_t kind,
               const DISPPARAMS* arguments, VARIANT* result, std::uint32_t* badArgument) {
  if (result) *result = VARIANT{};
  if (!arguments) return E_POINTER;
  const Member* member = find(members, id, kind);
  if (!member) return DISP_E_MEMBERNOTFOUND;
  if (hasNamedArguments(*member, *arguments)) return DISP_E_NONAMEDARGS;

  const std::span<const Parameter> parameters = member->parameters;
  const std::uint32_t given = arguments->cArgs;
  // A method's last out parameter is its result unless the caller passed a variable for it.
  const bool hasResult =
      !parameters.empty() && parameters.back().isOut && (member->kind == Kind::get || given < parameters.size());
  // With three parameters, the last one out, a method given two arguments returns the third as its
  // result; given three, it has no result and expects all three.
  const std::size_t expected = parameters.size() - hasResult;
  // Adding to given, instead of subtracting from expected, keeps the unsigned numbers from
  // wrapping below zero.
  if (given > expected || given + member->optional < expected) return DISP_E_BADPARAMCOUNT;

  Values values;
  // The caller's array is in reverse order: of three arguments, the first is rgvarg[2].
  const auto argument = [&](std::size_t index) -> const VARIANT& { return arguments->rgvarg[given - 1 - index]; };
  for (std::size_t i = 0; i < parameters.size(); ++i) {
    const Parameter& parameter = parameters[i];
    const HRESULT prepared = resultOf([&] {
      if (parameter.isOut) {
        if (i < given && !canHold(argument(i), parameter)) throw ResultError(DISP_E_TYPEMISMATCH);
        values.setOut(i, parameter);
      } else if (i >= given || (isMissing(argument(i)) && i + member->optional >= expected)) {
        // The marker counts as left out only among the trailing optional parameters; before them
        // it is passed on like any other value.
        values.setMissing(i, parameter);
      } else {
        values.set(i, parameter, resolveReferences(argument(i)));
      }
    });
    if (FAILED(prepared)) {
      // Counted in the caller's reversed array. Only given arguments can fail here, as setOut
      // without one and setMissing don't throw, so this doesn't wrap.
      if (badArgument) *badArgument = given - 1 - static_cast<std::uint32_t>(i);
      return prepared;
    }
  }

  const HRESULT called = member->call(object, values.data());
  // The caller's variables keep their old values when the call fails.
  if (FAILED(called)) return called;
  for (std::size_t i = 0; i < given; ++i)
    if (parameters[i].isOut) store(argument(i), values.take(i));
  // The result is the last parameter, so its index equals the number of expected arguments.
  if (hasResult && result) *result = values.take(expected);
  return called;
}

}  // namespace tv::dispatch
