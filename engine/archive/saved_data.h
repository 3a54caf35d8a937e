#pragma once

#include <tvplatform/stream.h>
#include <tvqe/rowset.h>

#include <functional>
#include <memory>

#include "archive/byte_streams.h"
#include "archive/record_archive.h"
#include "archive/xml_writer.h"
#include "core/errors.h"

// Saves one archive to a file, a stream or memory, in the form that a host asks for, and opens it again.
namespace tv {

// The first one given is taken.
struct SaveTarget {
  std::u16string fileName = {};
  IStream* stream = nullptr;
  VARIANT* memory = nullptr;       // gets a text for XML, else an array of bytes
  bool keepsExistingFile = false;  // to save is an error then
};

// XML is never compressed, encrypted or encoded. An existing file is replaced once all is written.
void saveArchive(QESaveFormatEnum format, const SaveTarget& target, std::u16string_view tempDirectory,
                 const std::function<void(RecordWriter&)>& writeContent);

// The same for any other XML.
void saveXml(const SaveTarget& target, const std::function<void(XmlWriter&)>& writeContent);

struct SaveSource {
  std::u16string fileName;
  IStream* stream = nullptr;
  SAFEARRAY* bytes = nullptr;  // no source of XML
};

// The format says only whether it is XML; the rest is found out from the data.
class LoadedArchive {
 public:
  LoadedArchive(QESaveFormatEnum format, const SaveSource& source);
  RecordReader& reader() { return *reader_; }

 private:
  std::unique_ptr<ByteSource> source_;
  std::unique_ptr<RecordReader> reader_;
};

// Calls what reads a saved archive, and gives its result. What fails for no other reason, fails since the data is
// damaged.
template <class Read>
auto readSavedData(const Read& read) {
  constexpr std::uint32_t damagedData = 1108;
  try {
    return read();
  } catch (const QEException& failure) {
    if (failure.messageId() != 0 || (failure.result() != E_UNEXPECTED && failure.result() != E_FAIL)) throw;
    throw QEException(failure.result(), damagedData);
  }
}

}  // namespace tv
