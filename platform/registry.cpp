/*
 * Keeps a registry in two text files, one for the user and one for the machine. A look-up parses
 * the whole file into sorted maps that ignore case; under the classes root it tries the user's
 * store and then the machine's. A change takes a file lock, loads, edits the maps in memory,
 * writes a new file and renames it over the old one. The mutex in Stores guards only which
 * directories are in use, and it isn't held during file work.
 */
#include <fcntl.h>
#include <sys/file.h>
#include <tvplatform/files.h>
#include <tvplatform/process_wide.h>
#include <tvplatform/registry.h>
#include <tvplatform/text.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <map>
#include <mutex>
#include <optional>

// A store is one text file, read anew for every look-up, so that all processes see each change:
//
//   [Software\Key]
//   =the default value
//   name=value
//
// A backslash in a name or value stands before a character that would otherwise mean something
// else; \n and \r are line breaks.
namespace tv {
namespace {

namespace fs = std::filesystem;

using Values = std::map<std::u16string, std::u16string, LessNoCase>;
using Keys = std::map<std::u16string, Values, LessNoCase>;

constexpr std::u16string_view classesKey = u"Software\\Classes\\";

void appendEscaped(std::string& target, std::string_view text, std::string_view special) {
  for (const char character : text) {
    if (character == '\n') target += "\\n";
    else if (character == '\r') target += "\\r";
    else {
      if (special.find(character) != special.npos) target += '\\';
      target += character;
    }
  }
}

// Takes a text up to the end of the line or, unescaped, to a separator, which goes with it.
std::u16string takeEscaped(std::string_view& line, std::optional<char> separator = std::nullopt) {
  std::string text;
  while (!line.empty()) {
    char character = line.front();
    line.remove_prefix(1);
    // Without a separator the optional is empty and equals no character, so the text runs to the
    // end of the line.
    if (character == separator) break;
    if (character == '\\' && !line.empty()) {
      // Reading "a\=b=c" up to a separator gives "a=b" and leaves "c". A backslash that ends the
      // line stands for itself.
      character = line.front() == 'n' ? '\n' : line.front() == 'r' ? '\r' : line.front();
      line.remove_prefix(1);
    }
    text += character;
  }
  return fromUtf8(text);
}

// Accepts files edited by hand: lines before the first key and empty lines are skipped, a line
// without an equals sign is a name with an empty value, and a key that comes twice is merged, with
// later values winning.
Keys parse(std::string_view text) {
  Keys keys;
  Values* values = nullptr;
  while (!text.empty()) {
    const std::size_t end = std::min(text.find('\n'), text.size());
    std::string_view line = text.substr(0, end);
    // The last line may have no line break, and then end + 1 would lie past the text.
    text.remove_prefix(std::min(end + 1, text.size()));
    // Drops only the \r of a Windows line break, as one that belongs to a value is written
    // escaped.
    if (line.ends_with('\r')) line.remove_suffix(1);

    if (line.starts_with('[') && line.ends_with(']')) {
      values = &keys[fromUtf8(line.substr(1, line.size() - 2))];
    } else if (values && !line.empty()) {
      // Needs a statement of its own: it shortens the line to the value, which the next call then
      // reads.
      const std::u16string name = takeEscaped(line, '=');
      (*values)[name] = takeEscaped(line);
    }
  }
  return keys;
}

std::string format(const Keys& keys) {
  std::string text;
  for (const auto& [key, values] : keys) {
    text += '[' + toUtf8(key) + "]\n";
    for (const auto& [name, value] : values) {
      // In a name, an equals sign would end it and a bracket could make the line look like a key.
      // A value runs to the end of its line, so only its backslashes need escaping.
      appendEscaped(text, toUtf8(name), "\\=[");
      text += '=';
      appendEscaped(text, toUtf8(value), "\\");
      text += '\n';
    }
    text += '\n';
  }
  return text;
}

// Owns a descriptor. Closing it also gives up the lock, so a lock lasts as long as its File.
class File {
 public:
  File(const fs::path& path, int flags) : descriptor_(open(path.c_str(), flags | O_CLOEXEC, 0666)) {}
  File(const File&) = delete;
  File& operator=(const File&) = delete;
  ~File() {
    if (isOpen()) close(descriptor_);
  }

