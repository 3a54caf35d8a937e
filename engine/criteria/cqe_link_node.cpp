#include "criteria/cqe_link_node.h"

namespace tv {

HRESULT CQELinkNode::putValue(Operand& operand, const VARIANT& value) {
  putType(operand, QELinkLiteralOperand);
  // What a by-reference value points to is gone after the call.
  const HRESULT result = VariantCopyInd(operand.value.put(), &value);
  if (FAILED(result)) {
    operand.value.clear();
    operand.value.vt = VT_ERROR;
    operand.value.scode = result;
  }
  return result;
}

}  // namespace tv
