#pragma once

#include <optional>

#include "archive/saved_data.h"
#include "rowset/surface/row_source.h"

namespace tv {

class RowsetWalk;

// Writes the description of a rowset's columns, without which the rows can't be loaded again, and its rows from the
// current one on; 0 or less is no limit. The rowset is left on the row behind the last one that was written.
void SaveRows(RowsetWalk& walk, QEEncapsulateRowsetOptionEnum parts, std::int32_t maximumRows, RecordWriter& archive);

// Rows that were saved. They need no connection, and are read from the archive one by one.
class SavedRows final : public RowSource {
 public:
  // The data is a file's name, an array of bytes or a stream, which is read from where it stands.
  SavedRows(const VARIANT& data, QESaveFormatEnum format);

  const std::u16string& name() const { return description_.name; }

  QERowsetStateEnum state() override { return archive_ ? QERowsetOpen : QERowsetClosed; }
  void close() override { archive_.reset(); }
  ColumnFields columnFields() override { return description_.fields; }
  bool reportsNoRow() const override { return false; }
  Landing move(RowMove move) override;
  void read(std::size_t column, Variant& value) override { value = values_[column]; }
  const Variant* keptValue(std::size_t column) override { return &values_[column]; }
  const Variant* keptRow() override { return values_.data(); }

 private:
  struct Description {
    std::u16string name;
    std::vector<FieldDescription> fields;

    bool operator==(const Description&) const = default;
  };
  enum class Place { BeforeRows, FirstRow, Further, Damaged };

  void open();
  Description readDescription();
  void startOver();
  bool beginRows();
  bool readRow();
  void clearFrom(std::size_t column);

  std::u16string fileName_;
  ComPtr<IStream> stream_;
  std::optional<std::uint64_t> streamStart_;  // where the stream can go back
  Variant bytes_;
  const QESaveFormatEnum format_;

  std::optional<LoadedArchive> archive_;
  Place place_ = Place::BeforeRows;
  Description description_;
  std::vector<Variant> values_;  // of the current row
};

}  // namespace tv
