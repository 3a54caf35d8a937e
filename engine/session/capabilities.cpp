/*
 * Describes what a driver can do as read-only properties, all driven by one table. The properties
 * come from the driver's answers, from a single given value or from what a report saved, and each
 * way ends in add, which gives them the same names, types and attributes. For a live driver, a
 * row's group decides whether it is asked at all in the connection's present state, and its kind
 * decides how the numeric answer is read. The order of the rows matters, because neighbours with
 * the same code share one answer.
 */
#include "session/capabilities.h"

#include <tvqe/driver_api.h>

#include <algorithm>
#include <optional>

#include "core/connection_properties.h"
#include "core/messages.h"

namespace tv {

namespace {

// Rows of the first group are asked in any state. The second needs an open connection or a driver
// that answers before logon, and the third needs an open connection.
enum class Group { always, whenAllowed, whenOpen };
// Decides both how an answer is decoded and which type the property gets.
enum class Kind { boolean, number, openingQuote, closingQuote };

// With the defaults of the last two members, a row that names neither is a yes or no that counts
// as no when the driver has no answer.
struct Capability {
  Group group;
  std::uint32_t code;
  std::uint32_t nameId;
  std::uint32_t descriptionId;
  Kind kind = Kind::boolean;
  std::uint32_t defaultAnswer = 0;
};

// As the default for join and link types, it makes a driver without an answer count as one that
// supports them all.
constexpr std::uint32_t everyBit = 0xFFFFFFFF;

// Each one needs a row in semlar_view/view_capabilities.cpp, too.
constexpr Capability capabilities[] = {
    {Group::always, DbInfo_CanConnectAsync, capability::canConnectAsync, 217},
    {Group::always, DbInfo_CanOpenDataFiles, capability::canOpenDataFiles, 164},
    {Group::always, DbInfo_CanAttachToRowsets, capability::canAttachToRowsets, 239},
    {Group::always, DbInfo_CanUseConnectionStrings, capability::canUseConnectionStrings, 165},
    {Group::always, DbInfo_ResourceVersion, capability::resourceVersion, 175, Kind::number},
    {Group::always, DbInfo_CanShowSqlQuery, capability::canShowSqlQuery, 251},
    {Group::always, DbInfo_LinksAreReadOnly, capability::linksAreReadOnly, 263},
    {Group::always, DbInfo_TablesAreTableJoined, capability::tablesAreTableJoined, 265},
    {Group::always, DbInfo_ExternalIndexesAreSupported, capability::externalIndexesAreSupported, 267},
    {Group::whenAllowed, DbInfo_CanPushDownSorting, capability::canPushDownSorting, 155},
    {Group::whenAllowed, DbInfo_CanPushDownGrouping, capability::canPushDownGrouping, 156},
    {Group::whenAllowed, DbInfo_CanPushDownSelection, capability::canPushDownSelection, 157},
    {Group::whenAllowed, DbInfo_CanPushDownSelectIsNull, capability::canPushDownSelectIsNull, 158},
    {Group::whenAllowed, DbInfo_CanPushDownOrSelections, capability::canPushDownOrSelections, 159},
    {Group::whenAllowed, DbInfo_CanPushDownAggregation, capability::canPushDownAggregation, 160},
    {Group::whenAllowed, DbInfo_ExpressionsSupported, capability::expressionsSupported, 161},
    {Group::whenAllowed, DbInfo_CanDoSelectDistinct, capability::canDoSelectDistinct, 162},
    {Group::whenAllowed, DbInfo_CanExecuteAsync, capability::canExecuteAsynchronously, 163},
    {Group::whenAllowed, DbInfo_CanScrollRowsets, capability::canScrollRowsets, 166},
    {Group::whenAllowed, DbInfo_CanUseBookmarks, capability::canUseBookmarks, 167},
    {Group::whenAllowed, DbInfo_SupportedJoinTypes, capability::supportedJoinTypes, 168, Kind::number, everyBit},
    {Group::whenAllowed, DbInfo_SupportedLinkTypes, capability::supportedLinkTypes, 177, Kind::number, everyBit},
    {Group::whenAllowed, DbInfo_FetchValuesSequentially, capability::fetchValuesSequentially, 237},
    {Group::whenAllowed, DbInfo_CanExecuteCommand, capability::canExecuteCommand, 249},
    {Group::whenAllowed, DbInfo_ApplyInnerJoinsFirst, capability::applyInnerJoinsFirst, 253},
    {Group::whenAllowed, DbInfo_SortLinksByJoinType, capability::sortLinksByJoinType, 269},
    {Group::whenAllowed, DbInfo_SortLinksByLevel, capability::sortLinksByLevel, 271},
    {Group::whenAllowed, DbInfo_AvoidCyclicSmartLinks, capability::avoidCyclicSmartLinks, 274},
    {Group::whenAllowed, DbInfo_AvoidManyToOneSmartLinks, capability::avoidManyToOneSmartLinks, 276},
    {Group::whenAllowed, DbInfo_CanVerifyLightly, capability::canVerifyLightly, 278},
    {Group::whenAllowed, DbInfo_CanHandleParameterizedCommand, capability::canHandleParameterizedCommand, 1014},
    {Group::whenAllowed, DbInfo_CanSupportExternalJoins, capability::canSupportExternalJoins, 1020},
    {Group::whenOpen, DbInfo_Quotes, capability::quotePrefix, 169, Kind::openingQuote},
    {Group::whenOpen, DbInfo_Quotes, capability::quoteSuffix, 172, Kind::closingQuote},
    {Group::whenOpen, DbInfo_SecondQuotes, capability::quotePrefix2, 170, Kind::openingQuote},
    {Group::whenOpen, DbInfo_SecondQuotes, capability::quoteSuffix2, 173, Kind::closingQuote},
    {Group::whenOpen, DbInfo_ThirdQuotes, capability::quotePrefix3, 171, Kind::openingQuote},
    {Group::whenOpen, DbInfo_ThirdQuotes, capability::quoteSuffix3, 174, Kind::closingQuote},
};

// A zero means that there is no quote character, and gives an empty text instead of a text with a
// null character in it.
Variant quote(std::uint32_t character) {
  const auto unit = static_cast<char16_t>(character);
  return Variant(std::u16string_view(&unit, unit ? 1 : 0));
}

// One answer holds a pair of quotes, the opening one in the upper 16 bits and the closing one in
// the lower. 0x005B005D gives [ for the row with the opening quote and ] for the other. A number
// keeps its bits in the signed cast, so 0xFFFFFFFF is held as -1.
Variant valueOf(const Capability& capability, std::uint32_t answer) {
  switch (capability.kind) {
    case Kind::boolean:
      return Variant(answer != 0);
    case Kind::number:
      return Variant(static_cast<std::int32_t>(answer));
    case Kind::openingQuote:
      return quote(answer >> 16);
    case Kind::closingQuote:
      return quote(answer & 0xFFFF);
  }
  return {};
}

// Both kinds of quotes are texts; only a number is left after the booleans.
QEValueTypeEnum typeOf(Kind kind) {
  if (kind == Kind::boolean) return QEBooleanValue;
  return kind == Kind::number ? QEInt32uValue : QEStringValue;
}

// Every property is read-only, and the resource version is also marked as not to be persisted.
void add(CQEProperties& properties, const Capability& capability, Variant value) {
  std::int32_t attributes = QEPropAttribute_ReadOnlyValue;
  if (capability.nameId == capability::resourceVersion) attributes |= QEPropAttribute_DoNotPersist;
  properties.addPropertyById({capability.nameId, capability.descriptionId, typeOf(capability.kind), attributes},
                             std::move(value));
}

// The bag is searched by the loaded text of nameId, so a value is found only under the same text
// it was saved with. The results of the calls aren't looked at: the values start as false or empty
// and stay so where the bag writes nothing.
Variant savedValue(const Capability& capability, IQTVPropertyBag& saved) {
  const Bstr name(loadMessage(capability.nameId));
  if (capability.kind == Kind::boolean) {
    VARIANT_BOOL value = VARIANT_FALSE;
    saved.get_Bool(name.get(), &value);
    return Variant(value != VARIANT_FALSE);
  }
  Variant value;
  if (capability.kind == Kind::number) {
    saved.get_Value(name.get(), &value);
    VariantChangeType(&value, &value, 0, VT_UI4);  // what is no such number stays as it was saved
    return value;
  }
  Bstr text;
  saved.get_Text(name.get(), text.put());
  return Variant(text.view());
}

// Came to reports after the quotes, and are listed there.
bool isLateComer(const Capability& capability) { return capability.nameId >= 1000; }

}  // namespace

// Goes through the table once, in its order. A closed connection whose driver answers 0 to
// DbInfo_AnswersBeforeLogon gets the 9 rows of the first group; if the driver allows it, the 23 of
// the second follow; an open connection gets all 38.
void addCapabilities(CQEProperties& properties, bool isOpen, const AskDriver& ask) {
  std::optional<bool> isAllowed;  // asked for behind the first group
  std::uint32_t answeredCode = 0;
  std::uint32_t answer = 0;
  for (const Capability& capability : capabilities) {
    if (capability.group == Group::whenAllowed) {
      // Asked once, when the first row of this group comes up, and then used for the rest of the
      // group. The default of 1 lets a driver that has no answer to this be asked before logon.
      if (!isAllowed) isAllowed = ask(DbInfo_AnswersBeforeLogon, 1) != 0 || isOpen;
      if (!*isAllowed) continue;
    }
    if (capability.group == Group::whenOpen && !isOpen) continue;
    // The two rows of a pair of quotes have the same code, so the second one takes the answer of
    // the first and the driver is asked once. This works only while such rows stay next to each
    // other.
    if (capability.code != answeredCode) answer = ask(capability.code, capability.defaultAnswer);
    answeredCode = capability.code;
    add(properties, capability, valueOf(capability, answer));
  }
}

// The name must be that of a row in the table, since the row found is used without a check. Where
// several rows had the same name, the first would be taken.
void addCapability(CQEProperties& properties, std::uint32_t nameId, Variant value) {
  add(properties, *std::ranges::find(capabilities, nameId, &Capability::nameId), std::move(value));
}

// Passes over the table twice, first for the rows with name ids below 1000 and then for the
// others, which keeps the table's order within each part. Groups play no part here, as no driver
// is asked: a saved quote is added even though the connection is closed.
void addSavedCapabilities(CQEProperties& properties, IQTVPropertyBag& saved) {
  for (const bool lateComers : {false, true})
    for (const Capability& capability : capabilities)
      if (isLateComer(capability) == lateComers) add(properties, capability, savedValue(capability, saved));
}

}  // namespace tv
