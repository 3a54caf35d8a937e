#pragma once

#include <tvqe/joins.h>
#include <tvqe/repository.h>

#include <optional>
#include <string>
#include <unordered_map>
#include <vector>

#include "semlar_view/repository_calls.h"

namespace tv {

class CQESession;
class CQETable;
class SemlarViewSource;
struct ViewField;

// What stands for a view's field where its data lies.
struct TranslatedField {
  std::vector<ComPtr<IQEField>> fields{};     // one, or those that the formula uses
  ComPtr<IFormulaFieldDefinition> formula{};  // only for a field that no source computes
};

// What a view's fields and joins are on its data connections. The repository is asked once for each, until other
// connections take the place of these.
class ViewTranslation {
 public:
  explicit ViewTranslation(SemlarViewSource& view) : view_(view) {}

  // Nothing when the view doesn't define the field.
  std::optional<TranslatedField> translate(const ViewField& field);
  const std::vector<ComPtr<IQELink>>& links();

 private:
  void forgetFormerConnections();
  TranslatedField translate(const RepositoryCalls& calls, ComPtr<IFieldDefinition> definition);
  ComPtr<IQEField> findDataField(const RepositoryCalls& calls, const ComPtr<IFieldDefinition>& definition);
  CQETable* findTableOf(const RepositoryCalls& calls, const ComPtr<IFieldDefinition>& definition);
  ComPtr<IQEField> makeExpression(const RepositoryCalls& calls, const ComPtr<IFormulaFieldDefinition>& formula) const;
  std::vector<ComPtr<IQELink>> readLinks(const RepositoryCalls& calls);

  SemlarViewSource& view_;
  std::uint32_t buildNumber_ = 0;
  std::unordered_map<std::u16string, std::optional<TranslatedField>> fields_;  // by the fields' ids
  std::unordered_map<std::u16string, ComPtr<IQEField>> dataFields_;            // by the definitions' ids
  std::unordered_map<std::u16string, CQETable*> tables_;                       // by the repository's ids
  std::optional<std::vector<ComPtr<IQELink>>> links_;
};

// Of a field of any query: nothing for one that needs no translation. No source summarizes what it doesn't compute:
// such a summary comes as the field below it.
std::optional<TranslatedField> translateViewField(CQESession& session, IQEField* field);

}  // namespace tv
