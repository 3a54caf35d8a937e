/*
 * Copies criteria trees and swaps their fields for what a translator gives. Copy rebuilds the tree
 * from the root; at a condition it translates the field and then sends the value through
 * ValueTranslation, which looks into lists and ranges. That walk answers nothing when nothing in
 * the value had to change, and the caller then keeps the value it has. Both walkers hold the
 * session and translator by reference and live for one call only.
 */
#include "criteria/range_info_copy.h"

#include <optional>

#include "core/cqe_range_value.h"
#include "core/getters.h"
#include "core/variants.h"
#include "criteria/cqe_range_info_node.h"
#include "criteria/range_info_walks.h"

namespace tv {

namespace {

// One walk through a value.
class ValueTranslation {
 public:
  ValueTranslation(const SessionRef& session, const FieldTranslator& translate, Ranges ranges)
      : session_(session), translate_(translate), ranges_(ranges) {}

  std::optional<Variant> value(const VARIANT& value) const {
    // This must come before the general array case, which would take the bytes for list elements.
    if (VariantIsByteArray(value)) return std::nullopt;
    if (VariantIsArray(value)) return list(VariantGetArray(value));
    IUnknown* const object = VariantGetInterface(value);
    if (const auto range = query<IQERangeValue>(object)) return this->range(range.get());
    if (const auto field = query<IQEField>(object)) return translate_(field.get());
    return std::nullopt;
  }

 private:
  std::optional<Variant> list(SAFEARRAY* array) const {
    const SafeArrayElements elements(array);
    SafeArray list(VT_VARIANT, elements.size());
    const ArrayAccess<VARIANT> copies(list.get());
    bool isTranslated = false;
    // Whether a copy is needed is known only at the end, so unchanged elements are copied too. If
    // a field in (1, field, 3) gives way to 7, the result is (1, 7, 3); if nothing gives way, the
    // copy is dropped.
    for (std::size_t i = 0; i < elements.size(); ++i) {
      auto translated = value(elements[i]);
      isTranslated |= translated.has_value();
      // detach leaves the content to the array, which owns it from then on. Otherwise the
      // temporary would free it at the end of this statement.
      copies[i] = (translated ? std::move(*translated) : Variant(elements[i])).detach();
    }
    if (!isTranslated) return std::nullopt;
    return Variant(std::move(list), VT_VARIANT);
  }

  std::optional<Variant> range(IQERangeValue* range) const {
    RangeEnd ends[] = {startOf(range), endOf(range)};
    // With Ranges::Copied a range counts as changed from the start and is copied even if both ends
    // stay.
    bool isTranslated = ranges_ == Ranges::Copied;
    for (RangeEnd& end : ends) {
      // A range as an end could lead back here.
      if (query<IQERangeValue>(VariantGetInterface(end.value))) continue;
      if (auto translated = value(end.value)) {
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
  const Ranges ranges_;
};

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
        // Only the root can get here, because logicalNode leaves out children of any other type.
        throw QEException(ReportError(session_, E_INVALIDARG));
    }
  }

 private:
  ComPtr<IQERangeInfoNode> newNode(QERangeNodeTypeEnum type) const {
    auto node = make<CQERangeInfoNode>(SessionLink::counted(session_.get()));
    // A fresh node is unlocked and has no children, so it accepts any type.
    node->put_NodeType(type);
    return node;
  }

  ComPtr<IQERangeInfoNode> logicalNode(IQERangeInfoNode* source, QERangeNodeTypeEnum type, int level) const {
    auto copy = newNode(type);
    // This is the list of the new node itself, so adding to it fills the copy. The type had to be
    // set before, as a condition has no list to give.
    const auto children = ask(copy.get(), &IQERangeInfoNode::get_ChildNodes);
    for (const auto& child : statedNodesOf(source))
      ThrowIfFailed(children->Add(node(child.get(), nextTreeLevel(level)).get()));
    return copy;
  }

  ComPtr<IQERangeInfoNode> condition(IQERangeInfoNode* source) const {
    auto field = ask(source, &IQERangeInfoNode::get_Field);
    Variant value = ask(source, &IQERangeInfoNode::get_Value);
    if (translate_ && field) {
      // A translator may answer with something other than a field. A condition can only test a
      // field, so such an answer is ignored here and the field stays.
      if (const auto translated = translate_(field.get()))
        if (auto translatedField = query<IQEField>(VariantGetInterface(*translated))) field = std::move(translatedField);
      if (auto translated = TranslateRangeValue(value, session_, translate_)) value = std::move(*translated);
    }
    auto copy = newNode(QERange_FieldRangeNode);
    // The field must go before the value, because put_Value converts to the type of the field that
    // the node has at that moment.
    if (field) ThrowIfFailed(copy->put_Field(field.get()));
    ThrowIfFailed(copy->put_Value(value));
    copy->put_Operator(ask(source, &IQERangeInfoNode::get_Operator, QESelectIfEqual));
    return copy;
  }

  const SessionRef& session_;
  const FieldTranslator& translate_;
};

}  // namespace

std::optional<Variant> TranslateRangeValue(const VARIANT& value, const SessionRef& session,
                                           const FieldTranslator& translate, Ranges ranges) {
  return ValueTranslation(session, translate, ranges).value(value);
}

ComPtr<IQERangeInfoNode> CopyRangeInfoTree(IQERangeInfoNode* criteria, const SessionRef& session,
                                           const FieldTranslator& translate) {
  if (!criteria) throw QEException(ReportError(session, E_POINTER));
  return Copy(session, translate).node(criteria);
}

}  // namespace tv
