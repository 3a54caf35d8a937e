/*
 * Stores what a host wants changed in the FROM, WHERE and ORDER BY clauses of a query: for each a
 * prefix, a suffix and an override flag. The accessors just keep and return these values; they
 * neither check the texts nor build any SQL from them.
 */
#pragma once

#include <tvqe/query.h>

#include <string>

#include "core/object_base.h"
#include "core/persistent.h"

namespace tv {

// Only drivers read the texts.
class CQEQueryModifications final : public EngineObject<IQEQueryModifications, Persistent> {
 public:
  explicit CQEQueryModifications(SessionLink session) : EngineObject(std::move(session)) {}

  // The three groups of accessors differ in the clause they name and in nothing else. As the
  // clauses share one type, a mixed-up member would still compile.
  HRESULT get_FromPrefix(BSTR* text) override { return getter(text, from_.prefix); }
  HRESULT put_FromPrefix(BSTR text) override { return setter(from_.prefix, text); }
  HRESULT get_FromSuffix(BSTR* text) override { return getter(text, from_.suffix); }
  HRESULT put_FromSuffix(BSTR text) override { return setter(from_.suffix, text); }
  HRESULT get_OverrideFrom(VARIANT_BOOL* isOverridden) override { return getter(isOverridden, from_.isOverridden); }
  // Leaves prefix and suffix as they are, so a host may set the three values of a clause in any
  // order.
  HRESULT put_OverrideFrom(VARIANT_BOOL isOverridden) override {
    // Any value but zero counts as true: a host that passes 1 gets the same as with VARIANT_TRUE,
    // which is -1. What is kept is a bool, so the number itself is lost.
    return setter(from_.isOverridden, isOverridden != VARIANT_FALSE);
  }

  HRESULT get_WherePrefix(BSTR* text) override { return getter(text, where_.prefix); }
  HRESULT put_WherePrefix(BSTR text) override { return setter(where_.prefix, text); }
  HRESULT get_WhereSuffix(BSTR* text) override { return getter(text, where_.suffix); }
  HRESULT put_WhereSuffix(BSTR text) override { return setter(where_.suffix, text); }
  HRESULT get_OverrideWhere(VARIANT_BOOL* isOverridden) override { return getter(isOverridden, where_.isOverridden); }
  HRESULT put_OverrideWhere(VARIANT_BOOL isOverridden) override {
    return setter(where_.isOverridden, isOverridden != VARIANT_FALSE);
  }

  HRESULT get_OrderByPrefix(BSTR* text) override { return getter(text, orderBy_.prefix); }
  HRESULT put_OrderByPrefix(BSTR text) override { return setter(orderBy_.prefix, text); }
  HRESULT get_OrderBySuffix(BSTR* text) override { return getter(text, orderBy_.suffix); }
  HRESULT put_OrderBySuffix(BSTR text) override { return setter(orderBy_.suffix, text); }
  HRESULT get_OverrideOrderBy(VARIANT_BOOL* isOverridden) override {
    return getter(isOverridden, orderBy_.isOverridden);
  }
  HRESULT put_OverrideOrderBy(VARIANT_BOOL isOverridden) override {
    return setter(orderBy_.isOverridden, isOverridden != VARIANT_FALSE);
  }

  // ---- Saving, defined in saving/ ----
  RecordKind recordKind() const override;
  void keep(SavedRecord& record) override;

 private:
  // Starts with empty texts and no override, so a clause that the host never touched can't be told
  // from one that it set back to these values.
  struct Clause {
    std::u16string prefix;
    std::u16string suffix;
    bool isOverridden = false;
  };

  Clause from_;
  Clause where_;
  Clause orderBy_;
};

}  // namespace tv
