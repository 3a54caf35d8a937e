#pragma once

#include <functional>
#include <type_traits>
#include <vector>

#include "archive/record_archive.h"
#include "core/errors.h"
#include "core/object_base.h"
#include "core/persistent.h"
#include "session/tables/cqe_fields.h"
#include "session/tables/table_description.h"

namespace tv {

class CQESession;
class LoadState;
class SaveState;
struct QueryTables;

// The name of a value: a literal, whose length is known.
class ValueName {
 public:
  template <std::size_t size>
  consteval ValueName(const char16_t (&text)[size]) : text_(text, size - 1) {}
  operator std::u16string_view() const { return text_; }

 private:
  std::u16string_view text_;
};

struct RecordKind {
  const PersistTag& tag;
  std::uint16_t version = defaultRecordVersion;  // that is written now
};

// A list within a record, and what its items are saved as.
struct ListKind {
  const PersistTag& list;
  const PersistTag& item;
  std::uint16_t version = defaultRecordVersion;
};

// Of what can't be saved, such as a host's own objects.
[[noreturn]] void failToPersist();
// For what the session's record holds.
Persistent* sessionOf(const QEBase& object);

// The record of a saved object. What a class keeps stands once, in its function keep(): the same lines find out
// what an object refers to, write its record and read it.
//
//   void CQELink::keep(SavedRecord& record) {
//     record.reference(u"FromField", fromField_);
//     record.value(u"JoinType", joinType_, enumNames::joinTypes);
//     if (record.since(2305)) record.value(u"TableJoinEnforced", enforced_, enumNames::joinEnforcements);
//   }
//
// When reading, each line sets its member. What can't be saved, or isn't in the file as it should be, throws
// QEException.
class SavedRecord {
 public:
  explicit SavedRecord(SaveState& state) : saving_(&state) {}  // to find out what the object refers to
  SavedRecord(SaveState& state, RecordWriter& writer) : saving_(&state), writer_(&writer) {}
  SavedRecord(LoadState& state, RecordReader& reader) : loading_(&state), reader_(&reader) {}

  bool isLoading() const { return reader_ != nullptr; }
  bool isPreparing() const { return !reader_ && !writer_; }
  // Whether the record has what came with this version. What is written now has everything.
  bool since(std::uint16_t version) const { return !reader_ || version_ >= version; }
  // Whether tables are saved with all that they have, instead of what is referred to.
  bool takesCompleteTables() const;
  CQESession& session() const;
  std::uint32_t saveId() const { return saveId_; }  // of the object that is written
  PlaceInFile placeInFile() const;                  // of the object that is read

  // ---- Values ----

  void value(ValueName name, std::u16string& text) {
    simpleValue(name, text, &RecordWriter::writeString, &RecordReader::readString);
  }
  void value(ValueName name, bool& flag) { simpleValue(name, flag, &RecordWriter::writeBool, &RecordReader::readBool); }
  void value(ValueName name, std::int32_t& number) {
    simpleValue(name, number, &RecordWriter::writeInt32, &RecordReader::readInt32);
  }
  void value(ValueName name, std::uint32_t& number) {
    simpleValue(name, number, &RecordWriter::writeUInt32, &RecordReader::readUInt32);
  }
  void value(ValueName name, std::uint16_t& number) {
    simpleValue(name, number, &RecordWriter::writeUInt16, &RecordReader::readUInt16);
  }
  void value(ValueName name, std::vector<std::uint8_t>& bytes);
  void value(ValueName name, Variant& value);  // a single one
  template <class Enum>
  void value(ValueName name, Enum& value, EnumNames names) {
    if (writer_) writer_->writeEnum(name, static_cast<std::int32_t>(value), names);
    else if (reader_) value = static_cast<Enum>(reader_->readEnum(name));
  }
  // Of a field; files have it without a sign.
  void size(ValueName name, std::int32_t& size) { value(name, reinterpret_cast<std::uint32_t&>(size)); }
  // In any form: a single one, a list or a range, also of fields and parameters.
  void value(const PersistTag& tag, Variant& value);
  void texts(const PersistTag& list, ValueName name, std::vector<std::u16string>& texts);
  // Values that stand in a record of their own: body() names them.
  template <class Body>
  void nested(const RecordKind& kind, Body body, std::uint32_t saveId = 0) {
    const std::uint16_t version = begin(kind, saveId);
    body();
    end(version);
  }

  // ---- References to objects whose records stand elsewhere ----

  template <class Interface>
  void reference(ValueName name, ComPtr<Interface>& object) {
    if (isLoading()) object = loadReference<Interface>(name);
    else saveReference(name, object.get());
  }
  // When reading, the collection is empty yet.
  template <class Collection>
  void references(const PersistTag& list, ValueName name, Collection& collection) {
    using Item = std::remove_pointer_t<decltype(collection.item(0))>;
    const std::uint32_t count = beginList({list, list}, collection.size());
    for (std::uint32_t i = 0; i < count; ++i) {
      if (!isLoading()) saveReference(name, collection.item(i));
      else if (const auto item = loadReference<Item>(name)) collection.addObject(item.get());
      else throw QEException(E_UNEXPECTED);
    }
    endList();
  }
  // The same for objects whose records may also come later. The collection gets them when the whole file has been read.
  // They must not refer back to this object, or neither would ever be freed. Those that are saved as one stand there
  // once.
  template <class Collection>
  void forwardReferences(const PersistTag& list, ValueName name, Collection& collection) {
    using Item = std::remove_pointer_t<decltype(collection.item(0))>;
    if (!isLoading()) {
      std::vector<IUnknown*> objects;
      for (std::size_t i = 0; i < collection.size(); ++i) objects.push_back(collection.item(i));
      return saveForwardReferences(list, name, std::move(objects));
    }
    for (std::uint32_t left = beginList({list, list}, 0); left > 0; --left)
      loadForwardReference(name, [&collection](IUnknown* object) {
        const auto item = query<Item>(object);
        if (!item) throw QEException(E_UNEXPECTED);
        collection.addObject(item.get());
      });
    endList();
  }

