/*
 * Connects the host's choice of place and format with the writers and readers of archives. Saving
 * opens the target, lets a callback write the content, finishes the sink and, for memory, hands
 * the result over last. Binary archives go through a spool and then the layers; XML goes straight
 * to the sink unless that is a host's stream. Loading builds the opposite chain, from the source
 * through the layers to a reader. Failures are thrown, and memory then gets nothing.
 */
#include "archive/saved_data.h"

#include <tvplatform/files.h>
#include <tvqe/results.h>

#include "archive/endpoints.h"
#include "archive/layers.h"
#include "archive/tslv_archive.h"
#include "archive/xml_archive.h"
#include "core/errors.h"
#include "core/messages.h"
#include "core/variants.h"

namespace tv {
namespace {

// A file name goes before a stream and a stream before memory; what else is given is ignored.
std::unique_ptr<ByteSink> openTarget(const SaveTarget& target) {
  if (!target.fileName.empty()) return std::make_unique<FileSink>(target.fileName, target.keepsExistingFile);
  if (target.stream) return std::make_unique<StreamSink>(target.stream);
  if (target.memory) return std::make_unique<MemorySink>();
  throw QEException(QE_E_NO_DESTINATION, message::noDestination);
}

Spool makeSpool(std::u16string_view directory) {
  return Spool(toNativePath(directory.empty() ? temporaryDirectory() : directory));
}

// Does nothing for files and streams. Call it after the sink is finished, so that the host's
// variable is set only on success.
void handOver(const SaveTarget& target, const ByteSink& sink, Variant (*valueOf)(const std::vector<std::byte>&)) {
  if (const auto* memory = dynamic_cast<const MemorySink*>(&sink)) *target.memory = valueOf(memory->bytes).detach();
}

Variant arrayOf(const std::vector<std::byte>& bytes) {
  return BytesToVariant({reinterpret_cast<const std::uint8_t*>(bytes.data()), bytes.size()});
}

Variant textOf(const std::vector<std::byte>& utf16) {
  // Nothing written gives an empty variant, not a text of length zero.
  if (utf16.empty()) return {};
  // Two bytes make one char16_t: 10 bytes are a text of 5.
  return Variant(std::u16string_view(reinterpret_cast<const char16_t*>(utf16.data()), utf16.size() / 2));
}

std::unique_ptr<ByteSource> openSource(const SaveSource& source, bool isXml) {
  if (!source.fileName.empty()) try {
      return std::make_unique<FileSource>(source.fileName);
    } catch (const QEException&) {
      if (!isXml) throw;
      // A host that loads XML gets this one result for whatever kept the file from being opened.
      throw QEException(QE_E_XML_NOT_LOADED, message::xmlNotLoaded);
    }
  if (source.stream) return std::make_unique<StreamSource>(source.stream);
  // An array is accepted for binary archives only, so for XML it counts as no source at all.
  if (!source.bytes || isXml) throw QEException(QE_E_NO_SOURCE, message::noSource);
  VARTYPE type = VT_EMPTY;
  const std::int32_t count = SafeArrayGetElementCount(source.bytes);
  // The elements are read as single bytes below, so arrays of any other type are refused first.
  if (count < 0 || FAILED(SafeArrayGetVartype(source.bytes, &type)) || type != VT_UI1) throw QEException(E_INVALIDARG);
  const ArrayAccess<std::byte> bytes(source.bytes);
  // Copies the bytes, so the host's array needn't outlive this call.
  return std::make_unique<MemorySource>(std::vector<std::byte>(bytes.data(), bytes.data() + count));
}

}  // namespace

void saveXml(const SaveTarget& target, std::u16string_view tempDirectory,
             const std::function<void(XmlWriter&)>& writeContent) {
  // Opened before the content is written, so a missing or unusable target fails early.
  const std::unique_ptr<ByteSink> sink = openTarget(target);
  const bool isText = dynamic_cast<const MemorySink*>(sink.get());
  // A host's stream may change what is being saved, so it gets nothing before all is written.
  const bool isHosts = dynamic_cast<const StreamSink*>(sink.get());
  Spool spool = makeSpool(tempDirectory);
  // Text in memory becomes a variant of UTF-16 characters, while files and streams get UTF-8.
  XmlWriter writer(isHosts ? spool : *sink, isText ? XmlEncoding::utf16 : XmlEncoding::utf8);
  writeContent(writer);
  // Has to come before the copying, or what the writer still holds would be missing from the
  // spool.
  writer.flush();
  if (isHosts) spool.copyTo(*sink);
  sink->finish();
  handOver(target, *sink, textOf);
}

void saveArchive(QESaveFormatEnum format, const SaveTarget& target, std::u16string_view tempDirectory,
                 const std::function<void(RecordWriter&)>& writeContent) {
  if (format & QESaveFormat_Xml)
    return saveXml(target, tempDirectory, [&](XmlWriter& writer) {
      XmlArchiveWriter archive(writer);
      writeContent(archive);
    });
  const std::unique_ptr<ByteSink> sink = openTarget(target);
  // The header in front of compressed data states the full size, which is known only when the
  // whole archive is written.
  Spool spool = makeSpool(tempDirectory);
  TslvWriter archive(spool);
  writeContent(archive);
  const SaveLayers layers{.compress = (format & QESaveFormat_CompressData) != 0,
                          .encrypt = (format & QESaveFormat_EncryptData) != 0,
                          .base64 = (format & QESaveFormat_Base64Encode) != 0};
  // This also finishes the sink, so unlike saveXml() nothing here calls finish().
  writeLayers(spool, layers, *sink);
  handOver(target, *sink, arrayOf);
}

// The reader refers to the source, which is therefore a member too and, being declared first, is
// destroyed last.
LoadedArchive::LoadedArchive(QESaveFormatEnum format, const SaveSource& source) {
  const bool isXml = format & QESaveFormat_Xml;
  source_ = openSource(source, isXml);
  if (isXml) {
    reader_ = std::make_unique<XmlArchiveReader>(*source_);
    return;
  }
  // The opened source moves into the layers, which own it from here on. They find out by
  // themselves which forms the data has, so the other bits of the format aren't looked at.
  source_ = std::make_unique<LayeredSource>(std::move(source_));
  reader_ = std::make_unique<TslvReader>(*source_);
}

}  // namespace tv
