/*
 * Drives a Note by member names through IDispatch, as a script host would, and checks ids,
 * conversions, error codes and results. Calls go through the fixture, which looks up the id, lays
 * out the arguments and gathers everything Invoke wrote into one Outcome. The fixture also
 * compares ModuleUse's count before and after, so a reference that a test leaks makes it fail.
 */
#include <gtest/gtest.h>
#include <tvplatform/text.h>

#include "platform/note.h"

using tv::Bstr;
using tv::ComPtr;
using tv::Variant;

namespace {

constexpr GUID none{};

struct Outcome {
  HRESULT result;
  Variant value;
  std::uint32_t badArgument;
};

class DispatchTest : public testing::Test {
 protected:
  // objects_ is declared before note_, so the count is taken before the note exists.
  DispatchTest() : objects_(tv::ModuleUse::count()), note_(tv::make<Note>(u"abc")) {}
  ~DispatchTest() override {
    // Members are destroyed only after this body, so the note has to be released by hand before
    // the count is compared.
    note_.reset();
    EXPECT_EQ(tv::ModuleUse::count(), objects_);
  }

  // An unknown name gives -1, which is DISPID_UNKNOWN, so call can pass it on to Invoke and see
  // how that refuses it.
  std::int32_t idOf(const char16_t* name) {
    std::int32_t id = 0;
    return SUCCEEDED(note_->GetIDsOfNames(none, &name, 1, 0, &id)) ? id : -1;
  }

  // Arguments in their natural order.
  Outcome call(const char16_t* name, std::uint16_t kind, std::vector<VARIANT> arguments = {}) {
    // DISPPARAMS wants the last argument first: for Split(1, head, tail), slot 0 holds tail and
    // slot 2 holds 1. The vector holds plain VARIANT copies that free nothing, so the caller's
    // variants must outlive the call.
    std::reverse(arguments.begin(), arguments.end());
    std::int32_t put = DISPID_PROPERTYPUT;
    // Only a property put has a named argument, its new value; the comparison gives the count, 1
    // or 0.
    DISPPARAMS parameters{arguments.data(), &put, static_cast<std::uint32_t>(arguments.size()),
                          kind == DISPATCH_PROPERTYPUT};
    // 7 and 99 are marks that show whether Invoke cleared the value and whether it wrote an
    // argument index.
    Outcome outcome{0, Variant(7), 99};
    outcome.result =
        note_->Invoke(idOf(name), none, 0, kind, &parameters, &outcome.value, nullptr, &outcome.badArgument);
    return outcome;
  }

  std::int32_t objects_;
  ComPtr<Note> note_;
};

// The result only points at the variable, which has to outlive its use.
template <class T>
VARIANT reference(VARTYPE type, T* variable) {
  VARIANT value{};
  value.vt = VT_BYREF | type;
  value.byref = variable;
  return value;
}

void expectEqual(const VARIANT& value, const VARIANT& expected) {
  EXPECT_EQ(value.vt, expected.vt);
  // Strings are compared by their text, since equal ones may lie at different addresses. Other
  // types are compared by all 64 bits of the value, including bytes a narrow type doesn't use.
  if (expected.vt == VT_BSTR) EXPECT_EQ(tv::view(value.bstrVal), tv::view(expected.bstrVal));
  else EXPECT_EQ(value.llVal, expected.llVal);
}

}  // namespace

TEST_F(DispatchTest, MembersAreNumberedInTheOrderOfTheirList) {
  // Letter case is ignored, but the whole name must match: neither Tex nor get_Text finds Text.
  const std::pair<const char16_t*, std::int32_t> cases[] = {
      {u"Text", 1},    {u"wIDTH", 2},   {u"IsOpen", 3},    {u"Color", 4},     {u"Next", 5},
      {u"Value", -20}, {u"Size", 6},    {u"Item", 0},      {u"_NewEnum", -4}, {u"Split", 0x20},
      {u"Join", 0x21}, {u"OWNER", 999}, {u"get_Text", -1}, {u"Tex", -1},      {u"", -1},
  };
  for (const auto& [name, id] : cases) EXPECT_EQ(idOf(name), id);

  // Only the first name is looked up as a member; those after it name its parameters. So text
  // isn't found although a member Text exists, and the call fails with the first id still filled
  // in.
  const char16_t* names[] = {u"Join", u"text"};
  std::int32_t ids[2];
  EXPECT_EQ(note_->GetIDsOfNames(none, names, 2, 0, ids), DISP_E_UNKNOWNNAME);
  EXPECT_EQ(ids[0], 0x21);
  EXPECT_EQ(ids[1], DISPID_UNKNOWN);
}

