/*
 * Translates the repository's field and parameter definitions into the engine's descriptions.
 * MetaDataFields puts field definitions on one table and remembers them by CUID, starting with the
 * fields that the table already has, so a definition offered twice leads to the same field.
 * Parameters are described by a function of their own that shares the reading of types and
 * attributes. The two treat failures differently: an unreadable field comes back as an empty
 * Field, while an unreadable parameter throws.
 */
#include "semlar_view/field_definitions.h"

#include "core/getters.h"
#include "core/report_objects.h"
#include "core/value_types.h"

namespace tv {

namespace {

constexpr char16_t databaseType[] = u"MetaDataDataDBFieldDataType";

// The repository's codes are the engine's. What the engine doesn't know reads as a text.
QEValueTypeEnum valueTypeOf(std::int32_t code) {
  const auto type = static_cast<QEValueTypeEnum>(code);
  // Known codes are the run up to QETimeValue, the run from QEMemoValue to QEInt64uValue and three
  // single values; a code outside them becomes QEStringValue.
  const bool isKnown = type <= QETimeValue || (type >= QEMemoValue && type <= QEInt64uValue) ||
                       type == QEPointerValue || type == QEInterfacePtrValue || type == QEUnknownValue;
  return isKnown ? type : QEStringValue;
}

// 0 when the setting can't be read.
template <class Definition>
std::int32_t attributesOf(const ComPtr<Definition>& definition) {
  ComPtr<IDefinitionProperties> properties;
  // A failure to hand out the properties throws, whereas null properties or a setting that can't
  // be read gives 0.
  ThrowIfFailed(definition->get_Properties(properties.put()));
  std::int32_t attributes = 0;
  return properties && SUCCEEDED(properties->GetInteger(Bstr(databaseType).get(), &attributes)) ? attributes : 0;
}

// Formulas that no database evaluates.
bool canBeProcessedOnServer(const ComPtr<IFieldDefinition>& definition) {
  // A reference is judged by the field that it points to, so base starts as the definition itself
  // and is replaced for a reference. One step is followed, not a chain.
  ComPtr<IFieldDefinition> base = definition;
  if (const auto reference = query<IFieldReference>(definition))
    ThrowIfFailed(reference->get_ReferencedField(base.put()));
  if (!base) throw QEException(E_FAIL);
  // What isn't a formula passes at once. A formula passes when its scope is evaluatedByDatabase.
  if (read(*base, &IFieldDefinition::get_Kind) != FieldDefinitionKind_Formula) return true;
  const auto formula = query<IFormulaFieldDefinition>(base);
  if (!formula) throw QEException(E_NOINTERFACE);
  return read(*formula, &IFormulaFieldDefinition::get_EvaluationScope, evaluatedByDatabase) == evaluatedByDatabase;
}

// Leaves the id empty, which MetaDataFields::add fills in. A QEException thrown in here ends there
// as an empty Field.
FieldDescription describe(const ComPtr<IFieldDefinition>& definition, bool isForHiddenTable) {
  FieldDescription field;
  field.canBeProcessedOnServer = canBeProcessedOnServer(definition);
  // Fields of the hidden table go by the name that GetFilterName tells, not by their plain one.
  if (isForHiddenTable) {
    Bstr name;
    ThrowIfFailed(definition->GetFilterName(0, name.put()));
    field.name = name.str();
  } else {
    field.name = read(*definition, &IFieldDefinition::get_Name);
  }
  field.type = valueTypeOf(read(*definition, &IFieldDefinition::get_ValueType));
  field.size = read(*definition, &IFieldDefinition::get_Size);
  field.description = read(*definition, &IFieldDefinition::get_Description);
  field.attributes = attributesOf(definition);
  return field;
}

// A null value object gives an empty Variant, so a parameter without a minimum or maximum is no
// error.
Variant valueOf(const ComPtr<IParameterValue>& value) {
  Variant read;
  if (value) ThrowIfFailed(value->get_Value(&read));
  return read;
}

struct DefaultValues {
  Variant values;
  Variant descriptions;
};

// Gives two arrays of equal length, in which a value and its description have the same index.
DefaultValues defaultValuesOf(const ComPtr<IParameterFieldDefinition>& definition) {
  ComPtr<IParameterValueCollection> items;
  if (FAILED(definition->get_DefaultValues(items.put())) || !items) throw QEException(E_FAIL);
  // A negative count must become 0 before the cast: -1 would turn into a huge unsigned size.
  const auto count = static_cast<std::size_t>(std::max(ask(items.get(), &IParameterValueCollection::get_Count), 0));
  SafeArray values(VT_VARIANT, count);
  SafeArray descriptions(VT_VARIANT, count);
  {
    // Both accesses end with this block, before the arrays are moved into the variants that are
    // returned.
    const ArrayAccess<VARIANT> valueAt(values.get());
    const ArrayAccess<VARIANT> descriptionAt(descriptions.get());
    for (std::size_t i = 0; i < count; ++i) {
      ComPtr<IUnknown> item;
      ThrowIfFailed(items->get_Item(static_cast<std::int32_t>(i), item.put()));
      // A null item leaves its slot empty without ending the loop. Of three items with the second
      // null, slots 0 and 2 are filled and both arrays still have three elements.
      if (!item) continue;
      if (const auto discrete = query<IDiscreteParameterValue>(item)) {
        discrete->get_Value(&valueAt[i]);
        // The slot takes over the content by detach; otherwise the temporary would free the text
        // that the array points to.
        descriptionAt[i] = Variant(read(*discrete, &IDiscreteParameterValue::get_Description)).detach();
      } else if (const auto fixed = query<IStaticParameterValue>(item)) {
        // Descriptions come from discrete values alone; here the slot in the other array stays
        // empty.
        fixed->get_Value(&valueAt[i]);
      } else if (const auto plain = query<IPlainParameterValue>(item)) {
        plain->get_Value(&valueAt[i]);
      } else {
        break;  // nothing else can be offered, nor what comes after it
      }
    }
  }
  return {Variant(std::move(values), VT_VARIANT), Variant(std::move(descriptions), VT_VARIANT)};
}

}  // namespace

MetaDataFields::MetaDataFields(RepositoryCalls calls, const ComPtr<CQETable>& table)
    : calls_(std::move(calls)),
      table_(table),
      isHiddenTable_(ask(table.get(), &IQETable::get_Name) == hiddenTableName) {
  // Fields that the table already has are entered first, so that add finds them instead of making
  // them again. Of several with one id, the first is kept.
  for (const auto& field : itemsOf<IQEField>(ask(table.get(), &IQETable::get_CurrentFields).get()))
    if (auto own = engineObject<CQEDatabaseField>(field.get())) byId_.try_emplace(own->description().id, own);
}

auto MetaDataFields::add(const ComPtr<IFieldDefinition>& definition) -> Field {
  const auto object = query<IRepositoryObject>(definition);
  // Read outside the try block, so that a failure reaches the caller and isn't mistaken for an
  // unreadable field.
  const std::u16string id = object ? calls_.get(object, &IRepositoryObject::get_CUID) : std::u16string();
  // isNew stays false here, by which callers tell a repeated definition from one that was just
  // added.
  if (const auto known = byId_.find(id); known != byId_.end()) return {known->second};
  try {
    FieldDescription field = describe(definition, isHiddenTable_);
    field.id = id;
    // The right side of the assignment runs first, so if addField throws, no null entry stays
    // behind under the id.
    return {byId_[id] = table_->addField(std::move(field)), true};
  } catch (const QEException&) {
    return {};
  }
}

ParameterDescription describe(const ComPtr<IParameterFieldDefinition>& definition, const SessionRef& session) {
  const auto has = [&](auto getter) { return ask(definition.get(), getter) != VARIANT_FALSE; };
  ParameterDescription parameter{.name = read(*definition, &IFieldDefinition::get_Name),
                                 .description = ask(definition.get(), &IFieldDefinition::get_Description),
                                 .direction = QEInputParameter,
                                 .type = valueTypeOf(ask(definition.get(), &IFieldDefinition::get_ValueType)),
                                 .size = ask(definition.get(), &IFieldDefinition::get_Size),
                                 .isNullable = has(&IParameterFieldDefinition::get_IsNullable),
                                 .allowsMultipleValues = has(&IParameterFieldDefinition::get_AllowsMultipleValues)};
  const auto kind = ask(definition.get(), &IParameterFieldDefinition::get_ValueKind, ParameterValueKind_Discrete);
  // ParameterValueKind_Both sets both flags and ParameterValueKind_Discrete only the second. A
  // kind that is none of the three leaves both false.
  parameter.allowsRanges = kind == ParameterValueKind_Ranges || kind == ParameterValueKind_Both;
  parameter.allowsDiscreteValues = kind == ParameterValueKind_Discrete || kind == ParameterValueKind_Both;

  DefaultValues defaults = defaultValuesOf(definition);
  parameter.defaultValue = copyDefaultValue(defaults.values, session);
  parameter.defaultValueDescriptions = std::move(defaults.descriptions);
  parameter.attributes = attributesOf(definition);

  const std::int32_t prompting = read(*definition, &IParameterFieldDefinition::get_PromptingKind, 4);
  // A kind from 1 to 3 means prompting while data is fetched: 2 gives
  // QEParameterDataFetchingPrompting, while 0 and 4 give QEParameterExternalUsage.
  parameter.promptingTime =
      prompting >= 1 && prompting <= 3 ? QEParameterDataFetchingPrompting : QEParameterExternalUsage;
  ComPtr<IParameterValue> limit;
  ThrowIfFailed(definition->get_MinimumValue(limit.put()));
  parameter.minimumValue = valueOf(limit);
  ThrowIfFailed(definition->get_MaximumValue(limit.put()));
  parameter.maximumValue = valueOf(limit);
  parameter.allowsCustomValues = read(*definition, &IParameterFieldDefinition::get_AllowsCustomValues) != VARIANT_FALSE;
  parameter.editMask = read(*definition, &IParameterFieldDefinition::get_EditMask);
  parameter.sortOrder =
      static_cast<QEParameterSortOrderEnum>(read(*definition, &IParameterFieldDefinition::get_DefaultValueSortOrder));
  parameter.sortMethod =
      static_cast<QEParameterSortMethodEnum>(read(*definition, &IParameterFieldDefinition::get_DefaultValueSortMethod));
  parameter.displayType = static_cast<QEParameterDefaultValueDisplayTypeEnum>(
      read(*definition, &IParameterFieldDefinition::get_DefaultValueDisplayType));
  return parameter;
}

}  // namespace tv
