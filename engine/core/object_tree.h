#pragma once

#include <tvplatform/object.h>

#include <atomic>
#include <cstdint>
#include <utility>

namespace tv {

// A node in a tree of objects: a connection and its tables, a table and its fields. A tree is freed
// as a whole, children first, once none of its objects is referenced from outside; until then every
// object of it stays.
//
// A child in whose subtree anything is referenced counts as one reference on its parent. So a reference goes up the
// tree only when it is the first one or the last one. The shape of a tree is changed only by the code that owns it.
class QEConnectedObject {
 public:
  // A child may be attached several times by the same parent, and leaves after as many removals.
  void addChild(QEConnectedObject* child);
  // True when nobody referred to the child or anything below it, which is then freed. Otherwise it
  // lives on as a tree of its own, and keeps this parent alive.
  bool removeChild(QEConnectedObject* child);
  // True when this object was freed.
  bool disconnectFromParent(bool releaseParent);

  // For an object that comes and goes by itself: keeps the parent for as long as it lives.
  void keepParent(QEConnectedObject& parent);

  // For a member of the parent's class that points to a child: takes the new one, or none, in its place.
  template <class T>
  void setChild(T*& member, const ComPtr<T>& child) {
    if (child) addChild(child.get());
    removeChild(std::exchange(member, child.get()));
  }

  QEConnectedObject* parent() const { return parentObject_; }
  virtual IUnknown* identity() = 0;
  // From then on children leave by themselves.
  bool isBeingDeleted() const { return isBeingDeleted_; }

 protected:
  QEConnectedObject() = default;
  virtual ~QEConnectedObject();
  QEConnectedObject(const QEConnectedObject&) = delete;
  QEConnectedObject& operator=(const QEConnectedObject&) = delete;

  // Lets go of what the object holds outside the tree. Runs children first, before any object of
  // the tree is deleted. It may run again when someone took a new reference meanwhile.
  virtual void cleanUp() {}
  // For the constructors of classes that have a cleanUp(): a tree may have many objects without.
  void enableCleanUp() { hasCleanUp_ = true; }

  std::uint32_t addReference() {
    std::uint32_t count = treeReferences_;
    while (count > 0)
      if (treeReferences_.compare_exchange_weak(count, count + 1)) return count + 1;
    // The parent counts the first one before it shows here, since other threads rely on what they see.
    QEConnectedObject* const parent = isAttached() ? parentObject_ : nullptr;
    if (parent) parent->addReference();
    count = ++treeReferences_;
    if (parent && count > 1) parent->releaseReference();  // another thread has been quicker
    return count;
  }
  // The last one of a tree frees it.
  void releaseReference() {
    // Once the count is down, another thread may free the object: look up first.
    QEConnectedObject* const parent = isAttached() ? parentObject_ : nullptr;
    if (--treeReferences_ > 0) return;
    if (parent) parent->releaseReference();
    else free();
  }

 private:
  bool isReferenced() const { return treeReferences_ > 0; }
  bool isAttached() const { return parentObject_ && !disconnectedFromParent_; }
  void unlink(QEConnectedObject* child);
  void free();
  void cleanUpTree();
  void deleteTree();

  QEConnectedObject* parentObject_ = nullptr;
  bool disconnectedFromParent_ = false;  // then this object holds a reference on its former parent
  bool isBeingDeleted_ = false;
  bool hasCleanUp_ = false;  // or something below has
  std::uint32_t attachCount_ = 0;
  std::atomic<std::uint32_t> treeReferences_{1};  // its maker's

  QEConnectedObject* firstChild_ = nullptr;
  QEConnectedObject* lastChild_ = nullptr;
  QEConnectedObject* previousSibling_ = nullptr;
  QEConnectedObject* nextSibling_ = nullptr;
};

// The base of a class whose objects live in a tree, which counts their references.
template <class... Interfaces>
class TreeObject : public ComObject<Interfaces...>, public QEConnectedObject {
 public:
  using ComObject<Interfaces...>::ComObject;

  std::uint32_t AddRef() override { return addReference(); }
  // Never 0: the object may live on with its tree.
  std::uint32_t Release() override {
    releaseReference();
    return 1;
  }

  IUnknown* identity() final { return this->unknown(); }
};

}  // namespace tv