TEST_F(DispatchTest, ArgumentsAreConvertedToWhatTheMemberTakes) {
  std::int32_t number = 5;
  Variant variable(u"6");
  // A reference is followed before the conversion: Color gets 6 from a pointer to a variant that
  // holds the text 6. Value takes a variant as it is, so the same reference leaves a string there.
  struct {
    const char16_t* name;
    Variant given;
    Variant expected;
  } cases[] = {
      {u"Text", Variant(u"x"), Variant(u"x")},
      {u"Text", Variant(12), Variant(u"12")},
      {u"Text", Variant(), Variant(u"")},
      {u"Width", Variant(u"2.5"), Variant(2.5)},
      {u"IsOpen", Variant(3), Variant(true)},
      {u"Color", Variant(u"1"), Variant(1)},
      {u"Color", Variant(reference(VT_I4, &number)), Variant(5)},
      {u"Color", Variant(reference(VT_VARIANT, static_cast<VARIANT*>(&variable))), Variant(6)},
      {u"Value", Variant(2.5), Variant(2.5)},
      {u"Value", Variant(reference(VT_VARIANT, static_cast<VARIANT*>(&variable))), Variant(u"6")},
  };
  for (const auto& [name, given, expected] : cases) {
    EXPECT_EQ(call(name, DISPATCH_PROPERTYPUT, {given}).result, S_OK);
    const Outcome outcome = call(name, DISPATCH_PROPERTYGET);
    EXPECT_EQ(outcome.result, S_OK);
    expectEqual(outcome.value, expected);
  }
}

TEST_F(DispatchTest, ObjectsPassAsTheInterfaceOfTheParameter) {
  const auto next = tv::make<Note>();
  ASSERT_EQ(call(u"Next", DISPATCH_PROPERTYPUTREF, {Variant(next->unknown())}).result, S_OK);
  const Outcome got = call(u"Next", DISPATCH_PROPERTYGET);
  EXPECT_EQ(got.value.vt, VT_DISPATCH);
  // Pointers to different interfaces of one object may differ, so identity is compared instead.
  EXPECT_TRUE(tv::isSameObject(got.value.punkVal, next->unknown()));

  // An enumerator is an object, but not one that the parameter's interface can be had from.
  const auto stranger = tv::enumerate({});
  const Outcome refused = call(u"Next", DISPATCH_PROPERTYPUT, {Variant(stranger.get())});
  EXPECT_EQ(refused.result, DISP_E_TYPEMISMATCH);
  EXPECT_EQ(refused.badArgument, 0u);

  // An empty variant stands for no object and cuts the link made above.
  ASSERT_EQ(call(u"Next", DISPATCH_PROPERTYPUT, {Variant()}).result, S_OK);
  EXPECT_EQ(call(u"Next", DISPATCH_PROPERTYGET).value.punkVal, nullptr);
}

