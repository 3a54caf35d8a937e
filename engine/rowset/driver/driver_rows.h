#pragma once

#include <memory>
#include <optional>
#include <span>

#include "criteria/source_abilities.h"
#include "driver/record_pool.h"
#include "driver/rowset_handle.h"
#include "rowset/driver/prepared_query.h"
#include "rowset/surface/row_source.h"
#include "session/cqe_connection.h"

namespace tv {

// The rows of a query that a connection's driver runs.
class DriverRows final : public RowSource {
 public:
  // Runs the query with the first move to the first row. When only the columns are wanted, the driver's rowset
  // closes once they are known, so that it locks nothing; who reads rows after all runs the query again. But a command
  // that may change something runs once: whoever opens it next gets these rows.
  DriverRows(ComPtr<CQEConnection> connection, PreparedQuery query, bool forSchemaOnly = false);
  // Rows that the driver has already.
  DriverRows(ComPtr<CQEConnection> connection, RowsetHandle rowset);
  ~DriverRows() override;

  // For a rowset of which every value is read, forward: the driver is asked for many records at once.
  void goForwardOnly() { goesForwardOnly_ = true; }

  void listen(RowSourceListener& listener) override { listener_ = &listener; }

  QERowsetStateEnum state() override;
  void close() override;
  bool cancel() override;

  ColumnFields columnFields() override;
  void useClientBuffers(std::vector<ComPtr<CQEClientBindingInfo>> buffers) override;
  bool usesClientBuffer(std::size_t column) const override;

  bool canScroll() const override { return !goesForwardOnly_ && !pool_ && (isBound_ || !isToReadAhead()); }
  bool comparesTextsByLetter() override;
  Restriction restrictTo(const ParentLink& link) override;
  void invalidate() override;
  Landing move(RowMove move) override;
  RowConditions conditions() override;
  void read(std::size_t column, Variant& value) override;
  const Variant* keptValue(std::size_t column) override;
  std::size_t readRows(std::span<const std::size_t> columns, std::size_t maximum,
                       std::vector<Variant>& values) override;
  RowsAhead readAhead(std::span<const std::size_t> columns, std::size_t maximum, std::chrono::duration<double> time,
                      std::vector<Variant>& values) override;

  std::int32_t bookmark() override;
  Landing moveToBookmark(std::int32_t bookmark) override;
  std::int32_t rowCount() override;
  ComPtr<IQEParameterValues> parameterOutputValues() override;

 private:
  struct Column {
    std::u16string name = {};
    std::u16string fullName = {};
    QEValueTypeEnum type = QEUnknownValue;
    std::int32_t size = 0;

    std::size_t place = 0;  // in the order of reading
    DbHandle binding = 0;
    bool wasRequested = false;
    std::optional<Variant> value = {};  // of the current row, if it was read before anybody asked

    std::span<std::byte> clientBuffer = {};       // where the driver writes the values to
    bool isNull = true;                           // the value in the client buffer
    std::uint32_t returnedType = QEUnknownValue;  // of that value

    bool mayBeLong() const { return type == QEMemoValue || type == QEBlobValue; }
    DbDll::BoundColumn bound() const {
      return {binding, static_cast<std::uint32_t>(type), static_cast<std::uint32_t>(size)};
    }
  };
  // The arguments of DbExecuteQuery, which the driver gets again while the query is still executing.
  struct Execution {
    Execution();  // defined outside, where the members' values are known
    Execution(const Execution&) = delete;
    ~Execution();

    std::u16string commandText;
    const DbQueryOptionsBlock* options = nullptr;
    std::vector<Owned<DbBindInfo>> clientBuffers;
    std::vector<DbBindInfo> clientBufferRecords;
    std::vector<DbValue*> output;  // for each parameter value, what the driver gave back, or null
  };
  // The arguments of a read that writes to client buffers, one of each for a column.
  struct BufferedRead {
    std::vector<DbHandle> bindings;
    std::vector<std::uint32_t> types;
    std::vector<std::uint32_t> sizes;
    std::vector<std::uint16_t> nulls;
    std::vector<std::uint32_t> returnedTypes;
    std::vector<std::uint32_t> valueFlags;
  };
  // Records that were read at once.
  struct Block {
    std::vector<Variant> values = {};
    std::size_t next = 0;             // where the next record begins in `values`
    std::vector<Variant> ahead = {};  // the values of further records, which readAhead has read
    std::size_t size = 4;             // of the next block, in records: the first ones don't wait for many others
    DbErr status = DbErr_NoError;     // of the read behind the last record at hand
  };
  // The current row, counted from either end where that is known: 1 is the first or the last row, 0 is before the
  // first or behind the last. Both are 0 when there are no rows.
  struct Place {
    std::optional<std::int64_t> fromFirst = {};
    std::optional<std::int64_t> fromLast = {};
  };
  static const Place beforeFirst;
  static const Place behindLast;
  static const Place withoutRows;

