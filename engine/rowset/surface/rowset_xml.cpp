/*
 * Writes a rowset, and on request its child rowsets, as an XML document with a schema, data or
 * both. The generator first describes the tree of rowsets, giving each rowset and column its
 * element name, and then uses this one description for the schema and the rows. Rows are written
 * by moving the rowsets themselves, children inside each row of their parent, so the current rows
 * change.
 */
#include "rowset/surface/rowset_xml.h"

#include <tvplatform/text.h>
#include <tvqe/results.h>

#include "archive/xml_text.h"
#include "archive/xml_writer.h"
#include "core/messages.h"
#include "core/variants.h"
#include "rowset/surface/cqe_rowset_columns.h"
#include "rowset/surface/field_value.h"
#include "rowset/surface/rowset_walk.h"

namespace tv {
namespace {

// Numbers of message strings, loaded through the rowset: the root element's name, and the name for
// a rowset that has none.
constexpr std::uint32_t rootName = 190;
constexpr std::uint32_t defaultRowsetName = 195;

// A source may keep values of any type in a column. What isn't of its type is shown as it is.
std::u16string textOf(QEValueTypeEnum type, const Variant& value) {
  try {
    return ValueToText(type, value);
  } catch (const QEException&) {
    return VariantToText(value);
  }
}

class RowsetXmlGenerator final : public XmlDocumentGenerator {
 public:
  RowsetXmlGenerator(CQERowset& rowset, QEEncapsulateRowsetOptionEnum parts, std::int32_t maximumRows,
                     XmlWriter& writer)
      : XmlDocumentGenerator(writer), rowset_(rowset), parts_(parts), maximumRows_(maximumRows) {}

 private:
  // The column is a plain pointer; columnObjects in Rowset keeps it alive.
  struct Column {
    CQERowsetColumn* column;
    QEValueTypeEnum type;
    std::u16string name;
  };
  // Each rowset and each of its columns has an element name of its own in the document.
  struct Rowset {
    ComPtr<CQERowset> rowset;
    std::u16string name;
    ComPtr<CQERowsetColumns> columnObjects;
    std::vector<Column> columns;
    std::vector<Rowset> children;
  };

  // Goes depth first: a rowset gets its tag name before its columns, and these before its
  // children.
  Rowset describe(ComPtr<CQERowset> rowset) {
    Rowset found;
    found.name = ask(rowset.get(), &IQERowset::get_Name);
    found.columnObjects = rowset->columns();
    if (found.name.empty()) found.name = rowset->loadMessageString(defaultRowsetName);
    found.name = writer_.MakeValidTagName(found.name);
    for (std::size_t i = 0; i < found.columnObjects->size(); ++i) {
      CQERowsetColumn& column = found.columnObjects->column(i);
      // Takes typeOfValues rather than the field's data type, so the schema declares averages of
      // whole numbers with a fraction.
      found.columns.push_back(
          {&column, typeOfValues(column.field()), writer_.MakeValidTagName(ask(&column.field(), &IQEField::get_Name))});
    }
    if (parts_ & QEEncapsulateRowset_IncludeChildRowsets)
      for (const auto& child : itemsOf<IQERowset>(ask(rowset.get(), &IQERowset::get_ChildRowsets).get())) {
        auto own = engineObject<CQERowset>(child.get());
        // The rows are walked through the engine's own class, so a child of another implementation
        // can't be written.
        if (!own) throw QEException(E_INVALIDARG);
        found.children.push_back(describe(std::move(own)));
      }
    // Moved only now, because the lines above still use the pointer.
    found.rowset = std::move(rowset);
    return found;
  }
  // The names follow that of the root element.
  const Rowset& root() {
    // Described on first use, not in the constructor, and then kept: asking for tag names again
    // could give the data other names than the schema.
    if (!root_.rowset) root_ = describe(ComPtr<CQERowset>(&rowset_));
    return root_;
  }

  void writeSchemaContent() override { writeSchema(root(), true); }
  void writeData() override { writeRows(root(), true); }

  void writeSchema(const Rowset& rowset, bool isRoot) {
    constexpr std::u16string_view element = u"xsd:element", complexType = u"xsd:complexType",
                                  sequence = u"xsd:sequence";
    if (isRoot) writer_.BeginElement(element, {{u"name", rowset.name}});
    // The root's type is anonymous inside its element. Each child's is a named type that follows
    // after the root element has been closed.
    writer_.BeginElement(complexType, isRoot ? XmlAttributes() : XmlAttributes{{u"name", rowset.name}});
    writer_.BeginElement(sequence);
    for (const Column& column : rowset.columns)
      writer_.BeginElement(element,
                           {{u"name", column.name},
                            {u"minOccurs", u"0"},
                            {u"type", u"xsd:" + std::u16string(GetXsdTypeName(column.type))}},
                           true);
    writer_.EndElement(sequence);
    if (parts_ & QEEncapsulateRowset_IncludeRowNumbers)
      writer_.BeginElement(u"xsd:attribute", {{u"name", u"rowNumber"}, {u"type", u"xsd:unsignedInt"}}, true);
    writer_.EndElement(complexType);
    if (isRoot) writer_.EndElement(element);
    for (const Rowset& child : rowset.children) writeSchema(child, false);
  }

  void writeRows(const Rowset& rowset, bool isRoot) {
    // Each level has its own walk, which blocks the host from moving that rowset until its rows
    // are written.
    RowsetWalk walk(*rowset.rowset.get());
    const HRESULT result = walk.move(QEMoveFirst);
    // Only the root has to have a first row. A child without rows is normal: the loop below then
    // writes nothing.
    if (FAILED(result) && isRoot) throw QEException(result, message::rowsetIsEmpty);
    for (std::int64_t number = 1; rowset.rowset->isOnRow(); ++number) {
      // With a maximum of 2, rows 1 and 2 are written and the walk ends on row 3. Zero or less
      // means no limit, and children are never cut.
      if (isRoot && maximumRows_ > 0 && number > maximumRows_) return;
      writeRow(rowset, number);
      walk.move(QEMoveNext);
    }
  }

  void writeRow(const Rowset& rowset, std::int64_t number) {
    XmlAttributes attributes;
    if (parts_ & QEEncapsulateRowset_IncludeRowNumbers) attributes.push_back({u"rowNumber", toText(number)});
    writer_.BeginElement(rowset.name, attributes);
    for (const Column& column : rowset.columns) {
      const Variant& value = column.column->valueForHosts();
      // A null is shown by leaving the element out, which the schema allows with minOccurs 0.
      if (VariantIsNull(value)) continue;
      writer_.WriteElement(column.name, ReadableXmlText(textOf(column.type, value)));
    }
    // Must come before the parent moves on, as the children show the rows of its current row.
    // Their numbers start again at 1.
    for (const Rowset& child : rowset.children) writeRows(child, false);
    writer_.EndElement(rowset.name);
  }

  CQERowset& rowset_;
  const QEEncapsulateRowsetOptionEnum parts_;
  const std::int32_t maximumRows_;
  Rowset root_;
};

}  // namespace

void WriteRowsetXml(CQERowset& rowset, QEEncapsulateRowsetOptionEnum parts, std::int32_t maximumRows,
                    XmlWriter& writer) {
  // The generator lives for this one call, so the references it holds to the rowset and the writer
  // stay valid.
  RowsetXmlGenerator(rowset, parts, maximumRows, writer)
      .generate(rowset.loadMessageString(rootName), parts & QEEncapsulateRowset_IncludeSchema,
                parts & QEEncapsulateRowset_IncludeData);
}

}  // namespace tv