  // ---- Objects whose records stand within this one ----

  // Takes tables into the save that a query has several objects for.
  void uniteSameTables(const std::vector<QueryTables>& queries);
  // Takes part of this object into the save with it. Otherwise only those are saved that others refer to.
  void include(const std::vector<Persistent*>& items);
  // The same for the fields of a table. They refer to nothing, and nobody takes one out of their list: whoever holds
  // that has them all, and looks at them only to write or read them.
  void includeFields(CQEFields* fields);
  // The items that take part in the save. When reading, make() gives a new object, and add() gets it once it has been
  // read. Records of other kinds are skipped; make() may choose by the header.
  template <class Make, class Add>
  void contents(const ListKind& kind, const std::vector<Persistent*>& items, Make make, Add add) {
    if (isLoading()) loadList(kind, make, add);
    else saveContents(kind, items);
  }
  // The same for objects that nobody refers to: all of them are saved.
  template <class Make, class Add>
  void parts(const ListKind& kind, const std::vector<Persistent*>& items, Make make, Add add) {
    if (isLoading()) loadList(kind, make, add);
    else saveParts(kind, items);
  }
  template <class Interface, class Make>
  void part(ComPtr<Interface>& object, Make make) {
    if (!isLoading()) {
      if constexpr (std::is_base_of_v<SavedPart, Interface>) return savePart(object.get());
      else return savePart(engineObjectPointer<SavedPart>(object.get()));
    }
    const auto loaded = make();
    const RecordHeader header = reader_->beginRecord(loaded->recordKind().tag);
    load(*loaded, header);
    reader_->endRecord();
    object = loaded;
  }
  // One that may be missing, behind a flag that says so.
  template <class Interface, class Make>
  void part(ValueName flagName, ComPtr<Interface>& object, Make make) {
    bool exists = object != nullptr;
    value(flagName, exists);
    if (exists) part(object, make);
  }

 private:
  friend class LoadState;
  friend class SaveState;

  template <class Value, class Written, class Read>
  void simpleValue(ValueName name, Value& value, void (RecordWriter::*write)(std::u16string_view, Written),
                   Read (RecordReader::*read)(std::u16string_view)) {
    if (writer_) (writer_->*write)(name, value);
    else if (reader_) value = (reader_->*read)(name);
  }

  void goDeeper();
  std::uint16_t begin(const RecordKind& kind, std::uint32_t saveId);  // gives the outer record's version
  void end(std::uint16_t outerVersion);
  std::uint32_t beginList(const ListKind& kind, std::size_t count);
  void endList();

  void saveValue(const PersistTag& tag, const VARIANT& value);
  Variant loadValue(const PersistTag& tag);
  void saveReference(ValueName name, IUnknown* object, bool mayComeLater = false);
  void saveForwardReferences(const PersistTag& list, ValueName name, std::vector<IUnknown*> objects);
  void loadForwardReference(ValueName name, std::function<void(IUnknown*)> take);
  ComPtr<IUnknown> loadReference(ValueName name);
  template <class Interface>
  ComPtr<Interface> loadReference(ValueName name) {
    const ComPtr<IUnknown> object = loadReference(name);
    auto found = query<Interface>(object);
    if (object && !found) throw QEException(E_UNEXPECTED);
    return found;
  }

  void saveContents(const ListKind& kind, const std::vector<Persistent*>& items);
  void saveParts(const ListKind& kind, const std::vector<Persistent*>& items);
  void savePart(SavedPart* part);
  void savePart(SavedPart& part);
  void load(SavedPart& part, const RecordHeader& header);
  template <class Make, class Add>
  void loadList(const ListKind& kind, Make make, Add add) {
    for (std::uint32_t left = beginList(kind, 0); left > 0; --left) {
      const RecordHeader header = reader_->beginRecord();
      auto item = [&] {
        if constexpr (std::is_invocable_v<Make, const RecordHeader&>) return make(header);
        else return header.matches(kind.item) ? make() : nullptr;
      }();
      if (item) load(*item, header);
      reader_->endRecord();
      if (item) add(item);
    }
    endList();
  }

  SaveState* saving_ = nullptr;
  RecordWriter* writer_ = nullptr;
  LoadState* loading_ = nullptr;
  RecordReader* reader_ = nullptr;

  std::uint32_t saveId_ = 0;   // 0 for an object that nobody can refer to
  std::uint16_t version_ = 0;  // of the record that is read
  std::size_t level_ = 0;
  std::vector<ComPtr<Persistent>> included_;
  ComPtr<CQEFields> includedFields_;
};

// The items of a collection, which may be null, as what can be saved. Class is theirs where no others can be among
// them.
template <class Class = void, class Collection>
std::vector<Persistent*> savedItems(const Collection* collection) {
  std::vector<Persistent*> items;
  if (!collection) return items;
  items.reserve(collection->size());
  for (std::size_t i = 0; i < collection->size(); ++i) {
    if constexpr (!std::is_void_v<Class>) items.push_back(static_cast<Class*>(collection->item(i)));
    else items.push_back(persistentOf(collection->item(i)));
    if (!items.back()) failToPersist();
  }
  return items;
}

}  // namespace tv
