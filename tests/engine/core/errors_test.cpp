/*
 * Tests how failures from the engine, a driver or the repository become a result code, the
 * session's latest errors and the thread's COM error information. The reporting functions return
 * the code for the caller to pass on, and replace the latest errors only when there is something
 * to report. The fixture's reference names the session that receives them.
 */
#include "core/errors.h"

#include <thread>

#include "core/cqe_errors.h"
#include "driverkit/records.h"
#include "engine/session/session_fixture.h"

namespace tv {
namespace {

struct Errors : SessionTest {
  SessionRef ref{session.get()};
};

TEST_F(Errors, FailureIsTheSessionsLatestErrorAndTheThreadsErrorInformation) {
  EXPECT_EQ(ReportError(ref, QE_E_READ_ONLY, 126, {u"amount"}), QE_E_READ_ONLY);
  const std::u16string text = u"This object or one with the name 'amount' already exists in the collection.";
  EXPECT_EQ(errorCount(), 1);
  EXPECT_EQ(errorText(), text);

  ComPtr<IErrorInfo> info;
  ASSERT_EQ(GetErrorInfo(0, info.put()), S_OK);
  Bstr description;
  EXPECT_EQ(info->GetDescription(description.put()), S_OK);
  EXPECT_EQ(description.view(), text);
  // Reading the error information also takes it off the thread, so a second read finds none.
  EXPECT_EQ(GetErrorInfo(0, info.put()), S_FALSE);
}

TEST_F(Errors, OnlyFailuresWithAMessageOrAReportOfTheirOwnReplaceTheLatestOne) {
  ReportError(ref, QE_E_CANNOT_REMOVE, 181);
  const auto before = session->lastError();
  // A success code reports nothing even with a message id, and neither does an exception without a
  // message or a driver status without an error. A plain E_POINTER, by contrast, replaces the
  // latest error with one that has no text.
  EXPECT_EQ(ReportError(ref, S_FALSE, 122), S_FALSE);
  EXPECT_EQ(ReportQEException(ref, QEException(E_FAIL)), E_FAIL);
  EXPECT_EQ(ReportDriverError(ref, DbErr_NoError, nullptr), S_OK);
  EXPECT_EQ(session->lastError(), before);
  EXPECT_EQ(ReportError(ref, E_POINTER), E_POINTER);
  EXPECT_EQ(errorCount(), 1);
  EXPECT_EQ(errorText(), u"");
  EXPECT_EQ(ReportError(ref, E_OUTOFMEMORY), E_OUTOFMEMORY);
  EXPECT_EQ(errorText(), u"There is not enough memory for this operation.");
}

TEST_F(Errors, DriverChainGivesOneErrorEach) {
  Owned<DbErrorInfo> chain;
  chain->status = 600;
  chain->message = newText(u"no such type");
  Owned<DbErrorInfo> second;
  second->status = DbErr_NotImplemented;
  second->message = newText(u"sorry");
  // The chain takes over the second record, so the local owner has to let go of it.
  chain->next = second.release();

  EXPECT_EQ(ReportDriverError(ref, 1003, chain.get()), failureCode(0x800D4003));
  ASSERT_EQ(errorCount(), 2);
  EXPECT_EQ(errorText(0), u"no such type");
  EXPECT_EQ(errorText(1), u"sorry");
  ComPtr<IQEError> error;
  HRESULT code = S_OK;
  session->lastError()->get_Item(1, error.put());
  error->get_ErrorCode(&code);
  // The second error's code comes from the status in its own record.
  EXPECT_EQ(code, E_NOTIMPL);
  EXPECT_EQ(MapDriverStatusToHResult(999), E_FAIL);
}

TEST_F(Errors, DriversTextCountsWithoutAStatus) {
  Owned<DbErrorInfo> error;
  error->message = newText(u"disk full");
  // The record has no status, so the code comes from the one passed beside it and the text from
  // the record.
  EXPECT_EQ(ReportDriverError(ref, DbErr_OutOfMemory, error), E_OUTOFMEMORY);
  EXPECT_EQ(errorText(), u"disk full");
}

TEST_F(Errors, RepositoryFailureTakesTheTextLeftOnTheThread) {
  SetErrorInfo(0, CQEErrors::create({}, E_FAIL, u"token expired").get());
  EXPECT_EQ(ErrorInfoToDriverStatus(ref, failureCode(0x80047003)), failureCode(0x80049302));
  EXPECT_EQ(errorText(), u"Invalid Tavrin Enterprise session:  - token expired");
  // This code has no translation and comes back as it was.
  EXPECT_EQ(ErrorInfoToDriverStatus(ref, failureCode(0x8004702A)), failureCode(0x8004702A));
}

TEST_F(Errors, ErrorOutlivesItsSession) {
  ReportError(ref, E_FAIL);
  const auto errors = session->lastError();
  ComPtr<IQESession> owner;
  EXPECT_EQ(errors->get_Session(owner.put()), S_OK);
  EXPECT_EQ(owner.get(), session.get());
  // Each of these references could keep the session alive, so all have to go. The errors hold
  // none, and then answer E_UNEXPECTED.
  owner.reset();
  ref = {};
  session.reset();
  EXPECT_EQ(errors->get_Session(owner.put()), E_UNEXPECTED);
  EXPECT_EQ(errors->get_Session(nullptr), E_POINTER);
}

TEST_F(Errors, ReportsFromSeveralThreadsDoNotGetInEachOthersWay) {
  std::vector<std::thread> threads;
  for (int i = 0; i < 4; ++i) {
    threads.emplace_back([this] {
      for (int round = 0; round < 500; ++round) {
        ReportError(ref, E_FAIL, 213);
        ComPtr<IQESession> owner;
        session->lastError()->get_Session(owner.put());
      }
    });
  }
  for (std::thread& thread : threads) thread.join();
  // All threads report the same message, so the result doesn't depend on which one comes last.
  EXPECT_EQ(errorText(), u"This operation is not valid for a closed rowset.");
}

}  // namespace
}  // namespace tv
