// What a host is told when a file can't be written.

#include <fcntl.h>
#include <gtest/gtest.h>
#include <tvplatform/text.h>
#include <unistd.h>

#include "archive/endpoints.h"
#include "archive/spool.h"
#include "core/errors.h"
#include "core/messages.h"
#include "core/texts.h"
#include "no_room.h"
#include "temporary_directory.h"

namespace tv {
namespace {

using Failure = std::pair<HRESULT, std::string>;

// Gives the code and the finished message, with its arguments filled in, as UTF-8. A call that
// doesn't throw gives S_OK and an empty text.
Failure failureOf(auto call) {
  try {
    call();
    return {S_OK, ""};
  } catch (const QEException& exception) {
    std::u16string text = loadMessage(exception.messageId());
    SubstituteMessageArguments(text, exception.arguments());
    return {exception.result(), toUtf8(text)};
  }
}

// More than the limit of 10 that the spools below are given, so they have to use a file.
const std::vector<std::byte> someBytes(100);

TEST(FileFailures, AFullDiskIsGivenAsTheReason) {
  // On Linux, each write to /dev/full fails for lack of room.
  EXPECT_EQ(failureOf([] { FileSink(u"/dev/full").write(someBytes); }),
            Failure(QE_E_FILE_WRITE,
                    "An error occured while writing to the file '/dev/full'. There is no room for it on its disk."));
}

TEST(FileFailures, ATemporaryFileIsKnownByItsFolder) {
  const TemporaryDirectory directory;
  EXPECT_EQ(failureOf([&] {
              // Made only after the folder exists, and gone when the lambda ends.
              const NoRoom noRoom;
              Spool(directory.path(), 10).write(someBytes);
            }),
            Failure(QE_E_FILE_WRITE, "There is no room for a temporary file in the folder '" +
                                         directory.path().string() + "'. Make room on its disk."));
  EXPECT_EQ(failureOf([] { Spool("/missing", 10).write(someBytes); }),
            Failure(QE_E_FILE_CREATE,
                    "A temporary file can't be kept in the folder '/missing'. Check that it exists, and that you may "
                    "write to it."));
}

TEST(FileFailures, ClosingHasAResultOfItsOwn) {
  // Opens and closes a file to learn the lowest free descriptor. The system gives that number to
  // the next file opened, so the sink gets it, and no other file may be opened between.
  const int nextDescriptor = FileDescriptor(open("/dev/null", O_RDONLY | O_CLOEXEC)).get();
  FileSink sink(u"/dev/null");
  // Closes the file behind the sink's back, so that closing it in finish fails.
  ASSERT_EQ(close(nextDescriptor), 0);
  EXPECT_EQ(failureOf([&] { sink.finish(); }),
            Failure(failureCode(0x80049104), "An error occured accessing file '/dev/null'."));
}

}  // namespace
}  // namespace tv
