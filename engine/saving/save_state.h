#pragma once

#include <map>
#include <optional>
#include <string>
#include <unordered_map>
#include <utility>
#include <vector>

#include "saving/saved_record.h"

namespace tv {

class CQEParameter;
class CQETable;

// The objects that take part in one save, each with the id by which others refer to it. What an object refers to has a
// smaller id than the object itself, but for a parameter that further connections have, too.
class SaveState final : public ObjectIds {
 public:
  SaveState(CQESession& session, bool savesCompleteTables);
  ~SaveState() override;
  SaveState(const SaveState&) = delete;
  SaveState& operator=(const SaveState&) = delete;

  // The state that a host's call names. Anyone may call with any number: null for one that isn't a save's.
  static SaveState* ofNumber(std::uint64_t number);
  std::uint64_t number() const { return number_; }

  CQESession& session() const { return session_; }
  bool savesCompleteTables() const { return savesCompleteTables_; }

  // Takes the object into the save, behind all that it refers to, and gives its id; 0 for a parameter that further
  // connections have, too, whose turn comes last. What an object includes stands in its lists anyway.
  std::uint32_t add(Persistent& object, bool isIncluded = false);
  // Takes in those of the tables that have several objects. These get one id, and so do the columns that several of
  // them have.
  void uniteSameTables(const std::vector<QueryTables>& queries);
  std::uint32_t idOf(const Persistent& object) const { return find(object).value_or(0); }  // 0 for one that isn't in it
  std::uint32_t idForReference(const Persistent& object, bool mayComeLater = false) const;
  void write(RecordWriter& writer);

  // For values that are objects.
  std::uint32_t idForObject(IUnknown* object) override;

 private:
  friend class SavedRecord;

  struct Taken {
    ComPtr<Persistent> object;  // held until its record begins
    bool isWritten = false;     // or being written: others may refer to it
  };
  struct TakenFields {
    ComPtr<CQEFields> fields;
    std::uint32_t firstId;
    std::uint32_t count;
  };
  struct Overtaken {
    ComPtr<Persistent> object;
    std::uint32_t id;
  };

  struct ParameterScope {
    std::uint32_t connection;
    std::unordered_map<std::u16string, std::uint32_t> parameters{};  // by name
  };

  using Members = std::map<std::pair<std::uint16_t, std::u16string>, ComPtr<Persistent>>;  // by kind and name

  // Of the connections that have the same parameters, one that is saved has them for all.
  void addSharedParameters();
  void takeAsOne(const std::vector<ComPtr<CQETable>>& objects);
  // Of several members with one name, the one that is saved.
  static Persistent& savedAmong(Members& members, Persistent& member);
  // An object knows its id for the latest save. An earlier one that the host isn't done with remembers it instead.
  void setId(Persistent& object, std::uint32_t id);
  std::optional<std::uint32_t> find(const Persistent& object) const;  // 0 until all is added that it refers to

  // Those of the items that take part, then further ones of the kind: a table may have lost a field that a query needs.
  std::vector<Persistent*> contentsOf(std::uint32_t owner, const PersistTag& kind,
                                      const std::vector<Persistent*>& items);
  void addContents(std::uint32_t owner, const PersistTag& kind, std::vector<Persistent*>& saved);
  // Tells a table's fields the ids that are kept for them.
  void numberFields(std::uint32_t table);
  // The object's record begins.
  ComPtr<Persistent> beginWriting(std::uint32_t id);

  CQESession& session_;
  const bool savesCompleteTables_;
  const std::uint32_t number_;
  std::vector<Taken> taken_;                                              // by id
  std::unordered_map<std::uint32_t, TakenFields> takenFields_;            // by table: those that don't know their ids
  std::unordered_map<std::uint32_t, std::vector<Persistent*>> contents_;  // by owner: what others refer to
  std::unordered_map<std::uint32_t, Members> membersOfSame_;              // by table: of those with several objects
  std::unordered_map<const Persistent*, ComPtr<Persistent>> latest_;      // by field: who describes it
  std::unordered_map<std::u16string, ParameterScope> parameterScopes_;    // of which a connection is saved
  std::vector<ComPtr<CQEParameter>> sharedParameters_;                    // that are referred to: added last
  std::unordered_map<const Persistent*, Overtaken> overtaken_;            // objects that a later save took, too
  std::uint32_t finishedNumber_ = 0;  // of a save that is done with; most objects were in the same one
  int depth_ = 0;
};

}  // namespace tv
