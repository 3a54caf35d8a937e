#pragma once

#include <tvplatform/values.h>
#include <tvqe/parameters.h>

#include <string>

#include "core/session_link.h"
#include "driverkit/records.h"

namespace tv {

// All that a parameter tells of itself.
struct ParameterDescription {
  std::u16string id{};
  std::u16string name{};
  std::u16string description{};
  QEParameterDirectionEnum direction = QEUnknownParameterDirection;
  QEValueTypeEnum type = QEUnknownValue;
  std::int32_t size = 0;
  std::int32_t attributes = 0;
  std::int32_t precision = 0;
  bool isNullable = true;
  bool allowsMultipleValues = false;
  bool allowsRanges = false;
  bool allowsDiscreteValues = false;
  bool isPartOfGroup = false;
  std::uint16_t groupNumber = 0;
  bool isMutuallyExclusiveGroup = false;
  bool isRadioButton = false;
  bool isCheckBox = false;
  Variant defaultValue{};  // a single one, a list or a range object

  // For those who ask a user for the value; drivers don't know of it.
  Variant defaultValueDescriptions{};
  std::int32_t promptingTime = QEParameterSchemaFetchingPrompting;
  Variant minimumValue{};
  Variant maximumValue{};
  std::u16string editMask{};
  bool allowsCustomValues = true;
  QEParameterSortOrderEnum sortOrder = QEParameterSortOrderNoSort;
  QEParameterSortMethodEnum sortMethod = QEParameterSortMethodBasedOnValue;
  QEParameterDefaultValueDisplayTypeEnum displayType = QEParameterDefaultValueDisplayTypeDescriptionAndValue;

  bool operator==(const ParameterDescription& other) const;
};

ParameterDescription describe(IQEParameter* parameter);
ParameterDescription describe(const DbParameterInfo& record, const SessionRef& session);

// A default value that can't be converted is left out.
Owned<DbParameterInfo> ParameterToDbParameterInfo(IQEParameter* parameter, const SessionRef& session);
// The value as a parameter keeps it: a copy that nobody else changes; empty when no driver could take it.
Variant copyDefaultValue(const VARIANT& value, const SessionRef& session);

}  // namespace tv
