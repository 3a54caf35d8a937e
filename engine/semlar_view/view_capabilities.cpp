/*
 * Tells what a view can do by pairing each capability in a fixed table with a rule and adding the
 * resulting value to a property list. Rules works out the value, either as a constant or from the
 * properties of the data connections. What ViewUsage says of the query can settle an answer as
 * false before a connection is asked. An entry for which no value is found is skipped, so a
 * missing property means unknown, not false.
 */
#include "semlar_view/view_capabilities.h"

#include <algorithm>
#include <optional>

#include "core/connection_properties.h"
#include "session/capabilities.h"

namespace tv {

namespace {

// The first three give constants. The others end at the data connections, and all of these but
// orSelections and asSource can be settled earlier by the facts in ViewUsage.
enum class Rule { no, yes, everyBit, sorting, grouping, selection, orSelections, aggregation, distinct, asSource };

struct ViewCapability {
  std::uint32_t nameId;
  Rule rule;
};

constexpr ViewCapability viewCapabilities[] = {
    {capability::canConnectAsync, Rule::no},
    {capability::canOpenDataFiles, Rule::no},
    {capability::canAttachToRowsets, Rule::no},
    {capability::canUseConnectionStrings, Rule::no},
    {capability::canShowSqlQuery, Rule::yes},
    {capability::linksAreReadOnly, Rule::yes},
    {capability::tablesAreTableJoined, Rule::yes},
    {capability::externalIndexesAreSupported, Rule::no},
    {capability::canPushDownSorting, Rule::sorting},
    {capability::canPushDownGrouping, Rule::grouping},
    {capability::canPushDownSelection, Rule::selection},
    {capability::canPushDownSelectIsNull, Rule::selection},
    {capability::canPushDownOrSelections, Rule::orSelections},
    {capability::canPushDownAggregation, Rule::aggregation},
    {capability::expressionsSupported, Rule::no},
    {capability::canDoSelectDistinct, Rule::distinct},
    {capability::canExecuteAsynchronously, Rule::selection},
    {capability::canScrollRowsets, Rule::no},
    {capability::canUseBookmarks, Rule::no},
    {capability::supportedJoinTypes, Rule::everyBit},
    {capability::supportedLinkTypes, Rule::everyBit},
    {capability::fetchValuesSequentially, Rule::asSource},
    {capability::canExecuteCommand, Rule::no},
    {capability::canVerifyLightly, Rule::yes},
    {capability::applyInnerJoinsFirst, Rule::no},
    {capability::sortLinksByJoinType, Rule::no},
    {capability::sortLinksByLevel, Rule::no},
    {capability::avoidCyclicSmartLinks, Rule::no},
    {capability::avoidManyToOneSmartLinks, Rule::no},
    {capability::canHandleParameterizedCommand, Rule::no},
    {capability::canSupportExternalJoins, Rule::no},
};

bool isLinkable(const ComPtr<IQETable>& table) { return ask(table.get(), &IQETable::get_IsLinkable) == VARIANT_TRUE; }

class Rules {
 public:
  // Keeps a reference to usage, which must outlive this object. With no tables all_of yields true,
  // so a view asked about in general counts as having no unlinkable table.
  explicit Rules(const ViewUsage& usage)
      : usage_(usage),
        hasSeveralConnections_(usage.connections.size() > 1),
        hasUnlinkableTable_(!std::ranges::all_of(usage.tables, isLinkable)) {}

  std::optional<Variant> valueOf(const ViewCapability& capability) const {
    // Of several connections nothing is known until a query chooses among them.
    const bool isOpenQuestion = hasSeveralConnections_ && usage_.tables.empty();
    // The open question comes first. With two connections and no tables, sorting is true although
    // hasSeveralConnections_ makes isImpossible true; once the query names a table, the same two
    // connections make it false.
    const auto unless = [&](bool isImpossible) {
      if (isOpenQuestion) return std::optional(Variant(true));
      return isImpossible ? std::optional(Variant(false)) : ofConnections(capability.nameId);
    };
    switch (capability.rule) {
      case Rule::no:
        return Variant(false);
      case Rule::yes:
        return Variant(true);
      case Rule::everyBit:
        // All bits but the sign bit, so a test for a flag in the lower 31 bits succeeds and the
        // number stays positive.
        return Variant(std::int32_t{0x7FFFFFFF});
      case Rule::sorting:
        return unless(usage_.sortsByComputedFields || hasUnlinkableTable_ || hasSeveralConnections_ ||
                      usage_.sortsBelowTheRoot);
      case Rule::grouping:
        return unless(usage_.groupsByComputedFields || hasUnlinkableTable_ || hasSeveralConnections_ ||
                      usage_.readsUnfinishedRows);
      case Rule::selection:
        // Nothing in the query rules this out, so the connections decide unless the question is
        // still open.
        return unless(false);
      case Rule::aggregation:
        // Several connections are no obstacle here, unlike for sorting and grouping.
        return unless(usage_.summarizesComputedFields || hasUnlinkableTable_ || usage_.readsUnfinishedRows);
      case Rule::distinct:
        // This doesn't go through unless(), so several connections give false even while no table
        // is known.
        if (hasSeveralConnections_ || hasUnlinkableTable_) return Variant(false);
        return ofConnections(capability.nameId);
      case Rule::orSelections:
        // The true given here is the answer when there are no connections at all; with one or more
        // it is overwritten by what they say.
        return ofConnections(capability.nameId, Variant(true));
      case Rule::asSource:
        return ofConnections(capability.nameId);
    }
    return std::nullopt;
  }

 private:
  // The last connection's answer stands for all, but each of them must have one.
  std::optional<Variant> ofConnections(std::uint32_t nameId, Variant value = {}) const {
    for (const auto& connection : usage_.connections) {
      ComPtr<IQEProperties> properties;
      const HRESULT result = connection->get_Properties(properties.put());
      // A connection without its driver leaves the answer unknown and ends the search, whereas
      // another failure is thrown.
      if (result == QE_E_NO_DATABASE_DLL) return std::nullopt;
      ThrowIfFailed(result);
      // Properties are found by name, so the id is first turned into its text. One connection
      // without the property is enough to leave the capability out.
      const auto property = findItem<IQEProperty>(properties.get(), Variant(loadMessage(nameId)));
      if (!property) return std::nullopt;
      ThrowIfFailed(property->get_Value(value.put()));
    }
    return value;
  }

  const ViewUsage& usage_;
  const bool hasSeveralConnections_;
  const bool hasUnlinkableTable_;
};

}  // namespace

void addViewCapabilities(CQEProperties& properties, const ViewUsage& usage) {
  // Built once for the whole table, so the tables are asked only once whether they are linkable.
  const Rules rules(usage);
  for (const ViewCapability& capability : viewCapabilities)
    if (auto value = rules.valueOf(capability)) addCapability(properties, capability.nameId, std::move(*value));
}

}  // namespace tv
