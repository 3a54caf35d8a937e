#pragma once

#include <chrono>
#include <memory>
#include <optional>

#include "rowset/joining/key_answers.h"
#include "rowset/joining/key_index.h"
#include "rowset/joining/key_question.h"
#include "rowset/surface/row_source.h"

namespace tv {

struct KeyedRowsLimits {
  std::size_t bytes = std::size_t{128} << 20;  // in memory; what is more lies in temporary files
  double patience = 1;  // how much longer fetching all may take than the look-ups that it may save
};

// The rows of a child rowset, some of which are looked up for each row of its parent. The keys of many rows are looked
// up at once. Where that takes long, all rows are fetched in between, little by little, and found by their key from
// then on.
//
// Two values are equal when the source says so. Rows with exactly the value that is looked up are its rows, and those
// that no source could take for equal are not. Where others are in question, the source is asked.
//
// This is for sources that give the same rows whenever they are asked, in rowsets that hosts don't reach: it goes
// forward only, and doesn't tell of an opening for each look-up.
class KeyedRows final : public RowSource {
 public:
  // Both give the same rows: one looks them up, while the other one may be in the midst of all.
  KeyedRows(SessionLink session, std::unique_ptr<RowSource> source, std::unique_ptr<RowSource> allRows,
            KeyedRowsLimits limits = {});

  void listen(RowSourceListener& listener) override { source_->listen(listener); }
  QERowsetStateEnum state() override { return source_->state(); }
  void close() override;
  bool cancel() override;

  ColumnFields columnFields() override { return source_->columnFields(); }
  void useClientBuffers(std::vector<ComPtr<CQEClientBindingInfo>> buffers) override;
  bool usesClientBuffer(std::size_t column) const override { return source_->usesClientBuffer(column); }

  bool findsRowsByKey() const override { return !usesBuffers_; }
  RowsByKey findRows(std::span<const KeyValue> key, const NextKeys& next) override;
  bool restrictTo(const ParentLink& link) override { return source_->restrictTo(link); }
  void forgetRows() override;
  void invalidate() override;
  Landing move(RowMove move) override;
  bool isOnLastRow() const override { return isFound_ && position_ + 1 == found_.size(); }
  RowConditions conditions() override { return source_->conditions(); }
  void read(std::size_t column, Variant& value) override;
  const Variant* keptValue(std::size_t column) override;
  std::size_t readAhead(std::span<const std::size_t> columns, std::size_t maximum,
                        std::vector<Variant>& values) override;
  ComPtr<IQEParameterValues> parameterOutputValues() override { return source_->parameterOutputValues(); }

 private:
  using Clock = std::chrono::steady_clock;
  using Seconds = std::chrono::duration<double>;
  // Keys are asked for together, or by halves where most are alike, then apart from all that are like them, at last
  // alone.
  enum class Way { Together, ByHalves, Apart, Alone };

  bool knowsColumns(std::span<const KeyValue> key);
  bool readKey(std::span<const Variant> row, std::vector<RowKey>& parts) const;
  bool readNextKey(std::span<const Variant> key, std::vector<RowKey>& parts) const;

  Seconds timeForLookUps();
  bool fetchOn();
  void startFetching();
  void fetchBlock();
  void stopFetching();

  bool comparesByLetter() const { return !keyColumns_.empty() && keyColumns_[0].comparesByLetter; }  // as all do
  StoredRows& answerStore() { return isComplete_ ? *allStored_ : *answerRows_; }
  void forgetAnswers();
  void addNextKeys(KeyQuestion& question);
  bool askSource(std::span<const KeyValue> key, const RowKey& wanted, Way way);
  bool addKey(KeyQuestion& question, std::span<Variant> values) const;
  bool restrictTo(ComPtr<IQERangeInfoNode> criteria);
  bool isRefused(std::span<const KeyValue> key, const RowKey& wanted);
  bool askAtOnce(KeyQuestion& question);
  bool askByHalves(const KeyQuestion& question);
  template <class Keep>
  void readAnswer(Keep&& keep);

  template <class Value>
  bool findAmongAll(std::span<Value> key, const RowKey& wanted, KeyIndex::Places& places);
  template <class Value>
  std::optional<bool> hasKey(std::span<Value> key, StoredRows::Place row, KeyColumn** unsureCase = nullptr);
  void learnFrom(std::span<const KeyValue> key, const RowKey& wanted, const KeyIndex::Places& rows);

  const SessionLink session_;
  const std::unique_ptr<RowSource> source_;
  const std::unique_ptr<RowSource> allRows_;
  const KeyedRowsLimits limits_;
  bool usesBuffers_ = false;
  std::vector<ComPtr<IQEField>> fields_;
  std::vector<std::size_t> columns_;  // all of them
  std::vector<KeyColumn> keyColumns_;
  bool isSupported_ = true;
  bool sourceTests_ = true;  // the criteria that it gets
  bool hasFailed_ = false;   // to look up a single key
  NextKeys next_;
  std::vector<RowKey> parts_;  // of the key that is looked up

  // All rows, as far as they were fetched.
  bool canFetch_ = true;
  bool isFetching_ = false;
  bool isComplete_ = false;
  Clock::duration fetchTime_{};
  std::optional<StoredRows> allStored_;
  std::optional<KeyIndex> index_;
  std::vector<Variant> block_;

  // What the source said of single keys: among all rows, if these are complete.
  std::optional<StoredRows> answerRows_;
  KeyAnswers answers_;
  std::vector<Variant> similarRow_;
  std::size_t keysAtOnce_ = 1;
  std::size_t mostKeysAtOnce_;
  std::size_t keysAsked_ = 0;
  Clock::duration lookUpTime_{};
  Clock::duration latestLookUp_{};

  // The rows that were found, unless it is the source itself that gives them.
  bool isFound_ = false;
  RowKey foundKey_;
  StoredRows* foundIn_ = nullptr;
  KeyIndex::Places found_;
  std::size_t position_ = 0;
  std::vector<Variant> row_;
};

}  // namespace tv
