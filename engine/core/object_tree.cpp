#include "core/object_tree.h"

#include "core/logging.h"

namespace tv {

QEConnectedObject::~QEConnectedObject() {
  if (disconnectedFromParent_ && parentObject_) parentObject_->releaseReference();
}

void QEConnectedObject::addChild(QEConnectedObject* child) {
  TV_ASSERT(child != nullptr);
  if (!child) return;
  if (++child->attachCount_ > 1) {
    TV_ASSERT(child->parentObject_ == this);
    return;
  }
  // A child that comes back after it was removed gives up its hold on the parent it had.
  QEConnectedObject* const formerParent = child->disconnectedFromParent_ ? child->parentObject_ : nullptr;
  child->parentObject_ = this;
  child->disconnectedFromParent_ = false;
  child->previousSibling_ = lastChild_;
  (lastChild_ ? lastChild_->nextSibling_ : firstChild_) = child;
  lastChild_ = child;
  if (child->hasCleanUp_)
    for (QEConnectedObject* node = this; node && !node->hasCleanUp_; node = node->parentObject_)
      node->hasCleanUp_ = true;
  if (child->isReferenced()) addReference();
  if (formerParent) formerParent->releaseReference();
}

bool QEConnectedObject::removeChild(QEConnectedObject* child) {
  if (!child || child->parentObject_ != this || child->attachCount_ == 0) return false;
  if (--child->attachCount_ > 0) return false;

  unlink(child);
  // The reference by which the child counted here becomes its own.
  child->disconnectedFromParent_ = child->isReferenced();
  if (child->disconnectedFromParent_) return false;
  child->parentObject_ = nullptr;
  child->free();
  return true;
}

bool QEConnectedObject::disconnectFromParent(bool releaseParent) {
  if (isAttached() && parentObject_->removeChild(this)) return true;
  if (!releaseParent || !disconnectedFromParent_) return false;
  QEConnectedObject* const formerParent = parentObject_;
  parentObject_ = nullptr;
  disconnectedFromParent_ = false;
  formerParent->releaseReference();
  return false;
}

void QEConnectedObject::keepParent(QEConnectedObject& parent) {
  parent.addChild(this);
  parent.removeChild(this);
}

void QEConnectedObject::unlink(QEConnectedObject* child) {
  (child->previousSibling_ ? child->previousSibling_->nextSibling_ : firstChild_) = child->nextSibling_;
  (child->nextSibling_ ? child->nextSibling_->previousSibling_ : lastChild_) = child->previousSibling_;
  child->previousSibling_ = child->nextSibling_ = nullptr;
}

void QEConnectedObject::free() {
  // Event sinks take and drop references on objects that are being cleaned up: the tree is held meanwhile.
  ++treeReferences_;
  cleanUpTree();
  // When someone kept a reference, the last release comes back here.
  if (--treeReferences_ == 0) deleteTree();
}

void QEConnectedObject::cleanUpTree() {
  if (!hasCleanUp_) return;
  for (QEConnectedObject* child = firstChild_; child;) {
    QEConnectedObject* const next = child->nextSibling_;
    child->cleanUpTree();
    child = next;
  }
  cleanUp();
}

void QEConnectedObject::deleteTree() {
  // References taken and dropped while destructors run must not free anything again. No other thread has any.
  treeReferences_.store(1 << 30, std::memory_order_relaxed);
  isBeingDeleted_ = true;
  while (QEConnectedObject* child = firstChild_) {
    unlink(child);
    child->parentObject_ = nullptr;
    child->deleteTree();
  }
  delete this;
}

}  // namespace tv
