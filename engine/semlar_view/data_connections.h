#pragma once

#include <tvplatform/text.h>
#include <tvqe/repository.h>

#include <optional>
#include <string>
#include <unordered_map>
#include <vector>

#include "semlar_view/repository_calls.h"
#include "session/cqe_connection.h"
#include "session/tables/cqe_table.h"

namespace tv {

class SemlarViewSource;

// The data connections of a view as ordinary connections of the engine, with the view's tables on them. They are made
// closed; whoever needs one opens it.
class DataConnections {
 public:
  explicit DataConnections(SemlarViewSource& source);

  // Makes them unless they are up to date. A failure leaves those that are there.
  void build();
  // Some of them may lead elsewhere now.
  void parameterValuesChanged() { isUpToDate_ = isUpToDate_ && !areDynamic_; }
  // To the repository: its rights and descriptions may be others.
  void logonChanged() { isUpToDate_ = false; }
  // Does nothing with one that is open. The logon that the repository keeps is read each time.
  HRESULT open(IQEConnection& connection);
  void openAll();
  // A default value that was tried and refused must never pass for a parameter's current one. Removes those that the
  // repository failed to remove at the time, also for the session's other connections to this view, or throws.
  void withdrawRefusedValues(const RepositoryCalls& calls);

  // Both lists stay the same objects for as long as the view.
  const ComPtr<CQEConnections>& all() const { return all_; }
  // Those that the host logs on to.
  const ComPtr<CQEConnections>& children() const { return children_; }
  // By the repository's id of the data connection; null for none.
  CQEConnection* find(const std::u16string& cuid) const { return findIn(byCuid_, cuid); }
  // In the order in which they were made.
  const std::vector<ComPtr<CQETable>>& tables() const { return tables_; }
  // The first of the alias, which formulas may write in any case; null for none.
  CQETable* findTable(const std::u16string& alias) const { return findIn(byAlias_, alias); }
  CQETable* findTableOfFormula(std::u16string_view alias) const { return findIn(byFoldedAlias_, toLower(alias)); }
  // Differs from what it was when other objects took the place of these.
  std::uint32_t buildNumber() const { return buildNumber_; }

  // Whose rights count; nothing when the repository can't tell.
  std::optional<std::int32_t> currentUser(const RepositoryCalls& calls) const;

 private:
  // A data connection with those of the view's tables that lie on it.
  struct Group {
    std::u16string cuid;
    ComPtr<IRepositoryDataConnection> dataConnection;
    std::vector<ComPtr<IRepositoryTable>> tables;
  };
  struct Made {
    std::u16string cuid;
    ComPtr<CQEConnection> connection;
    bool isChild;
    ComPtr<IRepositoryDataConnection> storedLogon;  // null when the repository keeps none for the user
  };

  template <class Object>
  using Index = std::unordered_map<std::u16string, Object*>;
  template <class Object>
  static Object* findIn(const Index<Object>& index, const std::u16string& name) {
    const auto found = index.find(name);
    return found == index.end() ? nullptr : found->second;
  }

  std::vector<Group> groupTables(const RepositoryCalls& calls, const ComPtr<IViewTableModel>& model) const;
  Made makeConnection(const RepositoryCalls& calls, const Group& group, std::optional<std::int32_t> userId);
  void chooseParameterValues(const RepositoryCalls& calls, const ComPtr<IDynamicDataConnection>& connection);

  SemlarViewSource& source_;
  const ComPtr<CQEConnections> all_;
  const ComPtr<CQEConnections> children_;
  Index<CQEConnection> byCuid_;
  std::vector<ComPtr<CQETable>> tables_;
  Index<CQETable> byAlias_;
  Index<CQETable> byFoldedAlias_;
  // The latest child of each data connection: hosts needn't log on again to the one that takes its place.
  std::unordered_map<std::u16string, ComPtr<CQEConnection>> loggedOn_;
  std::optional<std::int32_t> user_;  // for whom they were made
  std::unordered_map<IQEConnection*, ComPtr<IRepositoryDataConnection>> storedLogons_;
  ComPtr<IParameterValueCollection> refusedValues_;  // a parameter's current values, while they hold a refused one
  bool areDynamic_ = false;
  bool isUpToDate_ = false;
  std::uint32_t buildNumber_ = 0;
};

}  // namespace tv
