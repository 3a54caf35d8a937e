/*
 * Times saving and loading tables through the engine's session objects beside doing it with plain
 * structures and the archive's own writer and reader. The engine's way builds a Described, hands
 * its objects to a session saver as one array, and loads them with a session loader in a new
 * session. The way by hand passes plainTables through writeTables and gets it back from
 * readTables, which must take the values in the order they were written. Both ways use one file
 * name, so each load benchmark first saves a file of its own kind, outside the timed loop.
 */
#include <benchmark/benchmark.h>
#include <tvplatform/text.h>

#include <filesystem>

#include "archive/saved_data.h"
#include "query/cqe_query_info.h"
#include "saving/cqe_session_loader.h"
#include "saving/cqe_session_saver.h"
#include "scripted_session.h"

// Tables with 50 fields each, and a query over 40 of them, saved to a file and loaded again: beside the same records
// written from plain structures and read into them.
namespace {

using namespace tv;
using namespace std::literals;

// With 1,000 tables this makes 50,000 field records, with 10,000 tables 500,000.
constexpr int fieldsOfTable = 50;

std::u16string savedFile() { return fromUtf8((std::filesystem::temp_directory_path() / "tvqe-bench-saving").string()); }

// ---- The engine's way ----

struct Described {
  // Members are destroyed in reverse order, so the query, tables and connection are released
  // before the session and its driver.
  ScriptedSession scripted;
  ComPtr<IQEConnection> connection;
  std::vector<Variant> objects;
  std::vector<ComPtr<IQETable>> tables;
  ComPtr<IQEQueryInfo> query;

  // The driver's name is set on the connection, which is never opened here: the tables and fields
  // are made by calls instead of being listed by the driver.
  explicit Described(std::int64_t tableCount) {
    scripted.session->CreateConnection(connection.put());
    connection->put_DatabaseDLL(Bstr(scripted.driver.name()).get());
    scripted.session->CreateQueryInfo(query.put());
    const auto required = ask(query.get(), &IQEQueryInfo::get_RequiredFields);
    for (std::int64_t i = 0; i < tableCount; ++i) {
      const Bstr name(u"Table " + toText(i));
      ComPtr<IQETable> table;
      connection->MakeTable(name.get(), nullptr, name.get(), name.get(), QETableType_BaseTable, VARIANT_TRUE,
                            table.put());
      for (int f = 0; f < fieldsOfTable; ++f) {
        ComPtr<IQEField> field;
        table->MakeField(Bstr(u"Field " + toText(std::int64_t{f})).get(), nullptr, QEStringValue, QEFieldKind_Database,
                         80, 0, field.put());
        // The query takes the first field of each of the first 40 tables, so its size stays at 40
        // fields whether there are 1,000 tables or 10,000.
        if (f == 0 && i < 40) required->Add(field.get());
      }
      tables.push_back(std::move(table));
    }
  }

