#include "rowset/surface/saved_rows.h"

#include <tvqe/results.h>

#include "core/messages.h"
#include "core/variants.h"
#include "rowset/surface/cqe_rowset_columns.h"
#include "rowset/surface/field_value.h"
#include "rowset/surface/rowset_walk.h"

namespace tv {
namespace {

constexpr std::uint32_t fromStart = 0;  // of IStream::Seek
constexpr std::uint32_t fromHere = 1;

constexpr std::u16string_view columnValue = u"ColumnValue";

void writeDescription(std::u16string_view name, const CQERowsetColumns& columns, RecordWriter& archive) {
  archive.beginRecord(tag::rowsetInfo);
  archive.writeString(u"Name", name);
  archive.beginCollection(tag::rowsetColumns, static_cast<std::uint32_t>(columns.size()));
  for (std::size_t i = 0; i < columns.size(); ++i) {
    IQEField& field = columns.column(i).field();
    const FieldDescription description = describe(&field);
    archive.beginRecord(tag::rowsetColumn);
    archive.writeString(u"Name", description.name);
    archive.writeString(u"Description", description.description);
    archive.writeEnum(u"DataType", typeOfValues(field), enumNames::valueTypes);
    archive.writeInt32(u"FieldSize", description.size);
    archive.writeInt32(u"Attributes", description.attributes);
    archive.writeInt32(u"Precision", description.precision);
    archive.endRecord();
  }
  archive.endCollection();
  archive.endRecord();
}

void writeRows(RowsetWalk& walk, const CQERowsetColumns& columns, std::int32_t maximumRows, RecordWriter& archive) {
  const CQERowset& rowset = walk.rowset();
  archive.beginRecord(tag::rowsetData);
  for (std::int32_t count = 0; rowset.isOnRow() && (maximumRows <= 0 || count < maximumRows); ++count) {
    archive.beginRecord(tag::row);
    archive.beginCollection(tag::columnValues, static_cast<std::uint32_t>(columns.size()));
    for (std::size_t i = 0; i < columns.size(); ++i) {
      CQERowsetColumn& column = columns.column(i);
      const Variant* const atHand = column.valueAtHand();
      archive.writeVariant(columnValue, atHand ? *atHand : column.valueForHosts());
    }
    archive.endCollection();
    archive.endRecord();
    walk.move(QEMoveNext);
  }
  archive.beginRecord(tag::rowsetDataEnd);
  archive.writeBool(u"EOF", !rowset.isOnRow());
  archive.endRecord();
  archive.endRecord();
}

}  // namespace

void SaveRows(RowsetWalk& walk, QEEncapsulateRowsetOptionEnum parts, std::int32_t maximumRows, RecordWriter& archive) {
  const auto columns = walk.rowset().columns();
  archive.beginRecord(tag::rowset);
  if (parts & QEEncapsulateRowset_IncludeSchema)
    writeDescription(ask(&walk.rowset(), &IQERowset::get_Name), *columns, archive);
  if (parts & QEEncapsulateRowset_IncludeData) writeRows(walk, *columns, maximumRows, archive);
  archive.endRecord();
}

SavedRows::SavedRows(const VARIANT& data, QESaveFormatEnum format)
    : fileName_(VariantGetString(data)), stream_(query<IStream>(VariantGetInterface(data))), format_(format) {
  if (VariantIsByteArray(data)) ThrowIfFailed(VariantCopyInd(&bytes_, &data));
  std::uint64_t position = 0;
  if (stream_ && SUCCEEDED(stream_->Seek(0, fromHere, &position))) streamStart_ = position;
  open();
  description_ = readDescription();
  values_.resize(description_.fields.size());
}

void SavedRows::open() { archive_.emplace(format_, SaveSource{fileName_, stream_.get(), VariantGetArray(bytes_)}); }

SavedRows::Description SavedRows::readDescription() {
  RecordReader& archive = archive_->reader();
  for (const PersistTag& tag : {tag::rowset, tag::rowsetInfo})
    if (!archive.beginRecord().matches(tag)) throw QEException(E_FAIL, message::noSavedRowset);
  Description description{.name = archive.readString(u"Name"), .fields = {}};
  const std::uint32_t count = archive.beginCollection(tag::rowsetColumns);
  for (std::uint32_t i = 0; i < count; ++i) {
    archive.beginRecord(tag::rowsetColumn);
    FieldDescription& field = description.fields.emplace_back();
    field.name = archive.readString(u"Name");
    field.description = archive.readString(u"Description");
    field.type = static_cast<QEValueTypeEnum>(archive.readEnum(u"DataType"));
    field.size = archive.readInt32(u"FieldSize");
    field.attributes = archive.readInt32(u"Attributes");
    field.precision = archive.readInt32(u"Precision");
    archive.endRecord();
  }
  archive.endCollection();
  archive.endRecord();
  return description;
}

Landing SavedRows::move(RowMove move) {
  if (move == RowMove::First && archive_ && place_ == Place::FirstRow) return Landing::SameRow;
  // After damaged data, any bytes may look like a row.
  if (move == RowMove::Next && place_ == Place::Damaged)
    throw QEException(QE_E_INVALID_XML_FORMAT, message::invalidXml);
  const Place next = move == RowMove::First ? Place::FirstRow : Place::Further;
  if (move == RowMove::First) readSavedData([&] { startOver(); });
  place_ = Place::Damaged;
  bool hasRow = false;
  try {
    hasRow = readSavedData([&] { return (move != RowMove::First || beginRows()) && readRow(); });
  } catch (...) {
    clearFrom(0);
    throw;
  }
  place_ = hasRow ? next : Place::Further;
  return hasRow ? Landing::Row : Landing::NoRow;
}

// An archive reads forward only, so going back to the first row opens the data anew.
void SavedRows::startOver() {
  if (archive_ && place_ == Place::BeforeRows) return;
  if (stream_ && !streamStart_) throw QEException(QE_E_FORWARD_ONLY, message::forwardOnlyRowset);
  place_ = Place::Damaged;  // until all of this has worked
  if (stream_) ThrowIfFailed(stream_->Seek(static_cast<std::int64_t>(*streamStart_), fromStart, nullptr));
  open();
  // The file may have been replaced since it was first read.
  if (readDescription() != description_) throw QEException(E_FAIL, message::noSavedRowset);
  place_ = Place::BeforeRows;
}

// False when nothing but the columns was saved.
bool SavedRows::beginRows() {
  RecordReader& archive = archive_->reader();
  if (!archive.hasRecord()) {
    archive.endRecord();
    return false;
  }
  if (!archive.beginRecord().matches(tag::rowsetData)) throw QEException(QE_E_INVALID_XML_FORMAT, message::invalidXml);
  return true;
}

void SavedRows::clearFrom(std::size_t column) {
  for (; column < values_.size(); ++column) values_[column].clear();
}

bool SavedRows::readRow() {
  RecordReader& archive = archive_->reader();
  const RecordHeader header = archive.beginRecord();
  const bool isRow = header.matches(tag::row);
  if (!isRow && !header.matches(tag::rowsetDataEnd)) throw QEException(QE_E_INVALID_XML_FORMAT, message::invalidXml);
  if (isRow) {
    const std::size_t count = std::min<std::size_t>(archive.beginCollection(tag::columnValues), values_.size());
    archive.readVariants(columnValue, std::span(values_).first(count));
    clearFrom(count);
    archive.endCollection();
  }
  archive.endRecord();
  if (!isRow)  // the end of the rows and of the rowset: it shows whether the data is whole
    for (int i = 0; i < 2; ++i) archive.endRecord();
  return isRow;
}

}  // namespace tv
