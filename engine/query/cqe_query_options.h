/*
 * Holds the settings that a host gives for running a query, along with the object for its SQL
 * changes. Setters store values without acting on them, and whoever holds the same object sees a
 * change at once.
 */
#pragma once

#include <tvqe/query.h>

#include "query/cqe_query_modifications.h"

namespace tv {

// Several query infos may share one.
class CQEQueryOptions final : public EngineObject<IQEQueryOptions, Persistent> {
 public:
  // The base comes first, so sessionLink() is ready for the modifications although the argument
  // has been moved from by then. They exist from the start, which spares their getter a null case.
  explicit CQEQueryOptions(SessionLink session)
      : EngineObject(std::move(session)), modifications_(make<CQEQueryModifications>(sessionLink())) {}

  HRESULT get_CaseSensitive(VARIANT_BOOL* value) override { return getter(value, caseSensitive_); }
  // Like the other flags here, true for any value but zero, so 1 works as well as VARIANT_TRUE.
  HRESULT put_CaseSensitive(VARIANT_BOOL value) override { return setter(caseSensitive_, value != VARIANT_FALSE); }
  // There is no setter: hosts change the texts in the object returned, and the change holds for
  // each query info that shares these options.
  HRESULT get_SQLModifications(IQEQueryModifications** value) override { return getter(value, modifications_); }
  HRESULT get_UseIndexForSpeed(VARIANT_BOOL* value) override { return getter(value, useIndexForSpeed_); }
  HRESULT put_UseIndexForSpeed(VARIANT_BOOL value) override {
    return setter(useIndexForSpeed_, value != VARIANT_FALSE);
  }
  HRESULT get_MaxRecordsToRead(std::uint32_t* value) override { return getter(value, maxRecordsToRead_); }
  // Taken as given, zero included, which is also the initial value.
  HRESULT put_MaxRecordsToRead(std::uint32_t value) override { return setter(maxRecordsToRead_, value); }
  HRESULT get_UseRobustPlan(VARIANT_BOOL* value) override { return getter(value, useRobustPlan_); }
  HRESULT put_UseRobustPlan(VARIANT_BOOL value) override { return setter(useRobustPlan_, value != VARIANT_FALSE); }
  HRESULT get_MaintainPre9Behaviour(VARIANT_BOOL* value) override { return getter(value, maintainPre9Behaviour_); }
  HRESULT put_MaintainPre9Behaviour(VARIANT_BOOL value) override {
    return setter(maintainPre9Behaviour_, value != VARIANT_FALSE);
  }
  HRESULT get_LinkOrderingEnforced(VARIANT_BOOL* value) override { return getter(value, linkOrderingEnforced_); }
  HRESULT put_LinkOrderingEnforced(VARIANT_BOOL value) override {
    return setter(linkOrderingEnforced_, value != VARIANT_FALSE);
  }

  // ---- Saving, defined in saving/ ----
  RecordKind recordKind() const override;
  void keep(SavedRecord& record) override;

 private:
  ComPtr<CQEQueryModifications> modifications_;
  bool caseSensitive_ = false;
  bool useIndexForSpeed_ = false;
  std::uint32_t maxRecordsToRead_ = 0;
  bool useRobustPlan_ = false;
  bool maintainPre9Behaviour_ = false;
  bool linkOrderingEnforced_ = false;
};

}  // namespace tv
