#pragma once

#include <tvqe/driver_query.h>
#include <tvqe/driver_records.h>

#include <concepts>
#include <cstdint>
#include <memory>
#include <optional>
#include <string_view>
#include <utility>
#include <vector>

// Making, copying and freeing the records of the driver contract. Engine and drivers each link this
// code and free only what they made themselves. Running out of memory throws std::bad_alloc.
namespace tv {

// Texts of records.
char16_t* newText(std::u16string_view text);
char16_t* DbCopyString(const char16_t* text);  // null gives null
void setText(char16_t*& field, std::u16string_view text);
inline std::u16string_view textOf(const char16_t* field) { return field ? field : std::u16string_view{}; }

// Nodes that point at their parents must stay where they are: join_tree.h holds them.
template <class R>
concept MovableRecord = !std::same_as<R, DbLinkTreeNode> && !std::same_as<R, DbJoinTreeNode>;
template <class R>
concept CopyableRecord = MovableRecord<R> && !std::same_as<R, DbQueryDefinition>;

// Makes a deep copy in `to`, which must own nothing yet. Fields that the writer of `from` didn't know
// keep their initial values, and so does everything when `from` is null. What the contract promises to
// be always set is set. A count without its array becomes 0.
template <CopyableRecord R>
void copyRecord(R& to, const R* from);

// Frees what the record owns and gives it its initial values.
template <class R>
void freeRecord(R& record) noexcept;

template <>
void copyRecord(DbValue& to, const DbValue* from);
template <>
void freeRecord(DbValue& record) noexcept;

// One record with all that it owns.
template <class R>
class Owned {
 public:
  Owned() {
    if constexpr (CopyableRecord<R>) copyRecord<R>(record_, nullptr);
  }
  explicit Owned(const R* source) requires CopyableRecord<R> { copyRecord(record_, source); }
  Owned(const Owned& other) requires CopyableRecord<R> : Owned(&other.record_) {}
  Owned(Owned&& other) noexcept requires MovableRecord<R> : record_(std::exchange(other.record_, R{})) {}
  ~Owned() { freeRecord(record_); }

  Owned& operator=(Owned other) noexcept requires MovableRecord<R> {
    std::swap(record_, other.record_);
    return *this;
  }

  // Takes over a record that release() gave.
  static Owned take(R* record) requires MovableRecord<R> {
    Owned owned{Empty{}};
    if (record) owned.record_ = *std::unique_ptr<R>(record);
    return owned;
  }
  // Gives the record away on the heap, for another record to own or for the other side of the contract.
  R* release() requires MovableRecord<R> {
    R* record = new R(record_);
    record_ = R{};
    return record;
  }
  // Frees what release() gave; null is fine.
  static void destroy(R* record) noexcept {
    if (record) freeRecord(*record);
    delete record;
  }

  R* get() { return &record_; }
  const R* get() const { return &record_; }
  R* operator->() { return &record_; }
  const R* operator->() const { return &record_; }
  R& operator*() { return record_; }
  const R& operator*() const { return record_; }

 private:
  struct Empty {};
  explicit Owned(Empty) noexcept {}

  R record_;
};

// Lists cross the contract as an array of pointers to records with a count.

// An array of null pointers, to be freed with destroyList. A property collection grows in place up to
// the next power of two, so its array must come from here.
template <class R>
R** newList(std::size_t count);

template <class R>
void destroyList(R** records, std::uint32_t count) noexcept {
  if (!records) return;
  for (std::uint32_t i = 0; i < count; ++i) Owned<R>::destroy(records[i]);
  delete[] records;
}

// Gives the records away; null for an empty list.
template <class R>
R** releaseList(std::vector<Owned<R>> records, std::uint32_t& count) {
  count = 0;
  if (records.empty()) return nullptr;
  R** list = newList<R>(records.size());
  try {
    for (; count < records.size(); ++count) list[count] = records[count].release();
  } catch (...) {
    destroyList(list, std::exchange(count, 0));
    throw;
  }
  return list;
}

// Copies a list of the other side's. A missing record gives one with initial values.
template <class R>
std::vector<Owned<R>> copyList(R* const* records, std::uint32_t count) {
  std::vector<Owned<R>> copies;
  if (!records) return copies;
  copies.reserve(count);
  for (std::uint32_t i = 0; i < count; ++i) copies.emplace_back(records[i]);
  return copies;
}

// Shows a list to the other side during a call.
template <class R>
std::vector<R*> pointersTo(std::vector<Owned<R>>& records) {
  std::vector<R*> pointers;
  pointers.reserve(records.size());
  for (Owned<R>& record : records) pointers.push_back(record.get());
  return pointers;
}

// Null for a record that is missing.
template <class R>
std::vector<R*> pointersTo(std::vector<std::optional<Owned<R>>>& records) {
  std::vector<R*> pointers;
  pointers.reserve(records.size());
  for (auto& record : records) pointers.push_back(record ? record->get() : nullptr);
  return pointers;
}

// Frees parallel lists of parameters and their values, either of which may be missing.
void FreeDbParameterValueArrays(std::uint32_t count, DbParameterInfo**& parameters, DbValue**& values) noexcept;

// Makes the binding one by name.
void SetDbBindInfoFieldName(DbBindInfo& binding, std::u16string_view name);

}  // namespace tv