  // Puts the tables and then the query into one array, the form in which Save takes several
  // objects: 1,000 tables give 1,001 elements.
  Variant everything() const {
    SafeArray array(VT_DISPATCH, tables.size() + 1);
    auto* next = ArrayAccess<IDispatch*>(array.get()).data();
    // The temporary pointer takes a reference of its own and detach() leaves it to the array,
    // which releases it when destroyed. The tables kept here stay valid, so a Described can be
    // saved again and again.
    for (const auto& table : tables) *next++ = ComPtr<IDispatch>(table).detach();
    *next = ComPtr<IDispatch>(query).detach();
    return Variant(std::move(array), VT_DISPATCH);
  }
};

void save(const Described& described) {
  ComPtr<IQESessionSaver> saver;
  described.scripted.session->CreateSessionSaver(saver.put());
  saver->put_FileName(Bstr(savedFile()).get());
  // The array is built anew for each save and counts in its time. A failure ends the program, as
  // the time of a save that wrote nothing would mean nothing.
  if (FAILED(saver->Save(described.everything(), QESaveFormat_Tslv, QESave_CompleteTableInfo))) std::abort();
}

// ---- By hand ----

struct Field {
  // plainTables sets only the name; the other members keep these defaults, among them the type and
  // size that Described gives its fields.
  std::u16string name;
  std::u16string description = {};
  std::int32_t type = QEStringValue;
  std::uint32_t size = 80;
  std::int32_t attributes = 0;
  std::int32_t precision = 0;
  std::u16string id = {};
  bool canBeProcessedOnServer = true;
};
struct Table {
  std::u16string name;
  std::vector<Field> fields;
};

// Makes the same table and field names as Described, without any engine object.
std::vector<Table> plainTables(std::int64_t count) {
  std::vector<Table> tables;
  for (std::int64_t i = 0; i < count; ++i) {
    tables.push_back({u"Table " + toText(i), {}});
    for (std::int64_t f = 0; f < fieldsOfTable; ++f) tables.back().fields.push_back({.name = u"Field " + toText(f)});
  }
  return tables;
}

// Ids are counted through all records in the order of writing: the connection gets 1, the first
// table 2, its 50 fields 3 to 52, and the second table 53.
void writeTables(RecordWriter& writer, const std::vector<Table>& tables) {
  std::uint32_t id = 0;
  writer.beginRecord(tag::connection, ++id);
  // The number of elements goes before them, since readTables counts its loop down from it.
  writer.beginCollection(tag::tables, static_cast<std::uint32_t>(tables.size()));
  for (const Table& table : tables) {
    writer.beginRecord(tag::table, ++id, 2309);
    // One name is written seven times, and readTables must read it as often to stay in step.
    for (int i = 0; i < 7; ++i) writer.writeString(u"Name"sv, table.name);
    writer.beginCollection(tag::fields, static_cast<std::uint32_t>(table.fields.size()));
    for (const Field& field : table.fields) {
      writer.beginRecord(tag::databaseField, ++id, 2308);
      writer.writeString(u"Name"sv, field.name);
      writer.writeString(u"Description"sv, field.description);
      writer.writeEnum(u"DataType"sv, field.type, enumNames::valueTypes);
      writer.writeUInt32(u"FieldSize"sv, field.size);
      writer.writeInt32(u"Attributes"sv, field.attributes);
      writer.writeInt32(u"Precision"sv, field.precision);
      writer.writeString(u"Id"sv, field.id);
      writer.writeBool(u"CanBeProcessedOnServer"sv, field.canBeProcessedOnServer);
      writer.endRecord();
    }
    writer.endCollection();
    writer.endRecord();
  }
  writer.endCollection();
  writer.endRecord();
}

// Mirrors writeTables call for call. An element added here or there, or a changed order, needs the
// same change in the other.
std::vector<Table> readTables(RecordReader& reader) {
  std::vector<Table> tables;
  reader.beginRecord(tag::connection);
  // The count is read once, when the collection begins. For an empty collection it is 0, and the
  // loop is skipped.
  for (std::uint32_t left = reader.beginCollection(tag::tables); left > 0; --left) {
    reader.beginRecord(tag::table);
    // The reference holds only until the next emplace_back on tables, which comes in the next
    // round, after this table is complete.
    Table& table = tables.emplace_back();
    for (int i = 0; i < 7; ++i) table.name = reader.readString(u"Name"sv);
    for (std::uint32_t fields = reader.beginCollection(tag::fields); fields > 0; --fields) {
      reader.beginRecord(tag::databaseField);
      Field& field = table.fields.emplace_back();
      field.name = reader.readString(u"Name"sv);
      field.description = reader.readString(u"Description"sv);
      field.type = reader.readEnum(u"DataType"sv);
      field.size = reader.readUInt32(u"FieldSize"sv);
      field.attributes = reader.readInt32(u"Attributes"sv);
      field.precision = reader.readInt32(u"Precision"sv);
      field.id = reader.readString(u"Id"sv);
      field.canBeProcessedOnServer = reader.readBool(u"CanBeProcessedOnServer"sv);
      reader.endRecord();
    }
    reader.endCollection();
    reader.endRecord();
  }
  reader.endCollection();
  reader.endRecord();
  return tables;
}

void saveByHand(const std::vector<Table>& tables) {
  saveArchive(QESaveFormat_Tslv, {.fileName = savedFile()}, {},
              [&](RecordWriter& writer) { writeTables(writer, tables); });
}

// ---- Runs ----

void Save(benchmark::State& state) {
  // Made before the loop, so that only saving is timed.
  const Described described(state.range(0));
  for (auto _ : state) save(described);
}
// What loading can't do without: the objects.
void Describe(benchmark::State& state) {
  // Each round also destroys what it made, so the releasing of all objects is part of the time.
  for (auto _ : state) const Described described(state.range(0));
}
void SaveByHand(benchmark::State& state) {
  const auto tables = plainTables(state.range(0));
  for (auto _ : state) saveByHand(tables);
}
void Load(benchmark::State& state) {
  // The temporary is gone at the end of this statement, so its objects don't live on while loading
  // is timed.
  save(Described(state.range(0)));
  for (auto _ : state) {
    // A new session in each round keeps the objects of one load from adding to those of the next.
    // Making and releasing it is timed too.
    const auto session = make<CQESession>();
    ComPtr<IQESessionLoader> loader;
    session->CreateSessionLoader(loader.put());
    loader->put_FileName(Bstr(savedFile()).get());
    if (FAILED(loader->Load(QESaveFormat_Tslv))) std::abort();
  }
}
void LoadByHand(benchmark::State& state) {
  saveByHand(plainTables(state.range(0)));
  for (auto _ : state) {
    LoadedArchive archive(QESaveFormat_Tslv, {.fileName = savedFile()});
    // Opening the archive and building the tables are both timed; handing over the result keeps
    // the compiler from dropping the work.
    benchmark::DoNotOptimize(readTables(archive.reader()));
  }
}

BENCHMARK(Describe)->Arg(1'000)->Arg(10'000)->Unit(benchmark::kMillisecond);
BENCHMARK(SaveByHand)->Arg(1'000)->Arg(10'000)->Unit(benchmark::kMillisecond);
BENCHMARK(Save)->Arg(1'000)->Arg(10'000)->Unit(benchmark::kMillisecond);
BENCHMARK(LoadByHand)->Arg(1'000)->Arg(10'000)->Unit(benchmark::kMillisecond);
BENCHMARK(Load)->Arg(1'000)->Arg(10'000)->Unit(benchmark::kMillisecond);

}  // namespace
