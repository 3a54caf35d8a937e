#pragma once

#include <tvqe/saving.h>

#include <optional>

#include "saving/save_state.h"
#include "saving/saving_place.h"

namespace tv {

class CQESessionSaver final : public SavingPlace<IQESessionSaver> {
 public:
  explicit CQESessionSaver(SessionLink session) : SavingPlace(std::move(session)) {}

  HRESULT Save(VARIANT objects, QESaveFormatEnum format, QESaveOptionEnum options) override;
  HRESULT SaveFinished() override;
  HRESULT GetSaveIDForObject(IUnknown* object, std::int32_t* saveId) override;

 private:
  std::optional<SaveState> state_;  // of the latest save, also of a failed one, until the host is done with it
};

}  // namespace tv
