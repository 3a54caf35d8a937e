/*
 * Answers commands about the session, its connections and their tables with rows instead of
 * sending them to a source. The text is split into a name and arguments, and the name is looked up
 * in a fixed list of commands. Its entry says whether an argument is allowed and whether the
 * connection must be open, and only after both checks does its function run. That function gets a
 * collection, or gathers one from several groups, and lets it build the rowset.
 */
#include "opening/metadata_commands.h"

#include <tvplatform/text.h>
#include <tvqe/server_functions.h>

#include <algorithm>

#include "catalogue/cqe_server_function_category.h"
#include "core/getters.h"
#include "core/messages.h"
#include "session/cqe_session.h"
#include "session/tables/cqe_fields.h"
#include "session/tables/cqe_index.h"
#include "session/tables/cqe_parameters.h"

namespace tv {
namespace {

template <class ICollection>
ComPtr<IQERowset> rowsOf(const ComPtr<ICollection>& collection, CQEConnection& connection) {
  ComPtr<IQERowset> rowset;
  ThrowIfFailed(collection->BuildSchemaRowset(&connection, rowset.put()));
  return rowset;
}

// Throws when the getter fails, so callers needn't check the collection for a failed call.
template <class Object, class Interface, class ICollection>
ComPtr<ICollection> get(Object* object, HRESULT (Interface::*getter)(ICollection**)) {
  ComPtr<ICollection> collection;
  ThrowIfFailed((object->*getter)(collection.put()));
  return collection;
}

// The members of the group of that name, or of all groups into `all`. A name that none has finds nothing.
template <class Member, class IGroup, class IGroups, class ICollection, class Collection>
ComPtr<ICollection> membersOf(const ComPtr<IGroups>& groups, std::u16string_view name,
                              HRESULT (IGroup::*members)(ICollection**), ComPtr<Collection> all) {
  // With a name, the result is the group's own collection and `all` goes unused; only without one
  // is `all` filled.
  if (!name.empty()) {
    ComPtr<IGroup> group;
    // Nothing has been added to `all` yet, so an unknown name gives a rowset without rows rather
    // than an error.
    if (FAILED(groups->get_Item(Variant(name), group.put()))) return all;
    return get(group.get(), members);
  }
  for (const auto& group : itemsOf<IGroup>(groups.get()))
    for (const auto& member : itemsOf<Member>(ask(group.get(), members).get())) all->addObject(member.get());
  return all;
}

ComPtr<IQEServerFunctionCategories> categoriesOf(CQEConnection& connection) {
  ComPtr<IQEServerFunctionCategories> categories;
  ThrowIfFailed(connection.get_ServerFunctionCategories(VARIANT_TRUE, VARIANT_TRUE, categories.put()));
  return categories;
}

// `takesName` allows one argument but doesn't demand it: without one, `run` gets an empty name. As
// `run` is a plain function pointer, the lambdas below can't capture anything and get all they
// need as arguments.
struct Command {
  std::u16string_view name;
  bool takesName;
  bool needsOpenConnection;
  ComPtr<IQERowset> (*run)(CQEConnection& connection, std::u16string_view name);
};

const Command commands[] = {
    {u"session_properties", false, false,
     [](CQEConnection& connection, std::u16string_view) {
       return rowsOf(get(connection.session()->sessionInterface(), &IQESession::get_Properties), connection);
     }},
    {u"connections", false, false,
     [](CQEConnection& connection, std::u16string_view) {
       return rowsOf(get(connection.session()->sessionInterface(), &IQESession::get_Connections), connection);
     }},
    {u"connection_properties", false, false,
     [](CQEConnection& connection, std::u16string_view) {
       return rowsOf(get(&connection, &IQEConnection::get_Properties), connection);
     }},
    {u"tables", false, true,
     [](CQEConnection& connection, std::u16string_view) {
       return rowsOf(get(&connection, &IQEConnection::get_Tables), connection);
     }},
    {u"table_fields", true, true,
     [](CQEConnection& connection, std::u16string_view name) {
       // Two tables may both have a field "id", so the collection that gathers the fields of all
       // tables must accept equal names.
       return rowsOf(membersOf<IQEField>(
                         get(&connection, &IQEConnection::get_Tables), name, &IQETable::get_Fields,
                         make<CQEFields>(connection.sessionLink(), CollectionSettings{.allowDuplicateNames = true})),
                     connection);
     }},
    {u"table_parameters", true, true,
     [](CQEConnection& connection, std::u16string_view name) {
       return rowsOf(membersOf<IQEParameter>(get(&connection, &IQEConnection::get_Tables), name,
                                             &IQETable::get_Parameters, make<CQEParameters>(connection.sessionLink())),
                     connection);
     }},
    {u"table_indexes", true, true,
     [](CQEConnection& connection, std::u16string_view name) {
       return rowsOf(membersOf<IQEIndex>(get(&connection, &IQEConnection::get_Tables), name, &IQETable::get_Indexes,
                                         make<CQEIndexes>(connection.sessionLink(), CollectionSettings{})),
                     connection);
     }},
    {u"server_function_categories", false, true,
     [](CQEConnection& connection, std::u16string_view) { return rowsOf(categoriesOf(connection), connection); }},
    {u"server_functions", true, true,
     [](CQEConnection& connection, std::u16string_view name) {
       return rowsOf(
           membersOf<IQEServerFunction>(categoriesOf(connection), name, &IQEServerFunctionCategory::get_ServerFunctions,
                                        make<CQEServerFunctions>(connection.sessionLink())),
           connection);
     }},
};

}  // namespace

// Splits at the first parenthesis, so "table_fields('Order Details')" gives the name table_fields
// and the argument Order Details. Quotes of either kind are removed, and spaces around the name
// are dropped.
std::optional<MetadataCommand> ParseMetadataCommand(std::u16string_view text) {
  const std::size_t open = text.find(u'(');
  MetadataCommand command{std::u16string(trim(text.substr(0, open))), {}};
  std::u16string_view rest = open == text.npos ? std::u16string_view() : trim(text.substr(open + 1));
  // A name alone is a whole command, and so is one with nothing behind its parenthesis.
  if (rest.empty()) return command;
  if (!rest.ends_with(u')')) return std::nullopt;
  rest = trim(rest.substr(0, rest.size() - 1));

  while (!rest.empty()) {
    std::size_t end = 0;  // where the next comma is looked for
    if (rest[0] == u'\'' || rest[0] == u'"') {
      // The argument ends at the next quote of the same kind, so the other kind may stand in it:
      // "it's" is one argument. A doubled quote has no special meaning.
      end = rest.find(rest[0], 1);
      if (end == rest.npos) return std::nullopt;
      command.arguments.emplace_back(rest.substr(1, end - 1));
    }
    // Looked for from the closing quote on, so that commas within quotes don't split: a, 'b,c'
    // gives a and then b,c.
    const std::size_t comma = rest.find(u',', end);
    // Still 0 only for an argument without quotes, as a closing quote is at 1 or later. Spaces
    // before the comma stay in it.
    if (end == 0) command.arguments.emplace_back(rest.substr(0, comma));
    rest = comma == rest.npos ? std::u16string_view() : trimLeft(rest.substr(comma + 1));
  }
  return command;
}

ComPtr<IQERowset> BuildMetadataRowset(CQEConnection& connection, std::u16string_view text) {
  const auto fail = [&](HRESULT result) { return QEException(connection.report(result)); };
  if (text.empty()) throw fail(E_INVALIDARG);
  const auto parsed = ParseMetadataCommand(text);
  if (!parsed) throw QEException(QE_E_COMMAND, message::commandSyntax);
  if (parsed->name.empty()) throw fail(E_INVALIDARG);
  const auto command =
      std::ranges::find_if(commands, [&](const Command& c) { return equalNoCase(c.name, parsed->name); });
  // One argument too many is the same error as an unknown name: tables('x') fails, while
  // table_fields('x') passes.
  if (command == std::end(commands) || parsed->arguments.size() > (command->takesName ? 1 : 0))
    throw fail(QE_E_COMMAND);
  // Asked last, so that a wrong command is reported as such even on a closed connection.
  if (command->needsOpenConnection &&
      ask(&connection, &IQEConnection::get_State, QEConnectionClosed) != QEConnectionOpen)
    throw QEException(QE_E_CONNECTION_CLOSED, message::connectionIsClosed);
  // The name is a view into `parsed`, which outlives the call; a function that kept it longer
  // would need a copy. An empty argument in quotes counts as no name and lists the members of all
  // groups.
  return command->run(connection, parsed->arguments.empty() ? std::u16string_view() : trim(parsed->arguments[0]));
}

}  // namespace tv
