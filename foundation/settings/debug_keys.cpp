#include "foundation/debug_keys.h"

#include <algorithm>
#include <atomic>
#include <cstdlib>
#include <cstring>
#include <mutex>
#include <string>

#include "foundation/access_keys.h"
#include "foundation/app_globals.h"
#include "foundation/atoms.h"
#include "foundation/mutexes.h"
#include "foundation/preferences.h"
#include "host/plain_locale.h"
#include "movie/process_properties.h"

const DebugKeyLookup sKMDebugKeysBooleanLookupTable[] = {
    {"disable", 0}, {"enable", 1}, {"disabled", 0}, {"enabled", 1}, {"f", 0},    {"t", 1},
    {"false", 0},   {"true", 1},   {"0", 0},        {"1", 1},       {"off", 0},  {"on", 1},
    {"n", 0},       {"y", 1},      {"no", 0},       {"yes", 1},     {nullptr, 0}};

namespace {

constexpr char unlockWord[] = "KEY";

// Debug keys stay off until the user says the word. Decided by the first query that finds a store, and for
// good.
std::atomic<bool> KMSafetyOn{true};
std::atomic<bool> KMSafetyOnChecked{false};

enum Mode : std::uint32_t { fromPreferences = 8, fromCopy = 9, off = 10 };

// The mode word has a base mode, one that takes its place, and one for searches of the desktop.
std::uint32_t chooseMode(std::uint32_t word) {
  if (const std::uint32_t forSearch = word >> 12 & 0xF) {
    if (processHas('spot')) return forSearch;
  }
  const std::uint32_t instead = word >> 8 & 0xF;
  return instead ? instead : word & 0xF;
}

std::string textOf(KMAtomContainer store, KMAtom atom, bool* found) {
  std::int32_t size = 0;
  void* data = nullptr;
  *found = atom && KMGetAtomDataPtr_priv(store, atom, &size, &data) == noErr;
  return *found ? std::string(static_cast<const char*>(data), static_cast<std::size_t>(size)) : std::string();
}

// The first key that is registered under the name.
bool findValue(KMAtomContainer store, const char* name, std::string* value) {
  const KMAtom keys = KMFindChildByIndex_priv(store, rootAtom, 'akey', 1, nullptr);
  const KMAtom type = keys ? findAccessKeyTypeGivenCString(store, keys, name) : 0;
  bool found = false;
  *value = textOf(store, type ? KMFindChildByIndex_priv(store, type, 'acky', 1, nullptr) : 0, &found);
  return found;
}

void decideSafety(KMAtomContainer store) {
  static std::once_flag once;
  std::call_once(once, [store] {
    std::string word;
    if (const char* variable = std::getenv("KinemoSafety")) {
      KMSafetyOn = std::strcmp(variable, unlockWord) != 0;
    } else if (findValue(store, "KinemoSafety", &word) && word.size() == 3) {
      KMSafetyOn = word != unlockWord;
    }
    KMSafetyOnChecked = true;
  });
}

bool readFrom(KMAtomContainer store, const char* name, std::string* value) {
  decideSafety(store);
  return !KMSafetyOn && findValue(store, name, value);
}

// The application's own copy of the keys, made once and never refreshed.
bool makeCopy(AppGlobals* globals) {
  if (globals->debugKeys) return true;
  const Preferences preferences;
  OwnedContainer copy;
  if (preferences.error != noErr || KMNewAtomContainer_priv(copy.out()) != noErr) return false;
  if (const KMAtom keys = KMFindChildByIndex_priv(preferences.container(), rootAtom, 'akey', 1, nullptr)) {
    KMAtom atom = 0;
    if (KMInsertChild_priv(copy, rootAtom, 'akey', 0, 0, 0, nullptr, &atom) != noErr ||
        KMReplaceAtom_priv(copy, atom, preferences.container(), keys) != noErr) {
      return false;
    }
  }
  globals->debugKeys = copy.release();
  return true;
}

// The key's text, or false for every reason to take the default.
bool findText(const char* name, std::uint32_t modeWord, std::string* text) {
  AppGlobals* globals = GetAppGlobals_priv();
  if (!name || !globals || (KMSafetyOnChecked && KMSafetyOn)) return false;
  const std::uint32_t mode = chooseMode(modeWord);
  if (mode == fromCopy) {
    MutexHold hold(globals->debugKeyMutex);
    return makeCopy(globals) && readFrom(globals->debugKeys, name, text);
  }
  if (mode != fromPreferences) return false;
  const Preferences preferences;
  return preferences.error == noErr && readFrom(preferences.container(), name, text);
}

// Any beginning of a row's name stands for it.
const DebugKeyLookup* findRow(const DebugKeyLookup* table, const std::string& text) {
  for (const DebugKeyLookup* row = table; row->name; ++row) {
    if (beginsWithoutCase(row->name, text)) return row;
  }
  return nullptr;
}

bool copyText(const char* text, std::int32_t size, char* buffer) {
  if (!buffer) return true;
  if (size < 1 || std::strlen(text) >= static_cast<std::size_t>(size)) return false;
  std::strcpy(buffer, text);
  return true;
}

}  // namespace

bool KMDebugKeysGetBoolean_priv(const char* name, bool* value, bool defaultValue, const DebugKeyLookup* table,
                                std::uint32_t mode) {
  std::string text;
  const DebugKeyLookup* row = nullptr;
  if (findText(name, mode, &text)) row = findRow(table ? table : sKMDebugKeysBooleanLookupTable, text);
  if (value && name) *value = row ? row->value != 0 : defaultValue;
  return row != nullptr;
}

bool KMDebugKeysGetInteger_priv(const char* name, std::int32_t* value, std::int32_t defaultValue,
                                const DebugKeyLookup* table, std::uint32_t mode) {
  if (!name) return false;
  std::string text;
  bool found = findText(name, mode, &text);
  std::int32_t number = defaultValue;
  if (found && table) {
    const DebugKeyLookup* row = findRow(table, text);
    found = row != nullptr;
    if (row) number = row->value;
  } else if (found) {
    char* end = nullptr;
    const long long parsed = std::strtoll(text.c_str(), &end, 10);
    if (!text.empty() && end == text.c_str() + text.size())
      number = static_cast<std::int32_t>(std::clamp<long long>(parsed, INT32_MIN, INT32_MAX));
  }
  if (value) *value = number;
  return found;
}

bool KMDebugKeysGetString_priv(const char* name, std::int32_t size, char* buffer, const char* defaultValue,
                               const DebugKeyLookup* table, std::uint32_t mode) {
  if (!name) return false;
  std::string text;
  if (findText(name, mode, &text) && (!table || findRow(table, text)) &&
      copyText(text.c_str(), size, buffer)) {
    return true;
  }
  copyText(defaultValue ? defaultValue : "", size, buffer);
  return false;
}
