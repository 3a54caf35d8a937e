/*
 * Carries values, references and nested parts between memory and a file. With a writer it saves,
 * with a reader it loads, and with neither it prepares, which hands referenced objects to the
 * SaveState. Records and lists open and close in pairs that also track the depth, and a record
 * restores the version of the one around it. savePart and load call a part's keep, which comes
 * back here for its values. SaveState supplies the ids, and LoadState turns them back into
 * objects.
 */
#include "saving/saved_record.h"

#include <algorithm>
#include <set>
#include <span>

#include "core/cqe_range_value.h"
#include "core/messages.h"
#include "core/variants.h"
#include "saving/load_state.h"
#include "saving/save_state.h"
#include "session/cqe_session.h"

namespace tv {

void failToPersist() { throw QEException(QE_E_CANNOT_PERSIST, message::objectNotPersistable); }

Persistent* sessionOf(const QEBase& object) { return static_cast<CQESession*>(object.session().get()); }

bool SavedRecord::takesCompleteTables() const { return isPreparing() && saving_->savesCompleteTables(); }

CQESession& SavedRecord::session() const { return saving_ ? saving_->session() : loading_->session(); }

PlaceInFile SavedRecord::placeInFile() const { return loading_->placeOfLatest(); }

// ---- Values ----

void SavedRecord::value(ValueName name, std::vector<std::uint8_t>& bytes) {
  if (writer_) writer_->writeBytes(name, std::as_bytes(std::span(bytes)));
  if (!reader_) return;
  const std::vector<std::byte> loaded = reader_->readBytes(name);
  bytes.resize(loaded.size());
  std::ranges::transform(loaded, bytes.begin(), [](std::byte byte) { return std::to_integer<std::uint8_t>(byte); });
}

void SavedRecord::value(ValueName name, Variant& value) {
  if (writer_) {
    // Binary files know no integers of this size. The decimals hold the same.
    Variant decimal;
    const bool isLarge = value.vt == VT_I8 || value.vt == VT_UI8;
    // Even the largest VT_UI8, 18446744073709551615, fits the 96 bits of a decimal, so no digit is
    // lost.
    if (isLarge) ThrowIfFailed(VariantChangeType(&decimal, &value, 0, VT_DECIMAL));
    return writer_->writeVariant(name, isLarge ? decimal : value, saving_);
  }
  if (reader_) value = reader_->readVariant(name, loading_);
  // Reached while preparing or loading, since writing has returned. A field found while preparing
  // joins the save here, so that it has an id when the value is written.
  const auto field = query<IQEField>(VariantGetInterface(value));
  if (!reader_ && field) saveReference(name, field.get());
  if (reader_ && VariantIsInterface(value) && (!field || loading_->isReadingPartOfConnection())) value.clear();
}

void SavedRecord::value(const PersistTag& tag, Variant& value) {
  if (isLoading()) value = loadValue(tag);
  else saveValue(tag, value);
}

// Wraps the value in a record that tells its form: a list of 1 and the range 3 to 5 becomes
// multipleValues with two value records, one holding a singleValue and one a rangeValue. Elements
// come through this same method, so lists can nest until the record depth runs out.
void SavedRecord::saveValue(const PersistTag& tag, const VARIANT& value) {
  nested({tag}, [&] {
    Variant plain;
    // Follows a variant that is passed by reference, so that the tests below see the value itself.
    ThrowIfFailed(VariantCopyInd(&plain, &value));
    if (VariantIsList(plain)) {
      nested({tag::multipleValues}, [&] {
        const SafeArrayElements elements(VariantGetArray(plain));
        beginList({tag::values, tag::value}, elements.size());
        for (const VARIANT& element : elements) saveValue(tag::value, element);
        endList();
      });
    } else if (const auto range = query<IQERangeValue>(VariantGetInterface(plain))) {
      nested({tag::rangeValue}, [&] {
        RangeEnd start = startOf(range.get());
        RangeEnd end = endOf(range.get());
        this->value(u"StartValue", start.value);
        this->value(u"StartInclusive", start.isInclusive);
        this->value(u"EndValue", end.value);
        this->value(u"EndInclusive", end.isInclusive);
      });
    } else {
      nested({tag::singleValue}, [&] { this->value(u"Value", plain); });
    }
  });
}

Variant SavedRecord::loadValue(const PersistTag& tag) {
  Variant result;
  reader_->beginRecord(tag);
  // The form isn't known beforehand, so the reader tells which record comes next and nested can't
  // be used. The depth grows here through beginList, which still stops lists that nest too far.
  const RecordHeader form = reader_->beginRecord();
  if (form.matches(tag::singleValue)) {
    value(u"Value", result);
  } else if (form.matches(tag::rangeValue)) {
    RangeEnd start;
    RangeEnd end;
    value(u"StartValue", start.value);
    value(u"StartInclusive", start.isInclusive);
    value(u"EndValue", end.value);
    value(u"EndInclusive", end.isInclusive);
    result = Variant(static_cast<IQERangeValue*>(
        make<CQERangeValue>(SessionLink::weak(&session()), std::move(start), std::move(end)).get()));
  } else if (form.matches(tag::multipleValues)) {
    std::vector<Variant> elements;  // grows as they come: the count may be a lie
    for (std::uint32_t left = beginList({tag::values, tag::value}, 0); left > 0; --left)
      elements.push_back(loadValue(tag::value));
    endList();
    SafeArray array(VT_VARIANT, static_cast<std::uint32_t>(elements.size()));
    std::ranges::move(elements, ArrayAccess<Variant>(array.get()).data());
    result = Variant(std::move(array), VT_VARIANT);
  } else {
    throw QEException(E_UNEXPECTED);
  }
  reader_->endRecord();
  reader_->endRecord();
  return result;
}

void SavedRecord::texts(const PersistTag& list, ValueName name, std::vector<std::u16string>& texts) {
  // Loading takes the count from the file and fills texts[i] from 0, so the vector has to come in
  // empty. With one old entry and one loaded, the old one would be overwritten and the new one
  // left blank.
  for (std::uint32_t i = 0, count = beginList({list, list}, texts.size()); i < count; ++i) {
    if (isLoading()) texts.emplace_back();
    value(name, texts[i]);
  }
  endList();
}

// ---- Records and lists ----

// No file is written that couldn't be read again, and an object that hangs below itself ends here.
void SavedRecord::goDeeper() {
  if (level_ == deepestRecord) throw QEException(E_UNEXPECTED);
  ++level_;
}

std::uint16_t SavedRecord::begin(const RecordKind& kind, std::uint32_t saveId) {
  goDeeper();
  if (writer_) writer_->beginRecord(kind.tag, saveId, kind.version);
  // Gives back the outer version for end to restore, so that values after a nested record are
  // judged by their own record's version again.
  return std::exchange(version_, reader_ ? reader_->beginRecord(kind.tag).version : kind.version);
}

void SavedRecord::end(std::uint16_t outerVersion) {
  if (writer_) writer_->endRecord();
  if (reader_) reader_->endRecord();
  version_ = outerVersion;
  --level_;
}

std::uint32_t SavedRecord::beginList(const ListKind& kind, std::size_t count) {
  goDeeper();
  if (reader_) return reader_->beginCollection(kind.list);
  if (writer_) writer_->beginCollection(kind.list, static_cast<std::uint32_t>(count), kind.version);
  return static_cast<std::uint32_t>(count);
}

void SavedRecord::endList() {
  if (writer_) writer_->endCollection();
  if (reader_) reader_->endCollection();
  --level_;
}

// ---- References ----

void SavedRecord::saveReference(ValueName name, IUnknown* object, bool mayComeLater) {
  // Null is written as 0, which loadReference turns back into null. An object that can't be saved
  // throws instead of becoming null.
  Persistent* const persistent = persistentOf(object);
  if (object && !persistent) throw QEException(E_UNEXPECTED);
  if (writer_) return writer_->writeUInt32(name, persistent ? saving_->idForReference(*persistent, mayComeLater) : 0);
  if (persistent) saving_->add(*persistent);
}

void SavedRecord::saveForwardReferences(const PersistTag& list, ValueName name, std::vector<IUnknown*> objects) {
  std::set<std::uint32_t> ids;
  // United tables share an id, so they make one entry. This waits for the writer because ids are
  // settled by then; while preparing, the objects all have to reach add.
  if (writer_)
    std::erase_if(objects, [&](IUnknown* object) {
      const Persistent* const persistent = persistentOf(object);
      return persistent && !ids.insert(saving_->idOf(*persistent)).second;
    });
  beginList({list, list}, objects.size());
  for (IUnknown* const object : objects) saveReference(name, object, true);
  endList();
}

ComPtr<IUnknown> SavedRecord::loadReference(ValueName name) {
  const std::uint32_t id = reader_->readUInt32(name);
  return id == 0 ? nullptr : loading_->objectForId(id);
}

void SavedRecord::loadForwardReference(ValueName name, std::function<void(IUnknown*)> take) {
  // An id of 0 isn't taken as null here: LoadState::read resolves it through objectForId, which
  // throws.
  loading_->forwardReferences_.push_back({reader_->readUInt32(name), std::move(take)});
}

// ---- Objects within ----

void SavedRecord::uniteSameTables(const std::vector<QueryTables>& queries) { saving_->uniteSameTables(queries); }

void SavedRecord::include(const std::vector<Persistent*>& items) {
  if (!isPreparing()) return;
  for (Persistent* const item : items) included_.emplace_back(item);
}

void SavedRecord::includeFields(CQEFields* fields) {
  if (isPreparing()) includedFields_ = ComPtr<CQEFields>(fields);
  else if (reader_) loading_->holdFields(*fields);
}

void SavedRecord::saveContents(const ListKind& kind, const std::vector<Persistent*>& items) {
  if (!writer_) return;
  // saveId_ belongs to the record being written; savePart sets it before it calls keep.
  const auto saved = saving_->contentsOf(saveId_, kind.item, items);
  beginList(kind, saved.size());
  for (Persistent* const item : saved) savePart(*item);
  endList();
}

void SavedRecord::saveParts(const ListKind& kind, const std::vector<Persistent*>& items) {
  // Unlike saveContents, this takes the items as given and walks them while preparing too, so that
  // what they refer to joins the save.
  beginList(kind, items.size());
  for (Persistent* const item : items) savePart(*item);
  endList();
}

void SavedRecord::savePart(SavedPart* part) {
  if (!part) failToPersist();
  savePart(*part);
}

void SavedRecord::savePart(SavedPart& part) {
  const std::uint32_t id = part.persistent() ? saving_->idOf(*part.persistent()) : 0;
  // Keeps the object alive while its record is written, because beginWriting gives up the save's
  // own hold.
  const ComPtr<Persistent> held = writer_ && id != 0 ? saving_->beginWriting(id) : nullptr;
  const std::uint32_t outer = std::exchange(saveId_, id);
  nested(
      part.recordKind(), [&] { part.keep(*this); }, saveId_);
  saveId_ = outer;
}

void SavedRecord::load(SavedPart& part, const RecordHeader& header) {
  // Has to come before keep, so that members can refer to their container and keep can ask for its
  // place in the file.
  if (auto* const object = part.persistent()) loading_->add(*object, header);
  const std::uint16_t outerVersion = std::exchange(version_, header.version);
  const SavedPart* const outerPart = std::exchange(loading_->current_, &part);
  part.keep(*this);
  loading_->current_ = outerPart;
  version_ = outerVersion;
}

}  // namespace tv
