/*
 * Checks what survives a trip through a save file, and what the saver and the loader refuse. Many
 * tests build objects in the test's session, send them through the fixture's file and find the
 * counterparts by save ID. Others write XML by hand, choose the IDs themselves and look them up
 * with loadedUnder(). SaveFinished() and LoadFinished() bound each run: before them IDs and loaded
 * objects can be asked for and a second run is refused, after them the reverse holds. Long chains,
 * cycles and damaged bytes have to end in a result or an error, not in a crash or an endless walk.
 */
#include <chrono>
#include <cstdlib>
#include <random>

#include "core/messages.h"
#include "core/tree_levels.h"
#include "core/variants.h"
#include "engine/archive/byte_stream.h"
#include "engine/saving/saving_fixture.h"
#include "session/tables/cqe_summary_field.h"

namespace tv {
namespace {

struct SessionSaver : SavingTest {
  // The parameter hides the fixture's method of the same name, hence this->.
  ComPtr<IQEField> fieldOf(const char16_t* table, const char16_t* name) {
    return item<IQEField>(ask(this->table(table).get(), &IQETable::get_Fields), Variant(name));
  }
  // A null field gives a summary of nothing, which the test of refused objects relies on.
  ComPtr<IQESummaryField> summaryOf(const ComPtr<IQEField>& field) {
    ComPtr<IQESummaryField> summary;
    session->CreateSummaryField(summary.put());
    summary->put_SummarizedField(field.get());
    return summary;
  }
  // Tests also use this to see what a load leaves behind: an empty list means that no loaded
  // connection is still in the session.
  static std::vector<std::u16string> serverNames(const ComPtr<CQESession>& session) {
    std::vector<std::u16string> names;
    for (const auto& connection : itemsOf<IQEConnection>(ask(session.get(), &IQESession::get_Connections).get()))
      names.push_back(ask(connection.get(), &IQEConnection::get_ServerName));
    return names;
  }
  static ComPtr<IQEConnection> connectionOf(const ComPtr<IQEField>& field) {
    const auto table = ask(query<IQEDatabaseField>(field).get(), &IQEDatabaseField::get_table);
    return ask(table.get(), &IQETable::get_Connection);
  }
  // A file as another version of the engine wrote it.
  HRESULT loadXml(std::string_view text) {
    // Starts from a fresh session, so that leftovers of an earlier load can't count as results.
    // The format stays at XML afterwards, also for later calls of save() and load() in the same
    // test.
    enterNewSession();
    std::ofstream(directory.path() / "saved") << text;
    format = QESaveFormat_Xml;
    return load();
  }
  template <class Interface>
  ComPtr<Interface> loadedUnder(std::int32_t id) {
    // Needs no original, unlike loaded(), because the ID is known from the text. The result is
    // null if nothing was loaded under the ID or if the object there lacks the interface.
    ComPtr<IUnknown> found;
    loader->GetObjectForSaveID(id, found.put());
    return query<Interface>(found);
  }
};

TEST_F(SessionSaver, QueriesGiveTheSameRowsAfterLoading) {
  require({fieldOf(u"Orders", u"City")});
  for (const auto savedFormat : {QESaveFormat_Tslv, QESaveFormat_Xml}) {
    format = savedFormat;
    // Drops the calls made while the query was built, so that the count below covers saving and
    // loading alone: neither may log on.
    driver->forgetCalls();
    const auto query = reloaded<IQEQueryInfo>(info);
    ASSERT_TRUE(query);
    EXPECT_EQ(driver->countCalls("DbLogon"), 0);
    loader->LoadFinished();  // the query keeps what it needs

    const auto field = item<IQEField>(ask(query.get(), &IQEQueryInfo::get_RequiredFields), Variant(0));
    const auto connection = connectionOf(field);
    // A loaded connection starts closed, whatever state the saved one was in. The host has to open
    // it before the query can run.
    EXPECT_EQ(ask(connection.get(), &IQEConnection::get_State, QEConnectionOpen), QEConnectionClosed);
    ASSERT_EQ(connection->Open(QEOpenConnection_Default), S_OK);
    ASSERT_EQ(query->OpenRowset(QEOpenRowset_Default, rowset.put()), S_OK);
    EXPECT_EQ(remainingRows(rowset.get()), (std::vector<Texts>{{u"Bern"}}));
  }
}

// ---- Which objects ----

TEST_F(SessionSaver, GivesObjectsHigherIdsThanWhatTheyReferTo) {
  const auto first = fieldOf(u"Orders", u"Id");
  const auto summary = summaryOf(first);
  require({ComPtr<IQEField>(summary)});
  // The saver numbers what an object refers to before the object itself. Here the session gets 1,
  // then come the connection, the field Id, its summary and, directly after that, the query. The
  // summary of City is second in the list, so City is first met after the query and gets a higher
  // ID than it.
  ASSERT_EQ(saveAll({info.get(), summaryOf(fieldOf(u"Orders", u"City")).get()}), S_OK);
  EXPECT_EQ(idOf(session->unknown()), 1);
  EXPECT_LT(idOf(connection.get()), idOf(first.get()));
  EXPECT_LT(idOf(first.get()), idOf(summary.get()));
  EXPECT_EQ(idOf(summary.get()) + 1, idOf(static_cast<IDispatch*>(info.get())));
  EXPECT_GT(idOf(fieldOf(u"Orders", u"City").get()), idOf(static_cast<IDispatch*>(info.get())));

  std::int32_t id = 0;
  // This field belongs to the same session, but nothing that was saved refers to it, which has an
  // error code of its own.
  EXPECT_EQ(saver->GetSaveIDForObject(fieldOf(u"Empty", u"Id").get(), &id), QE_E_OBJECT_NOT_SAVED);
  EXPECT_EQ(errorText(), loadMessage(message::objectNotSaved));
  EXPECT_EQ(saver->GetSaveIDForObject(rowset.get(), &id), E_POINTER);
  saver->SaveFinished();
  // Once the run is finished, even an object that had an ID is unknown, and the error is another
  // one than for an object that the run left out.
  EXPECT_EQ(saver->GetSaveIDForObject(first.get(), &id), E_FAIL);
}

TEST_F(SessionSaver, SavesTheConnectionsThatItIsGivenOnly) {
  const auto second = secondConnection();
  // Only has to exist while the other one is saved. If the saver wrote all connections of the
  // session, it would turn up in the list after loading.
  const auto third = secondConnection();
  second->put_ConnectionString(Bstr(u"Server=second").get());
  ASSERT_EQ(save(second), S_OK);
  enterNewSession();
  ComPtr<IQEConnection> existing;
  // Loading adds to what the session already holds and replaces nothing, so this connection must
  // still be listed, before the loaded one.
  otherSession->CreateConnection(existing.put());
  existing->put_ConnectionString(Bstr(u"Server=existing").get());
  ASSERT_EQ(load(), S_OK);
  EXPECT_EQ(serverNames(otherSession), (Names{u"existing", u"second"}));

  const auto objects = ask(loader.get(), &IQESessionLoader::get_PersistedObjects);
  ComPtr<IQEBase> object;
  ASSERT_EQ(objects->get_Item(0, object.put()), S_OK);
  // The session itself comes first among the loaded objects, in keeping with its save ID of 1.
  EXPECT_TRUE(isSameObject(object.get(), otherSession->unknown()));
  // Each call makes a new collection, so a host can keep one without sharing it with the loader.
  EXPECT_NE(ask(loader.get(), &IQESessionLoader::get_PersistedObjects), objects);
  objects->get_Item(1, object.put());
  // The collection taken above still refers to the loaded connection, so that one stays in the
  // session although the loader lets go of it.
  loader->LoadFinished();
  EXPECT_EQ(serverNames(otherSession), (Names{u"existing", u"second"}));
  object.reset();
  ComPtr<IQEObjects>(objects).reset();
}

TEST_F(SessionSaver, SavesOfATableWhatIsReferredToOrAll) {
  const auto orders = table(u"Orders");
  require({fieldOf(u"Orders", u"City")});
  // Makes a round trip with the given options and returns the names of the fields that the table
  // has afterwards. The table has to be offline, for its fields come from the file and not from
  // the driver.
  const auto fieldsAfter = [&](QESaveOptionEnum options) {
    EXPECT_TRUE(reloaded<IQEQueryInfo>(info, options));
    const auto loadedTable = loaded<IQETable>(orders);
    VARIANT_BOOL isOffline = VARIANT_FALSE;
    query<IQEPersist>(loadedTable)->get_IsOffline(&isOffline);
    EXPECT_EQ(isOffline, VARIANT_TRUE);
    return names(ask(loadedTable.get(), &IQETable::get_Fields));
  };
  // The query refers to City alone, so by default Id is left out. With complete table information
  // both are written, in the order of the table and not in that of their use.
  EXPECT_EQ(fieldsAfter(QESave_Default), (Names{u"City"}));
  EXPECT_EQ(fieldsAfter(QESave_CompleteTableInfo), (Names{u"Id", u"City"}));
}

// A query passes all of them, also those that it gives no value and that no host has asked for yet.
TEST_F(SessionSaver, SavesAllParametersOfAProcedure) {
  driver->tables[0].type = QETableType_StoredProc;
  for (const char16_t* name : {u"a", u"b"}) setText(driver->tables[0].parameters.emplace_back()->name, name);
  // The default options are enough here, though for the fields of a table they leave out what
  // nothing refers to.
  const auto procedure = reloaded<IQETable>(table(u"Orders"));
  EXPECT_EQ(names(ask(procedure.get(), &IQETable::get_Parameters)), (Names{u"a", u"b"}));
}

// Whichever connection comes first in the file, one expression stands before its table.
TEST_F(SessionSaver, KeepsExpressionsWhoseTablesHaveChangedTheirConnection) {
  const auto first = connection;
  const auto orders = table(u"Orders");
  const auto ofOrders = makeExpression({orders});
  connection = secondConnection();
  open();
  const auto empty = table(u"Empty");
  const auto ofEmpty = makeExpression({empty});
  // The tables change places: orders goes to the second connection while ofOrders stays with the
  // first, and empty goes to the first while ofEmpty stays with the second. Whichever connection
  // is read first thus holds an expression whose table is still to come, and the loader has to
  // join the two later.
  ASSERT_EQ(orders->ChangeConnection(connection.get()), S_OK);
  ASSERT_EQ(empty->ChangeConnection(first.get()), S_OK);
  require({ComPtr<IQEField>(ofOrders), ComPtr<IQEField>(ofEmpty)});
  for (const auto savedFormat : {QESaveFormat_Tslv, QESaveFormat_Xml}) {
    format = savedFormat;
    ASSERT_TRUE(reloaded<IQEQueryInfo>(info));
    for (const auto& [expression, table, owner] :
         {std::tuple(ofOrders, orders, first), std::tuple(ofEmpty, empty, connection)}) {
      const auto field = loaded<IQEExpressionField>(expression);
      EXPECT_EQ(itemsOf<IQETable>(ask(field.get(), &IQEExpressionField::get_Tables).get()),
                std::vector{loaded<IQETable>(table)});
      EXPECT_EQ(ask(field.get(), &IQEExpressionField::get_Connection), loaded<IQEConnection>(owner));
    }
  }

  // The loop ended with XML, so the file can be edited as text.
  std::string text = savedBytes();
  // The 7 is the length of the tag. Records of tables carry an id attribute, so the bare tag is
  // found at a reference, and the digits go in front of its number: 5 would become 9995. The whole
  // load has to fail then and leave no connection behind.
  text.insert(text.find("<Table>") + 7, "999");  // one that never comes
  EXPECT_EQ(loadXml(text), E_UNEXPECTED);
  EXPECT_EQ(serverNames(otherSession), Names{});
}

// After a table has followed its source, a query may still need a field that isn't there any more.
TEST_F(SessionSaver, KeepsFieldsThatTheirTableHasLost) {
  const auto orders = table(u"Orders");
  const auto city = fieldOf(u"Orders", u"City");
  require({city, fieldOf(u"Orders", u"Id")});
  // Takes away City, the last column. After the resync the table no longer lists the field, and
  // only the query's own reference leads the saver to it.
  driver->tables[0].columns.pop_back();
  QEChangeTypeEnum changes[4]{};
  ASSERT_EQ(orders->Resync(nullptr, &changes[0], &changes[1], &changes[2], &changes[3]), S_OK);
  for (const auto options : {QESave_Default, QESave_CompleteTableInfo}) {
    // Both options matter here: neither what is referred to nor the complete list of the table's
    // fields may make the saver miss City.
    const auto query = reloaded<IQEQueryInfo>(info, options);
    EXPECT_EQ(names(ask(query.get(), &IQEQueryInfo::get_RequiredFields)), (Names{u"City", u"Id"}));
  }
}

TEST_F(SessionSaver, KnowsItsIdsWhenAnotherOneSavesTheSameObjects) {
  const auto city = fieldOf(u"Orders", u"City");
  ASSERT_EQ(save(table(u"Orders"), QESave_CompleteTableInfo), S_OK);
  const std::int32_t first = idOf(city.get());
  {
    // save() and idOf() work with the member, so the second saver takes its place for this block.
    // The exchange also empties the member before put() fills it.
    const auto other = std::exchange(saver, nullptr);
    session->CreateSessionSaver(saver.put());
    saver->put_FileName(Bstr(file).get());
    ASSERT_EQ(save(city), S_OK);
    // Id isn't written this time, so City gets another number than in the complete table.
    EXPECT_NE(idOf(city.get()), first);
    saver = other;
  }
  // IDs belong to a saver and its run. Were they kept in the object alone, the second save would
  // have overwritten this one.
  EXPECT_EQ(idOf(city.get()), first);
}

// What was loaded stays with the loader, also a field that its table loses meanwhile.
TEST_F(SessionSaver, HasLoadedObjectsUntilTheHostIsDone) {
  const auto city = fieldOf(u"Orders", u"City");
  const auto orders = reloaded<IQETable>(table(u"Orders"), QESave_CompleteTableInfo);
  // Asks for a new collection each time and drops it again, so that no collection of the test
  // keeps the objects alive in the loader's place.
  const auto countObjects = [&] {
    ComPtr<IQEObjects> objects;
    loader->get_PersistedObjects(objects.put());
    return itemsOf<IQEBase>(objects.get()).size();
  };
  const std::size_t count = countObjects();
  driver->tables[0].columns.pop_back();
  // A loaded connection is closed, and the resync below has to ask the driver for the table's
  // present columns.
  ASSERT_EQ(ask(orders.get(), &IQETable::get_Connection)->Open(QEOpenConnection_Default), S_OK);
  QEChangeTypeEnum changes[4]{};
  ASSERT_EQ(orders->Resync(nullptr, &changes[0], &changes[1], &changes[2], &changes[3]), S_OK);
  EXPECT_EQ(names(ask(orders.get(), &IQETable::get_Fields)), Names{u"Id"});
  // The table has given up City, but the loader still counts it and finds it by its ID until
  // LoadFinished().
  EXPECT_EQ(countObjects(), count);
  EXPECT_EQ(ask(loaded<IQEField>(city).get(), &IQEField::get_Name), u"City");
}

// Nobody refers to these but the query that they are part of.
TEST_F(SessionSaver, CanBeGivenPartsOfQueries) {
  const auto field = fieldOf(u"Orders", u"Id");
  require({field});
  info->parts().sortFields->Add(field.get(), VARIANT_TRUE);
  const auto sortField = itemsOf<IQESortField>(info->parts().sortFields.get())[0];
  const auto condition = makeCondition(field, Variant(1));
  // The sort field is handed over before the query that it is part of, so the saver meets the part
  // first and the whole later.
  ASSERT_EQ(saveAll({sortField.get(), condition.get(), info.get()}), S_OK);
  ASSERT_EQ(load(), S_OK);
  const auto query = loaded<IQEQueryInfo>(info);
  ASSERT_TRUE(query);
  // Compares objects, not contents: the sort field found by its ID must be the very one in the
  // query's list, not a second copy.
  EXPECT_EQ(item<IQESortField>(ask(query.get(), &IQEQueryInfo::get_SortFields), Variant(0)),
            loaded<IQESortField>(sortField));
  // The condition was saved but never made the query's range info. No query holds it after
  // loading, and the lookup gives null.
  EXPECT_FALSE(loaded<IQERangeInfoNode>(condition));
}

TEST_F(SessionSaver, SavesParametersOfTheConnectionWithTheQueriesThatUseThem) {
  ComPtr<IQEParameter> parameter;
  ASSERT_EQ(
      connection->MakeConnectionParameter(Bstr(u"Since").get(), nullptr, QEInputParameter, QEInt32sValue, 4, 0,
                                          VARIANT_FALSE, VARIANT_FALSE, VARIANT_FALSE, Variant(), parameter.put()),
      S_OK);
  // The query reaches the parameter only through the value of this condition, so the saver has to
  // look into values too in order to find it.
  info->put_RangeInfo(
      makeCondition(fieldOf(u"Orders", u"Id"), Variant(static_cast<IDispatch*>(parameter.get()))).get());
  const auto query = reloaded<IQEQueryInfo>(info);
  ASSERT_TRUE(query);
  const Variant value = ask(ask(query.get(), &IQEQueryInfo::get_RangeInfo).get(), &IQERangeInfoNode::get_Value);
  // The condition has to hold the same object that the loader has under the parameter's ID. The
  // local variable query hides the function, hence tv::.
  EXPECT_EQ(tv::query<IQEParameter>(VariantGetInterface(value)), loaded<IQEParameter>(parameter));
}

// ---- What is refused ----

TEST_F(SessionSaver, RefusesWhatItCantSave) {
  ComPtr<IQEConnection> foreign;
  // Of a type that can be saved, but it belongs to the other session and not to the saver's.
  otherSession->CreateConnection(foreign.put());
  const auto emptySummary = summaryOf(nullptr);
  const auto unspecified = makeCondition(fieldOf(u"Orders", u"Id"), Variant());
  // Turns a proper condition into a node without a kind, which can't be written.
  unspecified->put_NodeType(QERange_UnspecifiedNode);
  struct Case {
    Variant objects;
    HRESULT result;
  };
  // The first five fail for what they are: a text, a number in a list, a null object, an object of
  // a type that isn't saved and one of another session. The last two are of types that can be
  // saved, but what they contain is incomplete, and the error codes tell the two apart.
  const Case cases[] = {
      {Variant(u"text"), E_INVALIDARG},
      {list({Variant(1)}), QE_E_CANNOT_PERSIST},
      {Variant(static_cast<IDispatch*>(nullptr)), QE_E_CANNOT_PERSIST},
      {Variant(saver.get()), QE_E_CANNOT_PERSIST},
      {Variant(foreign.get()), QE_E_CANNOT_PERSIST},
      {Variant(emptySummary.get()), E_UNEXPECTED},
      {Variant(unspecified.get()), E_INVALIDARG},
  };
  // Something has to be in the file beforehand, to show that a refused save doesn't even empty it.
  std::ofstream(directory.path() / "saved") << "former content";
  for (const Case& each : cases) {
    EXPECT_EQ(saver->Save(each.objects, QESaveFormat_Tslv, QESave_Default), each.result);
    EXPECT_EQ(errorText(), loadMessage(message::objectNotPersistable));
    EXPECT_EQ(savedBytes(), "former content");
    // A failed save counts as going on, too, until SaveFinished() ends it. Without that call each
    // further case would give this error instead of its own.
    EXPECT_EQ(saver->Save(each.objects, QESaveFormat_Tslv, QESave_Default), QE_E_SAVE_IN_PROGRESS);
    EXPECT_EQ(errorText(), loadMessage(message::saveInProgress));
    saver->SaveFinished();
  }
  saver->put_Stream(nullptr);
  // A saver without a destination doesn't begin a run, so the second call gives the same error
  // again and not the one about a save in progress.
  EXPECT_EQ(saver->Save(Variant(connection.get()), QESaveFormat_Tslv, QESave_Default), QE_E_NO_DESTINATION);
  EXPECT_EQ(saver->Save(Variant(connection.get()), QESaveFormat_Tslv, QESave_Default), QE_E_NO_DESTINATION);
}

// A host's stream runs code of the host in the midst of it all.
TEST_F(SessionSaver, EndsNothingThatIsGoingOn) {
  const auto stream = make<ByteStream>();
  saver->put_Stream(stream.get());
  for (const auto savedFormat : {QESaveFormat_Tslv, QESaveFormat_Xml}) {
    format = savedFormat;
    // The stream serves both formats in turn, so what the former round wrote has to go first.
    stream->bytes.clear();
    stream->position = 0;
    // Runs while the saver is using the stream. Ending the save at that point would take away the
    // IDs that it is still working with.
    stream->onCall = [&] {
      EXPECT_EQ(saver->SaveFinished(), QE_E_BUSY);
      EXPECT_EQ(errorText(), loadMessage(message::objectIsBusy));
    };
    // save() calls SaveFinished() itself, but before the stream is in use, so that call isn't
    // refused. The same goes for load() and LoadFinished() below.
    EXPECT_EQ(save(table(u"Orders"), QESave_CompleteTableInfo), S_OK);
    // The refused calls have changed nothing: the IDs of this run can still be asked for.
    EXPECT_GT(idOf(table(u"Orders").get()), 0);

    enterNewSession();
    loader->put_Stream(stream.get());
    // Replaces the callback for saving, since it is now the loader that must refuse to be ended or
    // started anew from within.
    stream->onCall = [&] {
      EXPECT_EQ(loader->LoadFinished(), QE_E_BUSY);
      EXPECT_EQ(loader->Load(format), QE_E_BUSY);
    };
    EXPECT_EQ(load(), S_OK);
    EXPECT_TRUE(loaded<IQETable>(table(u"Orders")));
  }
}

// Anyone may call these with any number.
TEST_F(SessionSaver, TakesNoNumberForASaveThatIsNone) {
  const auto persist = query<IQEPersist>(connection);
  ASSERT_EQ(save(connection), S_OK);
  // Zero, a number whose lower 32 bits are zero, and one with all bits set. The second would pass
  // for 0 if it were cut to 32 bits, and the third for -1 if it were read as signed. A save is
  // open meanwhile, so the numbers themselves must be the reason for the refusal.
  for (const std::uint64_t number : {std::uint64_t{0}, std::uint64_t{1} << 32, ~std::uint64_t{0}}) {
    EXPECT_EQ(persist->PrepareToSave(number), E_UNEXPECTED);
    EXPECT_EQ(persist->SaveObject(number), E_UNEXPECTED);
  }
  EXPECT_EQ(persist->get_IsOffline(nullptr), E_POINTER);
}

TEST_F(SessionSaver, EndsWithObjectsThatReferToThemselves) {
  ComPtr<IQERangeInfoNode> node;
  session->CreateRangeInfoNode(node.put());
  node->put_NodeType(QERange_AndNode);
  const auto children = ask(node.get(), &IQERangeInfoNode::get_ChildNodes);
  // Makes the node its own child. A saver that simply wrote children before their parents would go
  // round here without end.
  children->Add(node.get());
  info->put_RangeInfo(node.get());
  EXPECT_EQ(save(info), E_UNEXPECTED);
  // Both references have to go: the query's to the node, and the node's to itself, which would
  // keep its reference count above zero.
  info->put_RangeInfo(nullptr);
  EXPECT_EQ(children->Remove(Variant(0)), S_OK);  // it would never be freed

  ComPtr<IQEParameter> parameter;
  connection->MakeConnectionParameter(Bstr(u"P").get(), nullptr, QEInputParameter, QEUnknownValue, 0, 0, VARIANT_TRUE,
                                      VARIANT_FALSE, VARIANT_FALSE, Variant(), parameter.put());
  // The same kind of circle by way of a value instead of a list of children.
  parameter->put_MinimumValue(Variant(static_cast<IDispatch*>(parameter.get())));
  EXPECT_EQ(save(parameter), E_UNEXPECTED);
  // Breaks the circle again, so that the parameter can be freed.
  parameter->put_MinimumValue(Variant());
}

// Whether the connection has ever been open or not.
TEST_F(SessionSaver, WritesNoPasswords) {
  format = QESaveFormat_Xml;
  connection = secondConnection();
  // Passwords stand here under several names, inside the value of another option and inside a
  // quoted string. All of them begin with the same word, so a single search of the file covers
  // them.
  connection->put_ConnectionString(
      Bstr(u"User=me;;Password=secret1;;pwd=secret2;;Session Password=secret3;;TLSKEYPWD=secret5;;"
           u"pqopt=sslpassword=secret6;;Data Source=\"Host=h;PWD=secret7\"")
          .get());
  ComPtr<IQEProperty> text;
  session->CreateProperty(text.put());
  text->put_Name(Bstr(u"Connection String").get());
  // The quotation mark stands within the password and opens no quoted text. Everything up to the
  // next semicolon has to go, while Driver and Port stay.
  text->put_Value(Variant(u"Driver=x;PWD=secret\"4;Port=1"));
  const auto properties = ask(connection.get(), &IQEConnection::get_LogonProperties);
  properties->Add(text.get());
  ASSERT_EQ(save(connection), S_OK);
  EXPECT_EQ(savedBytes().find("secret"), std::string::npos);
  // Shows that the logon properties were written at all. Otherwise the search above would also
  // succeed on a file without them.
  EXPECT_NE(savedBytes().find("me<"), std::string::npos);
  ASSERT_EQ(load(), S_OK);
  const auto loadedProperties = ask(loaded<IQEConnection>(connection).get(), &IQEConnection::get_LogonProperties);
  Variant value;
  // The property itself comes back, but its value can't be read, which has an error code of its
  // own.
  EXPECT_EQ(item<IQEProperty>(loadedProperties, Variant(u"pwd"))->get_Value(&value), QE_E_WRITE_ONLY);
  EXPECT_EQ(GetPropertyStringValue(loadedProperties.get(), u"Connection String"), u"Driver=x;Port=1");
}

TEST_F(SessionSaver, LeavesAPendingLogonAsItIs) {
  const auto orders = table(u"Orders");
  query<IQEPersist>(orders)->put_IsOffline(VARIANT_TRUE);  // such a table looks whether its connection is open
  connection->Close();
  driver->connectionParameters.emplace_back();
  driver->returnedLogon.emplace();
  // The logon is still under way when the connection is saved. The properties set after Open are
  // those that the file should contain.
  driver->pendingLogons = 1;
  ASSERT_EQ(connection->Open(QEOpenConnection_Asynchronous), S_OK);
  ask(connection.get(), &IQEConnection::get_LogonProperties)->FromString(Bstr(u"Server=s").get());

  driver->forgetCalls();
  ASSERT_TRUE(reloaded<IQETable>(orders, QESave_CompleteTableInfo));
  // Saving has to take the connection as it stands. Looking at its state in the usual way could
  // complete the logon in the midst of the save.
  EXPECT_EQ(driver->countCalls("DbLogonServer"), 0);
  EXPECT_EQ(ask(loaded<IQEConnection>(connection).get(), &IQEConnection::get_ConnectionString), u"Server=s");

  // The logon ends as it would have without the save: the connection reports that it is open and
  // has the one parameter that the driver gave it.
  EXPECT_EQ(ask(connection.get(), &IQEConnection::get_State, QEConnectionClosed), QEConnectionOpen);
  EXPECT_EQ(ask(ask(connection.get(), &IQEConnection::get_ConnectionParameters).get(), &IQEParameters::get_Count), 1);
}

TEST_F(SessionSaver, HoldsWhatAnObjectIncludes) {
  connection = newConnection();
  connection->put_DatabaseDLL(Bstr(driver.name()).get());
  connection->put_ConnectionString(Bstr(u"Server=s").get());
  const auto logon = ask(connection.get(), &IQEConnection::get_LogonProperties);
  // Empties the list from within a call to the driver, so the saver has to hold the properties
  // itself to be able to go on writing them.
  driver->onCall = [&](std::string_view) { logon->RemoveAll(); };  // while the save asks for the capabilities
  EXPECT_EQ(save(connection), S_OK);
  // Has to go before the test ends, as the callback refers to a local variable.
  driver->onCall = nullptr;
  // An empty list proves that the callback did run during the save.
  EXPECT_EQ(ask(logon.get(), &IQEProperties::get_Count), 0);
}

// ---- Loading ----

TEST_F(SessionSaver, LoadsAgainOnlyWhenTheHostIsDone) {
  // There is no file yet. This failure doesn't count as a load, so the one below works without
  // LoadFinished() in between.
  EXPECT_EQ(loader->Load(QESaveFormat_Tslv), QE_E_FILE_CREATE);
  EXPECT_FALSE(ask(loader.get(), &IQESessionLoader::get_PersistedObjects));
  ASSERT_EQ(save(connection), S_OK);
  EXPECT_EQ(loader->Load(QESaveFormat_Tslv), S_OK);
  EXPECT_EQ(loader->Load(QESaveFormat_Tslv), QE_E_BUSY);
  ComPtr<IUnknown> object;
  // IDs start at 1. These lie before the first one and far behind the last one of this small file.
  for (const std::int32_t id : {0, -1, 1000}) EXPECT_EQ(loader->GetObjectForSaveID(id, object.put()), E_FAIL);
  EXPECT_EQ(loader->LoadFinished(), S_OK);
  // Even the session, which has ID 1 in each file that the saver writes, can't be asked for after
  // the end of the load.
  EXPECT_EQ(loader->GetObjectForSaveID(1, object.put()), E_FAIL);
  EXPECT_EQ(loader->Load(QESaveFormat_Tslv), S_OK);
}

TEST_F(SessionSaver, ConnectionsKnowTheirCapabilitiesWithoutTheDriver) {
  driver->info[DbInfo_CanShowSqlQuery] = 1;
  connection = secondConnection();
  format = QESaveFormat_Xml;
  ASSERT_EQ(save(connection), S_OK);
  std::string text = savedBytes();
  // Names a library that doesn't exist in place of the driver, so that the capability below can
  // only come from the file.
  ASSERT_EQ(loadXml(text.replace(text.find(toUtf8(driver.name())), driver.name().size(), "tvdb_missing.dll")), S_OK);
  const auto properties = ask(loaded<IQEConnection>(connection).get(), &IQEConnection::get_Properties);
  const auto showsQuery = item<IQEProperty>(properties, Variant(u"Can Show Sql Query"));
  EXPECT_EQ(ask(showsQuery.get(), &IQEProperty::get_Value).boolVal, VARIANT_TRUE);
  EXPECT_EQ(GetPropertyStringValue(properties.get(), u"DLL Resource Version"), u"0");  // which no file has
}

TEST_F(SessionSaver, LoadedConnectionIsOfflineUntilItsResync) {
  driver->info[DbInfo_ExpressionsSupported] = 1;
  reopen();
  const auto loaded = reloaded<IQEConnection>(connection);
  // The type is left unknown, so a connected driver would have to find it out. While the
  // connection is offline the field is accepted as it is; afterwards the same call needs an open
  // connection.
  const auto createUntypedField = [&] {
    return loaded->CreateExpressionField(Bstr(u"a + b").get(), nullptr, QEUnknownValue, 0, 0, 0,
                                         ComPtr<IQEExpressionField>().put());
  };
  const auto isOffline = [&] { return ask(query<IQEPersist>(loaded).get(), &IQEPersist::get_IsOffline); };
  EXPECT_EQ(createUntypedField(), S_OK);

  ASSERT_EQ(loaded->Open(QEOpenConnection_Default), S_OK);
  // Opening alone doesn't end the offline state, only the resync does.
  EXPECT_EQ(isOffline(), VARIANT_TRUE);
  QEChangeTypeEnum changes[2];
  ASSERT_EQ(loaded->Resync(&changes[0], &changes[1]), S_OK);
  EXPECT_EQ(isOffline(), VARIANT_FALSE);
  loaded->Close();
  // The connection is as closed as it was right after loading, yet now the call fails. The offline
  // state made the difference, not the missing logon.
  EXPECT_EQ(createUntypedField(), QE_E_CONNECTION_CLOSED);
}

// A table with a parameter and a connection, as old versions described them.
std::string oldFile(const std::string& sessionVersion, const std::string& connectionEnd,
                    std::string connectionVersion) {
  // Tests rely on these IDs: 1 is the session, 2 the connection, 3 the table, 4 its field and 5
  // its parameter. The two version texts are inserted as attributes and have to begin with a blank
  // or be empty. What is passed as connectionEnd stands last within the connection.
  return "<Session id='1'" + sessionVersion + "><Connections><Connection id='2'" + connectionVersion +
         "><DatabaseDLL>x</DatabaseDLL><DatabaseType/><ServerName>old</ServerName><LogonProperties>"
         "<Property><Name>Use Saved Properties</Name><LocalizedName/><Description/><Value><SingleValue>"
         "<Value vt='VT_BSTR'>1</Value></SingleValue></Value><DataType>QEStringValue</DataType>"
         "<IsOptional>true</IsOptional><IsAdvanced>false</IsAdvanced><Options>0</Options><Properties/></Property>"
         "<Property><Name>User</Name><LocalizedName/><Description/><Value><SingleValue>"
         "<Value vt='VT_BSTR'>me</Value></SingleValue></Value><DataType>QEStringValue</DataType>"
         "<IsOptional>true</IsOptional><IsAdvanced>false</IsAdvanced><Options>32</Options><Properties/></Property>"
         "</LogonProperties><Properties/><Tables><Table id='3'><Name>T</Name><Description/><QualifiedName/>"
         "<Qualifiers><Qualifier>q</Qualifier></Qualifiers><Type>QETableType_View</Type><Alias/><IsFlat>false</IsFlat>"
         "<IsLinkable>true</IsLinkable><Fields><DatabaseField id='4'><Name>F</Name><Description/>"
         "<DataType>QEInt32sValue</DataType><FieldSize>4294967295</FieldSize></DatabaseField></Fields><Parameters>"
         "<Parameter id='5' schema='2306'><Name>P</Name><Description/><Direction>QEInputParameter</Direction>"
         "<DataType>QEStringValue</DataType><FieldSize>3</FieldSize><IsNullable>false</IsNullable>"
         "<AllowsMultipleValues>false</AllowsMultipleValues><AllowsRanges>false</AllowsRanges><DefaultValue>"
         "<SingleValue><Value vt='VT_EMPTY'/></SingleValue></DefaultValue><Attributes>6</Attributes>"
         "<Precision>7</Precision></Parameter></Parameters><Indexes/><CommandText>c</CommandText></Table></Tables>"
         "<ExpressionFields/>" +
         connectionEnd + "</Connection></Connections><SummaryFields/><Links/></Session>";
}

TEST_F(SessionSaver, ReadsOldFiles) {
  const std::string data = "<BinaryLogonData>AQID</BinaryLogonData>";
  // Each schema from 2304 to 2306 adds an element at the end of a connection: first none, then the
  // logon data, then the connection's parameters as well. The index i picks the ending and the
  // number that belong together.
  const std::string endings[] = {"", data, data + "<ConnectionParameters/>"};
  for (int i = 0; i < 3; ++i) {
    ASSERT_EQ(loadXml(oldFile("", endings[i], " schema='" + std::to_string(2304 + i) + "'")), S_OK) << i;
    const auto connection = loadedUnder<IQEConnection>(2);
    // The four Base64 characters stand for three bytes. The oldest schema has no such element and
    // gives an empty value, not an error.
    EXPECT_EQ(VariantToBytes(ask(connection.get(), &IQEConnection::get_BinaryLogonData)).size(), i == 0 ? 0 : 3);
    // The file has a second logon property, Use Saved Properties, which must not show up in the
    // connection string.
    EXPECT_EQ(ask(connection.get(), &IQEConnection::get_ConnectionString), u"User=me");
    const auto parameter = loadedUnder<IQEParameter>(5);
    EXPECT_EQ(ask(parameter.get(), &IQEParameter::get_Precision), 7);
    EXPECT_EQ(ask(parameter.get(), &IQEParameter::get_AllowCustomCurrentValues), VARIANT_TRUE);
    // The file says 4294967295, which is 2^32 - 1. In a signed number of 32 bits that is -1.
    EXPECT_EQ(ask(loadedUnder<IQEField>(4).get(), &IQEField::get_FieldSize), -1);
    EXPECT_EQ(ask(loadedUnder<IQETable>(3).get(), &IQETable::get_RowsetCommandText), u"c");
  }
}

TEST_F(SessionSaver, LeavesWhatElseAHostHasInItsStream) {
  // The plus signs turn the enumerators into int, so that the list has one type together with the
  // plain 0.
  for (const int layers : {0, +QESaveFormat_CompressData, +QESaveFormat_EncryptData, +QESaveFormat_Base64Encode,
                           QESaveFormat_EncryptData | QESaveFormat_Base64Encode})
    for (const char16_t* name : {u"a", u"ab", u"abc"}) {  // Base64 ends in another way for each length
      format = static_cast<QESaveFormatEnum>(layers);
      const auto stream = make<ByteStream>();
      stream->bytes = "before";
      // Right behind the six characters of the host's own text, so the saved data starts in the
      // middle of the stream.
      stream->position = 6;
      saver->put_Stream(stream.get());
      ASSERT_EQ(save(makeTable(name)), S_OK);
      // Added after the save, so the saver can't have taken it into account. The loader has to
      // find the end of its data by itself and must not take this for more of it.
      stream->bytes += "\r\n%% behind";
      enterNewSession();
      loader->put_Stream(stream.get());
      EXPECT_EQ(load(), S_OK) << layers << ' ' << toUtf8(name);
    }
}

// Else the connection would keep itself.
TEST_F(SessionSaver, LoadsNoParametersThatHoldFieldsOfTheirTable) {
  std::string text = oldFile(" schema='2304'", "", "");
  const std::string nothing = "<Value vt='VT_EMPTY'/>";
  // The default value of parameter 5 now refers to field 4 of the same table. Kept as it is, the
  // table would hold the parameter, the parameter the field and the field its table again.
  text.replace(text.find(nothing), nothing.size(), "<Value vt='VT_DISPATCH'>4</Value>");
  EXPECT_EQ(loadXml(text), S_OK);
  EXPECT_EQ(serverNames(otherSession), Names{u"old"});
  loader->LoadFinished();
  // The connection goes as soon as the loader lets go of it, so nothing within it holds on to it.
  EXPECT_EQ(serverNames(otherSession), Names{});
}

TEST_F(SessionSaver, SkipsRecordsThatAListShouldntHold) {
  // A sort field stands among the summaries and a TopNInfo among the links. The loader has to pass
  // over each as a whole, for the proper link comes only after them. A reference of 0 means no
  // object, so the link loads without its fields.
  EXPECT_EQ(loadXml("<Session id='1' schema='2306'><Connections/><SummaryFields><SortField id='3'><Field>0</Field>"
                    "<Ascending>true</Ascending></SortField></SummaryFields><Links><TopNInfo id='4'/><Link id='5'>"
                    "<FromField>0</FromField><ToField>0</ToField><LinkOperator>QEEqualLink</LinkOperator>"
                    "<JoinType>QEInnerJoin</JoinType></Link></Links><QueryInfos/></Session>"),
            S_OK);
  EXPECT_FALSE(loadedUnder<IQESortField>(3));
  EXPECT_TRUE(loadedUnder<IQELink>(5));
}

// Without the field, a condition would select too much.
TEST_F(SessionSaver, LeavesNothingOfAFileThatLacksAnObject) {
  std::string text = oldFile(" schema='2304'", "", "");
  const std::string summary =
      "<SummaryFields><SummaryField id='9'><SummaryOperation>QESummaryOp_Max"
      "</SummaryOperation><SummarizedField>ID</SummarizedField></SummaryField></SummaryFields>";
  // The empty element has 16 characters. ID is a placeholder of two letters, which the loop below
  // replaces in a copy, so that the text can be used for each case.
  text.replace(text.find("<SummaryFields/>"), 16, summary);
  const std::size_t place = text.find("ID<");
  // 4 is the field of the table. 8 isn't in the file, 9 is the summary itself and 3 is a table
  // where a field is needed.
  for (const auto& [id, result] :
       {std::pair("4", S_OK), {"8", E_UNEXPECTED}, {"9", E_UNEXPECTED}, {"3", E_UNEXPECTED}}) {
    EXPECT_EQ(loadXml(std::string(text).replace(place, 2, id)), result) << id;
    // The connection is described before the summary, so it has already been read when the load
    // fails. It must be gone from the session all the same.
    EXPECT_EQ(serverNames(otherSession), result == S_OK ? Names{u"old"} : Names{});
  }
}

// Each is of the one before, and asks that one for its name and its type.
TEST_F(SessionSaver, HasOneLimitForChainsOfSummaries) {
  // Summary 10 is of field 4, 11 is of 10, 12 of 11 and so on. With a count of n the last one has
  // the ID 9 + n.
  const auto fileWith = [](int count) {
    std::string summaries;
    for (int id = 10; id < 10 + count; ++id)
      summaries += "<SummaryField id='" + std::to_string(id) +
                   "'><SummaryOperation>QESummaryOp_Max</SummaryOperation><SummarizedField>" +
                   std::to_string(id == 10 ? 4 : id - 1) + "</SummarizedField></SummaryField>";
    std::string text = oldFile(" schema='2304'", "", "");
    return text.replace(text.find("<SummaryFields/>"), 16, "<SummaryFields>" + summaries + "</SummaryFields>");
  };
  ASSERT_EQ(loadXml(fileWith(mostTreeLevels)), S_OK);
  const auto last = loadedUnder<IQEField>(9 + mostTreeLevels);
  // The type comes from the field at the far end, through all the summaries between.
  EXPECT_EQ(ask(last.get(), &IQEField::get_DataType), QEInt32sValue);
  EXPECT_TRUE(ask(last.get(), &IQEField::get_FullName).starts_with(u"Maximum of Maximum of"));
  // One level too many tests the exact limit. The large count makes sure that the limit is applied
  // before a recursion of such depth could use up the stack.
  for (const int count : {mostTreeLevels + 1, 50'000}) EXPECT_EQ(loadXml(fileWith(count)), E_UNEXPECTED) << count;

  // Also where the saver meets them one by one, from the first on.
  std::vector<ComPtr<IQEField>> chain{fieldOf(u"Orders", u"Id")};
  // Keeps the field and count summaries, hence one entry more than count, and passes them with the
  // innermost first. What each summary refers to has then just been saved, so a depth counted anew
  // for each object would stay small. The saver has to remember how deep each one lies.
  const auto saveWith = [&](std::size_t count) {
    while (chain.size() <= count) chain.emplace_back(summaryOf(chain.back()));
    std::vector<IUnknown*> objects;
    for (const auto& field : chain) objects.push_back(field.get());
    saver->SaveFinished();
    return saver->Save(Variant(InterfaceVectorToSafeArray(objects), VT_UNKNOWN), format, QESave_Default);
  };
  EXPECT_EQ(saveWith(mostTreeLevels), S_OK);
  EXPECT_EQ(saveWith(mostTreeLevels + 1), E_UNEXPECTED);
}

// A parameter's value may name another parameter, also deep within lists.
TEST_F(SessionSaver, LoadsParametersThatNameEachOtherButRunsNoQueryWithThem) {
  ComPtr<IQEParameter> parameters[2];
  for (auto& parameter : parameters)
    connection->MakeConnectionParameter(Bstr(u"P").get(), nullptr, QEInputParameter, QEInt32sValue, 4, 0, VARIANT_TRUE,
                                        VARIANT_FALSE, VARIANT_FALSE, Variant(), parameter.put());
  require({fieldOf(u"Orders", u"Id")});
  info->put_RangeInfo(makeCondition(fieldOf(u"Orders", u"Id"), Variant(parameters[0].get())).get());
  for (const int lists : {0, 100}) {
    for (const int i : {0, 1}) {
      // Parameter 0 gets parameter 1 as its value and the other way round. In the second round
      // each stands within 100 nested lists, where a check of plain values alone would miss it.
      Variant other(parameters[1 - i].get());
      for (int level = 0; level < lists; ++level) other = list({other});
      ASSERT_EQ(info->parts().parameterInputValues->Add(parameters[i].get(), other), S_OK);
    }
    const auto query = reloaded<IQEQueryInfo>(info);
    ASSERT_EQ(loaded<IQEConnection>(connection)->Open(QEOpenConnection_Default), S_OK);
    // Saving and loading only follow references to objects, so the circle does no harm there.
    // Opening the rowset needs actual values, which this circle never yields.
    EXPECT_EQ(query->OpenRowset(QEOpenRowset_Default, rowset.put()), E_UNEXPECTED) << lists;
  }
}

// In a file links stand side by side. Only the planner finds out how deep their joins are.
TEST_F(SessionSaver, LoadsChainsOfLinksButRunsNoQueryThatIsTooDeep) {
  const ComPtr<IQEConnection> connections[] = {connection, secondConnection()};
  std::vector<ComPtr<IQEField>> chain;
  // Builds a chain of links + 1 tables and requires the first field and the one neededLinks
  // further on. The chain is kept and only grows, so the calls have to go from fewer links to
  // more.
  const auto openWith = [&](std::size_t links, std::size_t neededLinks) {
    while (chain.size() <= links) {
      const auto table = makeTable(u"Orders");
      // All are the same table, so each needs an alias of its own: o0, o1, o2 and so on.
      table->put_Alias(Bstr(u"o" + toText(static_cast<std::int64_t>(chain.size()))).get());
      // Neighbours lie on different connections, so each link joins rows across the two.
      table->ChangeConnection(connections[chain.size() % 2].get());
      chain.push_back(makeField(table, u"Id"));
      // The first table has none before it that it could be linked to.
      if (chain.size() == 1) continue;
      ComPtr<IQELink> link;
      session->CreateLink(link.put());
      link->put_FromField(chain[chain.size() - 2].get());
      link->put_ToField(chain.back().get());
      info->parts().links->addObject(link.get());
    }
    while (info->parts().requiredFields->size() > 0) info->parts().requiredFields->Remove(Variant(0));
    require({chain.front(), chain[neededLinks]});
    const auto query = reloaded<IQEQueryInfo>(info);
    for (const auto& each : connections) loaded<IQEConnection>(each)->Open(QEOpenConnection_Default);
    return query->OpenRowset(QEOpenRowset_CreateComposite, rowset.put());
  };
  EXPECT_EQ(openWith(mostTreeLevels, mostTreeLevels), S_OK);
  // Of 3'000 links the query needs only the first. The limit goes by the depth of the joins that
  // are needed, not by the number of links in the file.
  EXPECT_EQ(openWith(3'000, 1), S_OK);
  EXPECT_EQ(openWith(3'000, 3'000), E_UNEXPECTED);
  EXPECT_EQ(openWith(20'000, 20'000), E_UNEXPECTED);
}

// Takes a moment, or as many seconds as TVQE_STRESS_SECONDS says.
TEST_F(SessionSaver, DamagedFilesNeitherCrashNorReachADriver) {
  const auto id = fieldOf(u"Orders", u"Id");
  // The query contains an expression, a list with a reference in it and a sort by a summary, so
  // that the damage can hit many kinds of records and references.
  require({id, ComPtr<IQEField>(makeExpression({table(u"Orders")}))});
  info->put_RangeInfo(makeCondition(id, list({Variant(1), Variant(static_cast<IDispatch*>(id.get()))})).get());
  info->parts().sortFields->Add(summaryOf(id).get(), VARIANT_TRUE);
  const char* seconds = std::getenv("TVQE_STRESS_SECONDS");
  const auto end = std::chrono::steady_clock::now() + std::chrono::seconds(seconds ? std::atoi(seconds) : 0);
  // The fixed seed gives the same sequence of damage in each run, so a failure can be repeated.
  std::mt19937 random(7);
  for (const auto savedFormat : {QESaveFormat_Tslv, QESaveFormat_Xml}) {
    format = savedFormat;
    ASSERT_EQ(save(info, QESave_CompleteTableInfo), S_OK);
    const std::string content = savedBytes();
    driver->forgetCalls();
    int loads = 0;
    // Each format gets at least 300 rounds. Beyond that the first one runs until half of the time
    // is left and XML until the end: with 60 seconds, that is about 30 for each.
    for (int round = 0;
         round < 300 || (std::chrono::steady_clock::now() < end && savedFormat == QESaveFormat_Xml) ||
         (std::chrono::steady_clock::now() < end - std::chrono::seconds(seconds ? std::atoi(seconds) / 2 : 0));
         ++round) {
      std::string damaged = content;
      // Replaces one to four bytes, depending on the round. The new byte may happen to equal the
      // old one.
      for (int i = 0; i <= round % 4; ++i) damaged[random() % damaged.size()] = static_cast<char>(random());
      // About one file in nine is also cut off at a random place, possibly down to nothing.
      if (random() % 9 == 0) damaged.resize(random() % damaged.size());
      std::ofstream(directory.path() / "saved", std::ios::binary) << damaged;
      if (SUCCEEDED(load())) {
        ++loads;
        // Some damage still leaves a file that loads. Asking each field for its full name follows
        // its references, so a wrong one would show here.
        for (const auto& object : itemsOf<IQEBase>(ask(loader.get(), &IQESessionLoader::get_PersistedObjects).get()))
          if (const auto field = query<IQEField>(object)) ask(field.get(), &IQEField::get_FullName);
      } else {
        ComPtr<IErrorInfo> error;
        Bstr text;
        // A failed load has to leave a text for the host, not only a code.
        if (GetErrorInfo(0, error.put()) == S_OK) error->GetDescription(text.put());
        EXPECT_FALSE(text.view().empty());
      }
      loader->LoadFinished();
      // All rounds of a format share one session, so anything left over by a load, whether it
      // failed or not, would show here.
      EXPECT_EQ(serverNames(otherSession), Names{});
    }
    // If no damaged file ever loaded, the loop would have tested nothing but the refusals.
    EXPECT_GT(loads, 0);
    EXPECT_TRUE(driver->calls().empty());
  }
}

}  // namespace
}  // namespace tv