  [[noreturn]] void fail(DbErr status, const Owned<DbErrorInfo>& error = {}) const;
  [[noreturn]] void failRead(DbErr status);
  SessionRef session() const { return connection_->session(); }

  // ---- The driver's rowset ----
  void open();
  void prepareExecution();
  void describeClientBuffers();
  void buildCommandText();
  void selectRows();
  DbErr execute(Owned<DbErrorInfo>& error);
  void prepareReading();
  void release();
  DbErr closeRowset(Owned<DbErrorInfo>& error);
  DbErr closeWithEvents(Owned<DbErrorInfo>& error);

  // ---- Columns ----
  void describeColumns();
  std::size_t columnAt(std::size_t readingPosition) const;
  void bindColumns();
  void bindColumn(Column& column, std::uint32_t ordinal);
  void unbindColumns();
  bool isToReadAhead() const;
  bool canReadBlocks() const;
  void startReadingAhead();

  // ---- Rows ----
  Landing moveToEnd(RowMove end);
  void restart(bool toFirst);
  Landing step(bool forward);
  DbErr readRecord(DbReadDirection direction, DbHandle bookmark, bool isFirstRead);
  std::size_t rowsAtHand() const;
  DbErr readRecordOfBlock(DbReadDirection direction, bool isFirstRead);
  void readBlock(DbReadDirection direction, bool isFirstRead);
  DbErr readIntoClientBuffers(DbReadDirection direction, DbHandle bookmark, bool isFirstRead);
  bool isExactInBuffer(const Column& column) const;
  void readClientBuffer(const Column& column, Variant& value) const;
  DbErr readWantedValues();
  void readUsualValues();
  void forgetValues();
  void freeBookmarks();

  const ComPtr<CQEConnection> connection_;
  const std::shared_ptr<DbDll> dbDll_;
  PreparedQuery query_;
  const SourceAbilities abilities_;
  const bool fetchesSequentially_;  // the driver wants every value read, in the order of the columns
  const bool runsOnce_ = false;     // the query may change data, so it isn't run again unasked
  bool hasRun_ = false;             // since the host opened the rowset
  bool forSchemaOnly_ = false;
  bool isAttached_ = false;
  RowSourceListener* listener_ = nullptr;

  QERowsetStateEnum state_ = QERowsetClosed;
  std::optional<Execution> execution_;  // the latest one
  RowsetHandle rowset_;
  bool canRewind_;
  ParentLink parentLink_;
  bool hasOtherRows_ = false;  // the driver's rowset still has the rows of the parent's former row

  std::vector<Column> columns_;  // as hosts see them
  std::vector<FieldDescription> ownFields_;
  std::vector<ComPtr<CQEClientBindingInfo>> clientBuffers_;
  bool isBound_ = false;                          // all columns
  bool hasNewBuffers_ = false;                    // client buffers that the driver hasn't written to yet
  std::vector<DbDll::BoundColumn> boundColumns_;  // in the order of reading
  std::unique_ptr<DbRecordPool> pool_;
  bool goesForwardOnly_ = false;
  bool readsBlocks_ = false;
  Block block_;
  std::span<Variant> record_;  // the current record's values, if it is of a block

  std::vector<DbDll::BoundColumn> usualColumns_;  // those that the host reads of each row
  std::vector<Variant*> usualValues_;
  BufferedRead bufferedRead_;
  Owned<DbErrorInfo> readError_;  // shared by all reads, so that none allocates its own

  Place place_;
  std::vector<DbHandle> bookmarks_;
  std::int32_t firstBookmark_ = 0;  // the numbers go on when the query runs again, so that old ones are known for such
  std::optional<std::int32_t> currentBookmark_;
};

}  // namespace tv
