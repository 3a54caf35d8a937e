#pragma once

#include <tvplatform/values.h>
#include <tvqe/joins.h>

#include <functional>
#include <optional>
#include <vector>

#include "core/session_link.h"

struct IQERangeInfoNode;

namespace tv {

// The links between a rowset and its ancestors. A field of a rowset's own table is known by its identity alone: a
// reference to it would keep that rowset alive, which in turn keeps this one.
class ParentLinks {
 public:
  struct Fields {
    // The value in the current row of the nearest ancestor that shows the field; none for a field of the rowset itself.
    std::function<std::optional<Variant>(IUnknown* identity)> outerValue;
    // The field among the columns of the rowset and its ancestors; null when none shows it.
    std::function<ComPtr<IQEField>(IUnknown* identity)> find;
  };

  struct Comparison {
    QELinkOperatorEnum linkOperator;
    IUnknown* from;
    IUnknown* to;
  };

  explicit ParentLinks(IQELinkNode* links) : top_(links) {}

  // What the links ask of the rowset's own rows now. Null when no row can meet it, because it compares with a null.
  // Throws QEException for links that say nothing of the rowset's rows.
  ComPtr<IQERangeInfoNode> criteria(const Fields& fields, const SessionRef& session) const;
  // The links as a list, if all are comparisons of two fields joined by And.
  std::optional<std::vector<Comparison>> comparisons() const;
  ComPtr<IQELinkNode> nodes(const Fields& fields, const SessionRef& session) const;

 private:
  struct Operand {
    QELinkOperandTypeEnum type;
    Variant value{};
    IUnknown* identity = nullptr;  // of a field
    ComPtr<IQEField> field{};      // only where it belongs to no rowset

    ComPtr<IQEField> find(const Fields& fields) const { return field ? field : fields.find(identity); }
  };
  struct Node {
    explicit Node(IQELinkNode* node, int level = 0);

    QELinkOperatorEnum linkOperator;
    Operand from;
    Operand to;
    std::vector<Node> parts;  // the subtrees of an And or an Or, two unless something is missing
  };
  class CriteriaBuilder;

  static bool addComparisons(const Node& node, std::vector<Comparison>& comparisons);

  static ComPtr<IQELinkNode> copy(const Node& node, const Fields& fields, const SessionRef& session);

  Node top_;
};

}  // namespace tv