  bool isOpen() const { return descriptor_ >= 0; }
  // Waits while another descriptor holds the lock.
  bool lock() const { return isOpen() && flock(descriptor_, LOCK_EX) == 0; }
  bool readAll(std::string& bytes) const {
    char buffer[1 << 14];
    for (;;) {
      const ssize_t count = read(descriptor_, buffer, sizeof buffer);
      if (count < 0 && errno == EINTR) continue;
      // Zero is the end of the file, a negative count a failure.
      if (count <= 0) return count == 0;
      bytes.append(buffer, static_cast<std::size_t>(count));
    }
  }
  bool writeAll(std::string_view bytes) const {
    while (!bytes.empty()) {
      const ssize_t written = write(descriptor_, bytes.data(), bytes.size());
      if (written < 0 && errno == EINTR) continue;
      if (written <= 0) return false;
      // write may take only a part, so the rest goes into the next round.
      bytes.remove_prefix(static_cast<std::size_t>(written));
    }
    // The bytes must be on the disk before save renames the file, or a crash could leave an
    // incomplete store.
    return fsync(descriptor_) == 0;
  }

 private:
  int descriptor_;
};

class Store {
 public:
  // An empty directory is a store that can't be written and holds nothing.
  explicit Store(fs::path directory) : directory_(std::move(directory)) {}

  Keys read() const { return load().value_or(Keys()); }

  template <class Change>
  HRESULT change(Change change) const {
    std::error_code error;
    if (directory_.empty()) return E_FAIL;
    fs::create_directories(directory_, error);
    // The lock has a file of its own because save replaces registry.txt, and a lock on the
    // replaced file wouldn't stop those who open the new one. It is taken before loading, so two
    // writers can't overwrite each other's changes.
    const File lock(directory_ / "registry.lock", O_RDWR | O_CREAT);
    if (!lock.lock()) return E_FAIL;

    std::optional<Keys> keys = load();
    // Going on with empty maps would wipe a store that just couldn't be read.
    if (!keys) return E_FAIL;
    change(*keys);
    return save(*keys) ? S_OK : E_FAIL;
  }

 private:
  fs::path file() const { return directory_ / "registry.txt"; }

  // Nothing when the file is there but can't be read.
  std::optional<Keys> load() const {
    if (directory_.empty()) return Keys();
    const File source(file(), O_RDONLY);
    // A file that isn't there yet is an empty store; any other failure is an error.
    if (!source.isOpen()) return errno == ENOENT ? std::optional(Keys()) : std::nullopt;
    std::string text;
    if (!source.readAll(text)) return std::nullopt;
    return parse(text);
  }

  // Readers see either the old file or the new one.
  bool save(const Keys& keys) const {
    // One fixed name is enough, since change holds the lock. What an interrupted write left there
    // is truncated.
    const fs::path changed = directory_ / "registry.new";
    const File target(changed, O_WRONLY | O_CREAT | O_TRUNC);
    std::error_code error;
    if (!target.isOpen() || !target.writeAll(format(keys))) return false;
    fs::rename(changed, file(), error);
    return !error;
  }

