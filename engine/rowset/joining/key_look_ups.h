#pragma once

#include <optional>

#include "rowset/joining/fetched_rows.h"
#include "rowset/joining/join_pace.h"
#include "rowset/joining/key_answers.h"
#include "rowset/joining/key_question.h"

namespace tv {

// Asks the source of a child rowset for the rows of keys, those of the parent's next rows included, and keeps what it
// answered. Once all rows are fetched, an answer only says which of these rows belong to a key.
class KeyLookUps {
 public:
  enum class Outcome {
    Answered,
    NeedsAllRows,  // the source doesn't test keys, or failed for this one
    Failed,        // the key can't be asked for here, and all rows wouldn't help
  };

  KeyLookUps(SessionLink session, RowSource& source, const KeyColumns& columns, FetchedRows& fetched, JoinPace& pace,
             std::size_t memoryLimit);

  Outcome lookUp(const WantedKey& key, const NextKeys& next) { return lookUp(key, next, Way::Together); }
  // Which keys the parent's next rows bring that are still to be asked for.
  KeysAhead keysAhead(const NextKeys& next, std::size_t rows, JoinPace::Seconds time);
  // Where the rows of a key lie in `rows()`, if the source has answered for it.
  std::optional<KeyAnswers::Places> answerFor(const RowKey& key) const { return answers_.find(key); }
  StoredRows& rows() { return fetched_.isComplete() ? fetched_.rows() : *answeredRows_; }

  // None when the source gives rows whatever their keys are.
  Restriction restriction() const { return restriction_; }
  bool work() const { return restriction_ != Restriction::None && !singleLookUpFailed_ && !columns_.ofKey().empty(); }

  void forgetAnswers();
  void restart();  // also forgets a failure

 private:
  // A key is first asked for together with the next keys, or by halves if most of these are similar to each other.
  // Where that leaves open which rows are the key's, it is asked for apart from all similar keys, and at last alone.
  enum class Way { Together, ByHalves, Apart, Alone };

  Outcome lookUp(const WantedKey& key, const NextKeys& next, Way way);
  template <class Visit>
  RowsAhead visitNextKeys(const NextKeys& next, std::size_t rows, JoinPace::Seconds time, Visit&& visit);
  void addNextKeys(KeyQuestion& question, const NextKeys& next);
  bool askAtOnce(KeyQuestion& question);
  StoredRows::Place keepAnsweredRow(std::span<const Variant> row);
  bool askByHalves(const KeyQuestion& question);
  bool restrictTo(ComPtr<IQERangeInfoNode> criteria);

  Outcome afterSingleFailure(const WantedKey& key);
  bool columnCannotHold(const WantedKey& key);
  bool sourceFinds(const WantedKey& key);

  const SessionLink session_;
  RowSource& source_;
  const KeyColumns& columns_;
  FetchedRows& fetched_;
  JoinPace& pace_;
  const std::size_t memoryLimit_;
  KeyAnswers answers_;
  std::optional<StoredRows> answeredRows_;  // until all rows are fetched
  Restriction restriction_ = Restriction::Exact;
  bool singleLookUpFailed_ = false;
};

}  // namespace tv
