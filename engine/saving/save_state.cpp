/*
 * Gathers the objects of one save, gives them ids and writes them. While preparing, add runs an
 * object's keep without a writer, which first adds whatever the object refers to; the same keep
 * later writes the record. Several objects for one table share an id, and so do their matching
 * columns. Parameters that connections share wait until write, which settles them before the first
 * record. A registry finds a running save by its number, and an object carries the number and id
 * of the save that took it last.
 */
#include "saving/save_state.h"

#include <algorithm>
#include <mutex>
#include <unordered_set>

#include "query/same_tables.h"
#include "session/cqe_session.h"
#include "session/tables/cqe_table.h"

namespace tv {
namespace {

// Maps numbers to the saves that exist at the moment, under a lock because the whole process
// shares the map. Numbers start at 1, and one that has been removed finds nothing.
class LiveStates {
 public:
  std::uint32_t add(SaveState* state) {
    const std::lock_guard guard(lock_);
    states_.emplace(++latest_, state);
    return latest_;
  }
  void remove(std::uint64_t number) {
    const std::lock_guard guard(lock_);
    states_.erase(number);
  }
  SaveState* find(std::uint64_t number) {
    const std::lock_guard guard(lock_);
    const auto found = states_.find(number);
    return found == states_.end() ? nullptr : found->second;
  }

