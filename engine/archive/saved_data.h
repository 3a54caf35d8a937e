#pragma once

#include <tvplatform/stream.h>
#include <tvqe/rowset.h>

#include <algorithm>
#include <functional>
#include <initializer_list>
#include <memory>

#include "archive/byte_streams.h"
#include "archive/record_archive.h"
#include "archive/xml_writer.h"
#include "core/errors.h"
#include "core/messages.h"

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
void saveXml(const SaveTarget& target, std::u16string_view tempDirectory,
             const std::function<void(XmlWriter&)>& writeContent);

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

// Calls the body and gives its result. Failures that say nothing but one of these results get the text.
template <class Body>
auto explainFailure(std::uint32_t messageId, std::initializer_list<HRESULT> results, const Body& body) {
  try {
    return body();
  } catch (const QEException& failure) {
    if (failure.messageId() != 0 || std::ranges::find(results, failure.result()) == results.end()) throw;
    throw QEException(failure.result(), messageId);
  } catch (const ResultError& failure) {
    throw QEException(failure.result(), messageId);
  }
}

// For what reads a saved archive: what fails for no other reason, fails since the data is damaged.
template <class Read>
auto readSavedData(const Read& read) {
  return explainFailure(message::damagedData, {E_UNEXPECTED, E_FAIL}, read);
}

}  // namespace tv
