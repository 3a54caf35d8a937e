#pragma once

#include <array>
#include <atomic>
#include <functional>
#include <unordered_map>
#include <vector>

#include "saving/saved_record.h"

namespace tv {

// The objects that one load has made, held until the host has fetched what it needs.
class LoadState final : public ObjectsById {
 public:
  explicit LoadState(CQESession& session) : session_(session), number_(++latestNumber_) {}

  CQESession& session() const { return session_; }
  void read(RecordReader& reader);

  void add(Persistent& object, const RecordHeader& header);
  PlaceInFile placeOfLatest() const { return {number_, objects_.size()}; }
  void holdFields(CQEFields& fields) { held_.emplace_back(fields.unknown()); }
  Persistent* find(std::uint32_t id) const;  // null for an id that isn't there
  // Throws for an id that isn't there: without a field, say, a condition would select too much. The object that is
  // being read can't be part of itself.
  ComPtr<IUnknown> objectForId(std::uint32_t id) override;
  // A value of such an object can't hold a field: the connection would keep itself for ever.
  bool isReadingPartOfConnection() const;
  const std::vector<Persistent*>& objects() const { return objects_; }

 private:
  friend class SavedRecord;

  struct ForwardReference {
    std::uint32_t id;
    std::function<void(IUnknown*)> take;  // gets the object, once all records are read
  };

  inline static std::atomic<std::uint64_t> latestNumber_ = 0;

  CQESession& session_;
  const std::uint64_t number_;          // no other load has it
  const SavedPart* current_ = nullptr;  // whose record is being read
  std::vector<Persistent*> objects_;    // in the order of the file
  std::vector<ComPtr<IUnknown>> held_;  // each of them, or the list that has it
  std::vector<ForwardReference> forwardReferences_;
  // Ids follow each other: those of a group stand together.
  static constexpr std::uint32_t groupSize = 64;
  std::unordered_map<std::uint32_t, std::array<Persistent*, groupSize>> byId_;
};

}  // namespace tv