  fs::path directory_;
};

// The variable for this store comes first, then an absolute XDG_CONFIG_HOME, then .config in the
// home directory. If none applies the path is empty, and the store reads as empty and refuses
// changes.
fs::path userDirectory() {
  if (const auto chosen = environmentValue(u"TVPLATFORM_USER_STORE"); !chosen.empty()) return chosen;
  if (const fs::path settings = environmentValue(u"XDG_CONFIG_HOME"); settings.is_absolute())
    return settings / "tvplatform";
  const fs::path home = environmentValue(u"HOME");
  return home.is_absolute() ? home / ".config" / "tvplatform" : fs::path();
}

fs::path machineDirectory() {
  const auto chosen = environmentValue(u"TVPLATFORM_MACHINE_STORE");
  return chosen.empty() ? fs::path("/etc/tvplatform") : fs::path(chosen);
}

struct Stores {
  std::mutex mutex;
  Store user{userDirectory()};
  Store machine{machineDirectory()};
};

// Returns a copy, so useRegistryStore can change the directories while another thread still works
// with the old ones. Every root but localMachine uses the user's store.
Store storeOf(RegistryRoot root) {
  auto& stores = processWide<Stores>();
  const std::lock_guard lock(stores.mutex);
  return root == RegistryRoot::localMachine ? stores.machine : stores.user;
}

std::u16string fullKey(RegistryRoot root, std::u16string_view key) {
  while (key.starts_with(u'\\')) key.remove_prefix(1);
  while (key.ends_with(u'\\')) key.remove_suffix(1);
  // "\CLSID\" under classes becomes "Software\Classes\CLSID". Other roots add nothing, so a full
  // key can be passed on to localMachine unchanged.
  return std::u16string(root == RegistryRoot::classes ? classesKey : u"").append(key);
}

// The keys below one key stand together, but not always right behind it.
std::pair<Keys::iterator, Keys::iterator> below(Keys& keys, const std::u16string& key) {
  // The backslash keeps "A\BC" from counting as a key below "A\B".
  const std::u16string prefix = key + u'\\';
  const auto begin = keys.lower_bound(prefix);
  auto end = begin;
  while (end != keys.end() && equalNoCase(std::u16string_view(end->first).substr(0, prefix.size()), prefix)) ++end;
  return {begin, end};
}

// Keys are written without escaping, so a line break in one would split its line in the file.
bool isKey(std::u16string_view name) { return name.find_first_of(u"\r\n") == name.npos; }

void remove(Keys& keys, const std::u16string& key) {
  const auto [begin, end] = below(keys, key);
  keys.erase(begin, end);
  keys.erase(key);
}

}  // namespace

std::u16string readRegistryValue(RegistryRoot root, std::u16string_view key, std::u16string_view name) {
  const Keys keys = storeOf(root).read();
  if (const auto values = keys.find(fullKey(root, key)); values != keys.end()) {
    const auto value = values->second.find(name);
    // An empty value counts as absent, so under classes the machine's store is asked next.
    if (value != values->second.end() && !value->second.empty()) return value->second;
  }
  if (root != RegistryRoot::classes) return {};
  // Goes one level deep at most, because the root is no longer classes.
  return readRegistryValue(RegistryRoot::localMachine, fullKey(root, key), name);
}

bool registryKeyExists(RegistryRoot root, std::u16string_view key) {
  Keys keys = storeOf(root).read();
  const std::u16string wanted = fullKey(root, key);
  const auto [begin, end] = below(keys, wanted);
  // A key also exists when there are only keys below it: "[A\B]" alone makes "A" exist.
  if (begin != end || keys.contains(wanted)) return true;
  return root == RegistryRoot::classes && registryKeyExists(RegistryRoot::localMachine, wanted);
}

HRESULT writeRegistryValue(RegistryRoot root, std::u16string_view key, std::u16string_view name,
                           std::u16string_view value) {
  if (!isKey(key)) return E_INVALIDARG;
  // Creates the key and the value where they don't exist, and otherwise replaces the value.
  return storeOf(root).change([&](Keys& keys) { keys[fullKey(root, key)][std::u16string(name)] = value; });
}

HRESULT removeRegistryKey(RegistryRoot root, std::u16string_view key) {
  // With nothing to remove, this succeeds without creating the directory or needing the right to
  // write.
  if (!registryKeyExists(root, key)) return S_OK;
  return storeOf(root).change([&](Keys& keys) { remove(keys, fullKey(root, key)); });
}

HRESULT replaceRegistryKey(RegistryRoot root, std::u16string_view key, std::span<const RegistryValue> values) {
  // All keys are checked before the change begins, so a bad one leaves the store as it was.
  if (!std::ranges::all_of(values, isKey, &RegistryValue::key)) return E_INVALIDARG;
  // Removal and new values are one change, so a reader never finds the key half filled. The key of
  // each value is a path from the root, not from the key being replaced.
  return storeOf(root).change([&](Keys& keys) {
    remove(keys, fullKey(root, key));
    for (const RegistryValue& value : values) keys[fullKey(root, value.key)][std::u16string(value.name)] = value.value;
  });
}

// Switches both stores under one lock. Operations already under way finish in the directory they
// started with.
void useRegistryStore(fs::path userDirectory, fs::path machineDirectory) {
  auto& stores = processWide<Stores>();
  const std::lock_guard lock(stores.mutex);
  stores.user = Store(std::move(userDirectory));
  stores.machine = Store(std::move(machineDirectory));
}

}  // namespace tv
