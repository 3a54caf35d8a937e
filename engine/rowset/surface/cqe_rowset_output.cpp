/*
 * Writes a rowset to a file, a stream or a variant, as an XML document with its own schema or
 * through the archive writer. Encapsulate, get_Xml and WriteXml only translate their arguments
 * into a SaveTarget and a set of parts; save does the work for all three. The rowset must be idle
 * and open.
 */
#include "core/variants.h"
#include "rowset/surface/rowset_walk.h"
#include "rowset/surface/rowset_xml.h"
#include "rowset/surface/saved_rows.h"
#include "session/cqe_session.h"

namespace tv {

void CQERowset::save(const SaveTarget& target, QESaveFormatEnum format, QEEncapsulateRowsetOptionEnum parts,
                     std::int32_t maximumRows) {
  requireIdle();
  requireOpen();
  constexpr int contents = QEEncapsulateRowset_IncludeSchema | QEEncapsulateRowset_IncludeData;
  // Parts that name neither schema nor data get both: IncludeChildRowsets alone becomes schema,
  // data and child rowsets.
  if (!(parts & contents)) parts = static_cast<QEEncapsulateRowsetOptionEnum>(parts | contents);
  const SessionRef session = this->session();
  const auto owner = session ? engineObject<CQESession>(session->sessionInterface()) : nullptr;
  const std::u16string tempDirectory = owner ? owner->temporaryPath() : std::u16string();
  // Both conditions are needed: XML without DynamicXmlSchema goes through the archive below.
  if ((format & QESaveFormat_Xml) && (parts & QEEncapsulateRowset_DynamicXmlSchema))
    return saveXml(target, tempDirectory,
                   [&](XmlWriter& writer) { WriteRowsetXml(*this, parts, maximumRows, writer); });

  saveArchive(format, target, tempDirectory, [&](RecordWriter& archive) {
    RowsetWalk walk(*this);
    // From before the first row this moves onto it; otherwise saving starts from where the rowset
    // stands.
    if (!isOnRow() && !isAt(Position::BehindLast)) walk.move(QEMoveNext);
    SaveRows(walk, parts, maximumRows, archive);
  });
}

HRESULT CQERowset::Encapsulate(VARIANT destination, QESaveFormatEnum format, std::int32_t maximumRows,
                               QEEncapsulateRowsetOptionEnum parts, VARIANT* data) {
  return method([&] {
    const auto stream = query<IStream>(VariantGetInterface(destination));
    const std::u16string fileName(VariantGetString(destination));
    const bool isToMemory = fileName.empty() && !stream;
    if (isToMemory && data) *data = {};
    save({.fileName = fileName, .stream = stream.get(), .memory = isToMemory ? data : nullptr}, format, parts,
         maximumRows);
  });
}

namespace {

// Both enums have the same bits.
QEEncapsulateRowsetOptionEnum partsOf(QERowsetXmlOptionEnum options) {
  // The mask drops unknown bits; the added DynamicXmlSchema makes save take its saveXml branch.
  constexpr int all = QERowsetXml_IncludeSchema | QERowsetXml_IncludeData | QERowsetXml_IncludeRowNumbers |
                      QERowsetXml_IncludeChildRowsets;
  return static_cast<QEEncapsulateRowsetOptionEnum>((options & all) | QEEncapsulateRowset_DynamicXmlSchema);
}

}  // namespace

HRESULT CQERowset::get_Xml(QERowsetXmlOptionEnum options, std::int32_t maximumRows, BSTR* xml) {
  if (!xml) return report(E_POINTER);
  *xml = nullptr;
  return method([&] {
    // save fills this through the memory target. Detaching it hands the string to the caller, who
    // must free it.
    Variant text;
    save({.memory = &text}, QESaveFormat_Xml, partsOf(options), maximumRows);
    *xml = text.detach().bstrVal;
  });
}

HRESULT CQERowset::WriteXml(BSTR fileName, VARIANT_BOOL overwriteExistingFile, QERowsetXmlOptionEnum options,
                            std::int32_t maximumRows) {
  if (view(fileName).empty()) return report(E_INVALIDARG);
  return method([&] {
    // Only VARIANT_FALSE keeps an existing file, so a host that passes 1 overwrites it.
    save({.fileName = std::u16string(view(fileName)), .keepsExistingFile = overwriteExistingFile == VARIANT_FALSE},
         QESaveFormat_Xml, partsOf(options), maximumRows);
  });
}

}  // namespace tv
