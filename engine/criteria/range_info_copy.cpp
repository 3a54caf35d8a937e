#include "criteria/range_info_copy.h"

#include <optional>

#include "core/cqe_range_value.h"
#include "core/getters.h"
#include "core/variants.h"
#include "criteria/cqe_range_info_node.h"
#include "criteria/range_info_walks.h"

namespace tv {

namespace {

class Copy {
 public:
  Copy(const SessionRef& session, const FieldTranslator& translate) : session_(session), translate_(translate) {}

  ComPtr<IQERangeInfoNode> node(IQERangeInfoNode* source, int level = 0) const {
    const QERangeNodeTypeEnum type = ask(source, &IQERangeInfoNode::get_NodeType, QERange_AndNode);
    switch (type) {
      case QERange_AndNode:
      case QERange_OrNode:
        return logicalNode(source, type, level);
      case QERange_FieldRangeNode:
        return condition(source);
      default:
        throw QEException(ReportError(session_, E_INVALIDARG));
    }
  }

 private:
  ComPtr<IQERangeInfoNode> newNode(QERangeNodeTypeEnum type) const {
    auto node = make<CQERangeInfoNode>(SessionLink::counted(session_.get()));
    node->put_NodeType(type);
    return node;
  }

  ComPtr<IQERangeInfoNode> logicalNode(IQERangeInfoNode* source, QERangeNodeTypeEnum type, int level) const {
    auto copy = newNode(type);
    const auto children = ask(copy.get(), &IQERangeInfoNode::get_ChildNodes);
    for (const auto& child : childNodesOf(source)) {
      const auto childCopy = node(child.get(), nextTreeLevel(level));
      if (ask(childCopy.get(), &IQERangeInfoNode::get_NodeType) != QERange_UnspecifiedNode)
        ThrowIfFailed(children->Add(childCopy.get()));
    }
    return copy;
  }

  ComPtr<IQERangeInfoNode> condition(IQERangeInfoNode* source) const {
    auto field = ask(source, &IQERangeInfoNode::get_Field);
    Variant value = ask(source, &IQERangeInfoNode::get_Value);
    if (translate_ && field) {
      field = translate_(field.get());
      if (!field) return newNode(QERange_UnspecifiedNode);
      if (auto translated = translateValue(value)) value = std::move(*translated);
    }
    auto copy = newNode(QERange_FieldRangeNode);
    if (field) ThrowIfFailed(copy->put_Field(field.get()));
    ThrowIfFailed(copy->put_Value(value));
    copy->put_Operator(ask(source, &IQERangeInfoNode::get_Operator, QESelectIfEqual));
    return copy;
  }

  // Nothing for a value without fields that have a counterpart.
  std::optional<Variant> translateValue(const VARIANT& value) const {
    if (VariantIsByteArray(value)) return std::nullopt;
    if (VariantIsArray(value)) return translateList(VariantGetArray(value));
    IUnknown* const object = VariantGetInterface(value);
    if (const auto range = query<IQERangeValue>(object)) return translateRange(range.get());
    if (const auto field = query<IQEField>(object))
      if (const auto translated = translate_(field.get())) return Variant(translated.get());
    return std::nullopt;
  }

  std::optional<Variant> translateList(SAFEARRAY* array) const {
    const SafeArrayElements elements(array);
    SafeArray list(VT_VARIANT, elements.size());
    const ArrayAccess<VARIANT> copies(list.get());
    bool isTranslated = false;
    for (std::size_t i = 0; i < elements.size(); ++i) {
      auto translated = translateValue(elements[i]);
      isTranslated |= translated.has_value();
      copies[i] = (translated ? std::move(*translated) : Variant(elements[i])).detach();
    }
    if (!isTranslated) return std::nullopt;
    return Variant(std::move(list), VT_VARIANT);
  }

  std::optional<Variant> translateRange(IQERangeValue* range) const {
    RangeEnd ends[] = {startOf(range), endOf(range)};
    bool isTranslated = false;
    for (RangeEnd& end : ends) {
      // A range as an end could lead back here.
      if (query<IQERangeValue>(VariantGetInterface(end.value))) continue;
      if (auto translated = translateValue(end.value)) {
        end.value = std::move(*translated);
        isTranslated = true;
      }
    }
    if (!isTranslated) return std::nullopt;
    const auto copy = make<CQERangeValue>(SessionLink::weak(session_.get()), std::move(ends[0]), std::move(ends[1]));
    return Variant(static_cast<IQERangeValue*>(copy.get()));
  }

  const SessionRef& session_;
  const FieldTranslator& translate_;
};

}  // namespace

ComPtr<IQERangeInfoNode> CopyRangeInfoTree(IQERangeInfoNode* criteria, const SessionRef& session,
                                           const FieldTranslator& translate) {
  if (!criteria) throw QEException(ReportError(session, E_POINTER));
  return Copy(session, translate).node(criteria);
}

}  // namespace tv
