#pragma once

#include <cstdint>

// The type of a value: in the engine's interfaces and in every record exchanged with a driver.
enum QEValueTypeEnum : std::uint32_t {
  QEInt8sValue = 0,
  QEInt8uValue = 1,
  QEInt16sValue = 2,
  QEInt16uValue = 3,
  QEInt32sValue = 4,
  QEInt32uValue = 5,
  QENumberValue = 6,
  QECurrencyValue = 7,
  QEBooleanValue = 8,
  QEDateValue = 9,
  QETimeValue = 10,
  QEStringValue = 11,
  QEMemoValue = 13,
  QEBlobValue = 14,
  QEDatetimeValue = 15,
  QEDecimalValue = 16,
  QEInt64sValue = 17,
  QEInt64uValue = 18,
  QEPointerValue = 100,
  QEInterfacePtrValue = 101,
  QESameAsInputValue = 250,
  QEUnknownValue = 255,
};