TEST_F(DispatchTest, WrongCallsAreRefusedBeforeTheMemberRuns) {
  const Variant text(u"x"), position(1);
  // The bad index counts in the reversed array. Split with three texts fails at its first
  // argument, index 2; with a proper position it fails at the second, index 1.
  struct {
    const char16_t* name;
    std::uint16_t kind;
    std::vector<VARIANT> arguments;
    HRESULT result;
    // 99 is the mark set by call, so these cases expect no index to be written: with a wrong
    // member or count, no single argument is to blame.
    std::uint32_t badArgument = 99;
  } cases[] = {
      {u"Missing", DISPATCH_METHOD, {}, DISP_E_MEMBERNOTFOUND},
      {u"Split", DISPATCH_PROPERTYPUT, {position}, DISP_E_MEMBERNOTFOUND},
      {u"Item", DISPATCH_PROPERTYGET, {}, DISP_E_BADPARAMCOUNT},
      {u"Text", DISPATCH_PROPERTYGET, {text}, DISP_E_BADPARAMCOUNT},
      {u"Text", DISPATCH_PROPERTYPUT, {}, DISP_E_BADPARAMCOUNT},
      {u"Join", DISPATCH_METHOD, {}, DISP_E_BADPARAMCOUNT},
      {u"Item", DISPATCH_PROPERTYGET, {text}, DISP_E_TYPEMISMATCH, 0},
      {u"Size", DISPATCH_PROPERTYPUT, {Variant(300)}, DISP_E_OVERFLOW, 0},
      {u"Join", DISPATCH_METHOD, {text, text, text}, DISP_E_TYPEMISMATCH, 0},
      {u"Split", DISPATCH_METHOD, {text, text, text}, DISP_E_TYPEMISMATCH, 2},
      {u"Split", DISPATCH_METHOD, {position, text, text}, DISP_E_TYPEMISMATCH, 1},
  };
  for (const auto& [name, kind, arguments, result, badArgument] : cases) {
    SCOPED_TRACE(tv::toUtf8(name));
    const Outcome outcome = call(name, kind, arguments);
    EXPECT_EQ(outcome.result, result);
    EXPECT_EQ(outcome.badArgument, badArgument);
    // A refused call must still clear the 7 that was in the result.
    EXPECT_EQ(outcome.value.vt, VT_EMPTY);
  }
}

TEST_F(DispatchTest, GettersWithArgumentsAnswerToEitherKindOfCall) {
  // 1 is DISPATCH_METHOD, 2 is DISPATCH_PROPERTYGET and 3 is both flags together. Positions count
  // from 0, so 1 in abc is b.
  for (const std::uint16_t kind : {1, 2, 3}) expectEqual(call(u"Item", kind, {Variant(1)}).value, Variant(u"b"));
}

TEST_F(DispatchTest, TrailingArgumentsThatAreOptionalMayBeMissing) {
  // Join answers with an object, so its text is read through INote.
  const auto text = [](const Outcome& outcome) {
    Bstr text;
    tv::query<INote>(outcome.value.punkVal)->get_Text(text.put());
    return text.str();
  };
  const Variant more(u"d"), dash(u"-");
  // This is how a caller marks an argument it leaves out, and it has to work like one that isn't
  // there at all.
  VARIANT missing{};
  missing.vt = VT_ERROR;
  missing.scode = DISP_E_PARAMNOTFOUND;
  // Without a separator a space is used, so abc and d become abc d.
  EXPECT_EQ(text(call(u"Join", DISPATCH_METHOD, {more})), u"abc d");
  EXPECT_EQ(text(call(u"Join", DISPATCH_METHOD, {more, dash})), u"abc-d");
  EXPECT_EQ(text(call(u"Join", DISPATCH_METHOD, {more, dash, missing})), u"abc-d");
}

TEST_F(DispatchTest, ResultsReplaceWhatTheCallersVariablesHeld) {
  Bstr head(u"old");
  Variant tail(u"old");
  // The same reference serves both calls, so the second must replace the a that the first one
  // stored.
  const VARIANT headVariable = reference(VT_BSTR, head.put());
  ASSERT_EQ(call(u"Split", DISPATCH_METHOD, {Variant(1), headVariable, reference(VT_VARIANT, &tail)}).result, S_OK);
  EXPECT_EQ(head.view(), u"a");
  expectEqual(tail, Variant(u"bc"));
  // The last one is the result when no variable is given for it.
  const Outcome outcome = call(u"Split", DISPATCH_METHOD, {Variant(2), headVariable});
  EXPECT_EQ(head.view(), u"ab");
  expectEqual(outcome.value, Variant(u"c"));
}

TEST_F(DispatchTest, AFailedMemberLeavesNothingBehind) {
  Bstr text;
  const Outcome outcome = call(u"Fail", DISPATCH_METHOD, {reference(VT_BSTR, text.put())});
  EXPECT_EQ(outcome.result, E_ABORT);
  // Both ways out are checked: the result lost its mark 7, and the variable passed by reference is
  // null.
  EXPECT_EQ(outcome.value.vt, VT_EMPTY);
  EXPECT_EQ(text.get(), nullptr);
}
