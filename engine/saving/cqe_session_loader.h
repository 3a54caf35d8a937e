#pragma once

#include <tvqe/saving.h>

#include <optional>

#include "saving/load_state.h"
#include "saving/saving_place.h"

namespace tv {

class CQESessionLoader final : public SavingPlace<IQESessionLoader> {
 public:
  explicit CQESessionLoader(SessionLink session) : SavingPlace(std::move(session)) {}

  HRESULT Load(QESaveFormatEnum format) override;
  HRESULT LoadFinished() override;
  HRESULT GetObjectForSaveID(std::int32_t saveId, IUnknown** object) override;
  HRESULT get_PersistedObjects(IQEObjects** objects) override;

 private:
  std::optional<LoadState> state_;  // of a load that succeeded, until the host is done with it
};

}  // namespace tv
