#include "semlar_view/view_capabilities.h"

#include <algorithm>
#include <optional>

#include "session/capabilities.h"

namespace tv {

namespace {

enum class Rule { no, yes, everyBit, sorting, grouping, selection, orSelections, aggregation, distinct, asSource };

struct ViewCapability {
  std::uint32_t nameId;
  Rule rule;
};

constexpr ViewCapability viewCapabilities[] = {
    {216, Rule::no},            // Can Connect Async
    {143, Rule::no},            // Can Open Data Files
    {238, Rule::no},            // Can Attach To Rowsets
    {144, Rule::no},            // Can Use Connection Strings
    {250, Rule::yes},           // Can Show Sql Query
    {262, Rule::yes},           // Links Are Read Only
    {264, Rule::yes},           // Tables Are Table Joined
    {266, Rule::no},            // External Indexes Are Supported
    {134, Rule::sorting},       // Can Push Down Sorting
    {135, Rule::grouping},      // Can Push Down Grouping
    {136, Rule::selection},     // Can Push Down Selection
    {137, Rule::selection},     // Can Push Down Select Is Null
    {138, Rule::orSelections},  // Can Push Down Or Selections
    {139, Rule::aggregation},   // Can Push Down Aggregation
    {140, Rule::no},            // Expressions Supported
    {141, Rule::distinct},      // Can Do Select Distinct
    {142, Rule::selection},     // Can Execute Asynchronously
    {145, Rule::no},            // Can Scroll Rowsets
    {146, Rule::no},            // Can Use Bookmarks
    {147, Rule::everyBit},      // Supported Join Types
    {176, Rule::everyBit},      // Supported Link Types
    {236, Rule::asSource},      // Fetch Values Sequentially
    {248, Rule::no},            // Can Execute Command
    {277, Rule::yes},           // Can Verify Lightly
    {252, Rule::no},            // Apply Inner Joins First
    {268, Rule::no},            // Sort Links By Join Type
    {270, Rule::no},            // Sort Links By Level
    {273, Rule::no},            // Avoid Cyclic Smart Links
    {275, Rule::no},            // Avoid Many To One Smart Links
    {1013, Rule::no},           // Can Handle Parameterized Command
    {1019, Rule::no},           // Can Support External Joins
};

bool isLinkable(IQETable* table) { return ask(table, &IQETable::get_IsLinkable) == VARIANT_TRUE; }

class Rules {
 public:
  explicit Rules(const ViewUsage& usage)
      : usage_(usage),
        hasSeveralConnections_(usage.connections.size() > 1),
        hasUnlinkableTable_(!std::ranges::all_of(usage.tables, isLinkable)) {}

  std::optional<Variant> valueOf(const ViewCapability& capability) const {
    // Of several connections nothing is known until a query chooses among them.
    const bool isOpenQuestion = hasSeveralConnections_ && usage_.tables.empty();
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
        return Variant(std::int32_t{0x7FFFFFFF});
      case Rule::sorting:
        return unless(usage_.sortsByComputedFields || hasUnlinkableTable_ || hasSeveralConnections_ ||
                      usage_.sortsBelowTheRoot);
      case Rule::grouping:
        return unless(usage_.groupsByComputedFields || hasUnlinkableTable_ || hasSeveralConnections_);
      case Rule::selection:
        return unless(false);
      case Rule::aggregation:
        return unless(usage_.summarizesComputedFields || hasUnlinkableTable_);
      case Rule::distinct:
        if (hasSeveralConnections_ || hasUnlinkableTable_) return Variant(false);
        return ofConnections(capability.nameId);
      case Rule::orSelections:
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
      if (result == QE_E_NO_DATABASE_DLL) return std::nullopt;
      ThrowIfFailed(result);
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
  const Rules rules(usage);
  for (const ViewCapability& capability : viewCapabilities)
    if (auto value = rules.valueOf(capability)) addCapability(properties, capability.nameId, std::move(*value));
}

}  // namespace tv