 private:
  std::mutex lock_;
  std::unordered_map<std::uint64_t, SaveState*> states_;
  std::uint32_t latest_ = 0;
};

LiveStates& liveStates() {
  static LiveStates states;
  return states;
}

}  // namespace

SaveState::SaveState(CQESession& session, bool savesCompleteTables)
    : session_(session), savesCompleteTables_(savesCompleteTables), number_(liveStates().add(this)) {}

SaveState::~SaveState() { liveStates().remove(number_); }

SaveState* SaveState::ofNumber(std::uint64_t number) { return liveStates().find(number); }

std::uint32_t SaveState::add(Persistent& object, bool isIncluded) {
  if (const std::uint32_t id = idOf(object)) return id;
  auto* const parameter = dynamic_cast<CQEParameter*>(&object);
  const std::u16string scope = parameter ? parameter->scope() : std::u16string();
  // Put aside, since it isn't known yet which connection of the scope will carry the parameter.
  if (!scope.empty() && !isIncluded) {
    sharedParameters_.emplace_back(parameter);
    return 0;
  }
  std::uint32_t owner = 0;
  if (!isIncluded)
    if (Persistent* const container = object.savedWithin()) {
      owner = add(*container);  // it may bring the object with it
      // Gives the container's included fields their reserved ids, so that the lookup further down
      // can return early for one of them.
      numberFields(owner);
      if (const auto members = membersOfSame_.find(owner); members != membersOfSame_.end()) {
        if (Persistent& saved = savedAmong(members->second, object); &saved != &object) {
          const std::uint32_t id = add(saved);
          setId(object, id);
          // What a listed field says is the latest.
          const auto* const table = dynamic_cast<CQETable*>(container);
          if (dynamic_cast<CQEDatabaseField*>(&object) && table && table->placeInFile().file == 0)
            latest_.insert_or_assign(&saved, ComPtr<Persistent>(&object));
          return id;
        }
      }
    }

  const auto known = find(object);
  if (known && *known != 0) return *known;
  // Objects that refer to each other in a circle, or too deep to be followed, can't be written.
  if (known || depth_ == mostTreeLevels) throw QEException(E_UNEXPECTED);
  ++depth_;
  ComPtr<Persistent> held(&object);
  // Marks the object as under way: if its keep leads back to it, find gives 0 instead of nothing,
  // and the check above throws.
  setId(object, 0);
  SavedRecord record(*this);
  object.keep(record);
  taken_.push_back({std::move(held)});
  const auto id = static_cast<std::uint32_t>(taken_.size());
  setId(object, id);
  if (!scope.empty()) parameterScopes_.at(scope).parameters.try_emplace(parameter->description().name, id);
  if (auto* const connection = dynamic_cast<TableConnection*>(&object))
    parameterScopes_.try_emplace(connection->tableSource().parameterScope(), ParameterScope{id});
  if (owner != 0) contents_[owner].push_back(&object);
  if (record.includedFields_) {
    const auto count = static_cast<std::uint32_t>(record.includedFields_->size());
    // Reserves ids right behind the table's: with id 5 and three fields, the fields get 6 to 8 and
    // the next object 9. The fields learn their ids later, in numberFields.
    takenFields_.emplace(id, TakenFields{std::move(record.includedFields_), id + 1, count});
    taken_.resize(taken_.size() + count);
  }
  // Included items have to wait until the table has its id, because they lead back to it as their
  // container; earlier, that would count as a circle.
  for (const ComPtr<Persistent>& item : record.included_) add(*item, true);
  --depth_;
  return id;
}

void SaveState::addSharedParameters() {
  for (std::size_t i = 0; i < sharedParameters_.size(); ++i) {  // a connection may bring further ones
    const ComPtr<CQEParameter> parameter = sharedParameters_[i];
    const std::u16string scope = parameter->scope();
    if (!parameterScopes_.contains(scope)) add(*parameter->savedWithin());
    if (idOf(*parameter) != 0) continue;
    auto& [connection, parameters] = parameterScopes_.at(scope);
    // A parameter of this name that is already saved in the scope lends its id. Otherwise this one
    // is put into the connection's contents by hand, because add looks for no owner when an item
    // is included.
    if (const auto same = parameters.find(parameter->description().name); same != parameters.end()) {
      setId(*parameter, same->second);
    } else {
      add(*parameter, true);
      contents_[connection].push_back(parameter.get());
    }
  }
  sharedParameters_.clear();
}

void SaveState::uniteSameTables(const std::vector<QueryTables>& queries) {
  for (const auto& objects : findSharedTables(queries)) takeAsOne(objects);
}

void SaveState::takeAsOne(const std::vector<ComPtr<CQETable>>& objects) {
  const auto isTaken = [&](const ComPtr<CQETable>& table) { return idOf(*table) != 0; };
  const auto taken = std::ranges::find_if(objects, isTaken);
  const ComPtr<CQETable>& first = taken == objects.end() ? objects.front() : *taken;
  const std::uint32_t id = add(*first);
  const auto [members, isNew] = membersOfSame_.try_emplace(id);
  if (isNew)
    for (Persistent* const member : first->columnsAndIndexes()) savedAmong(members->second, *member);

  for (const auto& other : objects) {
    if (isTaken(other)) continue;
    // Runs keep without a writer to learn what this object would include. The items are then added
    // as not included, so that add matches columns and indexes by name against those of the first
    // table.
    SavedRecord record(*this);
    other->keep(record);
    // Has to come before the adds below, which take the container first: without an id, this
    // object would be taken as a further table.
    setId(*other, id);
    for (const ComPtr<Persistent>& item : record.included_) add(*item);
    if (record.includedFields_)
      for (Persistent* const field : savedItems<CQEDatabaseField>(record.includedFields_.get())) add(*field);
  }
}

Persistent& SaveState::savedAmong(Members& members, Persistent& member) {
  std::u16string name;
  if (const auto* const field = dynamic_cast<const CQEDatabaseField*>(&member))
    name = field->description().id + u'\n' + field->description().name;  // a view's fields may share a name
  else if (const auto index = query<IQEIndex>(&member)) name = ask(index.get(), &IQEIndex::get_Name);
  else return member;  // a parameter, which has a value of its own
  // The first member of a kind and name stays the saved one. A field with id 7 and name City has
  // the key "7", a line break, "City".
  return *members.try_emplace({member.recordKind().tag.id, name}, &member).first->second;
}

void SaveState::numberFields(std::uint32_t table) {
  const auto node = takenFields_.extract(table);
  if (node.empty()) return;
  const auto& [fields, firstId, count] = node.mapped();
  for (std::uint32_t i = 0; i < count; ++i) setId(static_cast<CQEDatabaseField&>(*fields->item(i)), firstId + i);
}

void SaveState::setId(Persistent& object, std::uint32_t id) {
  // An object has room for one save's id. If the save it names still runs, that save stores the id
  // and holds the object. If not, its number is remembered, so that the next object from it needs
  // no locked lookup.
  if (object.saveNumber_ != number_ && object.saveNumber_ != finishedNumber_) {
    if (SaveState* const other = ofNumber(object.saveNumber_))
      other->overtaken_.insert_or_assign(&object, Overtaken{ComPtr<Persistent>(&object), object.saveId_});
    else finishedNumber_ = object.saveNumber_;
  }
  object.saveNumber_ = number_;
  object.saveId_ = id;
}

std::optional<std::uint32_t> SaveState::find(const Persistent& object) const {
  if (object.saveNumber_ == number_) return object.saveId_;
  const auto found = overtaken_.find(&object);
  if (found == overtaken_.end()) return std::nullopt;
  return found->second.id;
}

std::uint32_t SaveState::idForReference(const Persistent& object, bool mayComeLater) const {
  const std::uint32_t id = idOf(object);
  // Whoever reads the file meets the reference before the object.
  if (id == 0 || !(mayComeLater || taken_[id - 1].isWritten)) throw QEException(E_UNEXPECTED);
  return id;
}

ComPtr<Persistent> SaveState::beginWriting(std::uint32_t id) {
  // Set when the record begins, not when it ends, so that members can refer to the object that
  // contains them.
  taken_[id - 1].isWritten = true;
  return std::move(taken_[id - 1].object);
}

// A value may be any object, but only fields and parameters are saved as one.
std::uint32_t SaveState::idForObject(IUnknown* object) {
  return query<IQEField>(object) ? idForReference(*persistentOf(object)) : 0;
}

std::vector<Persistent*> SaveState::contentsOf(std::uint32_t owner, const PersistTag& kind,
                                               const std::vector<Persistent*>& items) {
  numberFields(owner);
  std::vector<Persistent*> saved;
  saved.reserve(items.size());
  std::ranges::copy_if(items, std::back_inserter(saved), [&](const Persistent* item) { return idOf(*item) != 0; });
  addContents(owner, kind, saved);
  // Has to follow addContents, which compares saved objects: a replacement put in earlier would
  // make the saved one look unlisted, and both would be written.
  if (!latest_.empty())
    for (Persistent*& item : saved)
      if (const auto latest = latest_.find(item); latest != latest_.end()) item = latest->second.get();
  return saved;
}

// Those that aren't among the saved ones yet.
void SaveState::addContents(std::uint32_t owner, const PersistTag& kind, std::vector<Persistent*>& saved) {
  const auto contents = contents_.find(owner);
  if (contents == contents_.end()) return;
  const std::unordered_set<const Persistent*> listed(saved.begin(), saved.end());
  // What is written isn't held any longer, so it leaves.
  std::erase_if(contents->second, [&](Persistent* object) {
    if (object->recordKind().tag.id != kind.id) return false;
    if (!listed.contains(object)) saved.push_back(object);
    return true;
  });
}

void SaveState::write(RecordWriter& writer) {
  addSharedParameters();
  SavedRecord record(*this, writer);
  record.savePart(&session_);
  if (writer.isXml()) return;
  writer.beginRecord(tag::sessionEnd, 0, 0);
  writer.endRecord();
}

}  // namespace tv
