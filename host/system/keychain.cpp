/*
 * Keeps one account for each protocol in the desktop's secret service, through libsecret loaded at
 * run time. While a TestKeychain lives, finding, setting and removing use a map in memory instead,
 * guarded by testMutex. Otherwise they go through service(), whose function pointers may be called
 * only if isThere is true. What libsecret hands out must be released here by hand, errors
 * included.
 */
#include <dlfcn.h>

#include <map>

#include "host/errors.h"
#include "host/internet.h"
#include "host/lasting.h"
#include "host/mutex.h"

namespace {

// What libsecret declares. It is opened when it is first needed, and may be missing.
struct SecretSchemaAttribute {
  const char* name;
  int type;  // 0: text
};
// Must match libsecret's own layout, as the library reads it through a pointer.
struct SecretSchema {
  const char* name;
  int flags;
  SecretSchemaAttribute attributes[32];
  int reserved;
  void* alsoReserved[7];
};
constexpr SecretSchema schema{"org.halden.InternetAccount", 0, {{"protocol", 0}, {"account", 0}}, 0, {}};

struct List {
  void* data;
  List* next;
  List* previous;
};

struct SecretService {
  static constexpr int unlocks = 4, loadsSecrets = 8;

  List* (*search)(const SecretSchema*, int flags, void*, void** error, ...) = nullptr;
  int (*store)(const SecretSchema*, const char* collection, const char* label, const char* password, void*,
               void** error, ...) = nullptr;
  int (*clear)(const SecretSchema*, void*, void** error, ...) = nullptr;
  void* (*attributesOf)(void* item) = nullptr;
  void* (*secretOf)(void* item, void*, void** error) = nullptr;
  const char* (*textOf)(void* secret) = nullptr;
  void (*releaseSecret)(void* secret) = nullptr;
  const char* (*lookUp)(void* table, const void* key) = nullptr;
  void (*releaseTable)(void* table) = nullptr;
  void (*release)(void* object) = nullptr;
  void (*releaseList)(List* list) = nullptr;
  void (*releaseError)(void* error) = nullptr;
  bool isThere = false;

  SecretService() {
    void* const library = dlopen("libsecret-1.so.0", RTLD_NOW | RTLD_LOCAL);
    if (!library) return;
    isThere = true;
    const auto find = [&](auto& function, const char* name) {
      // One missing function makes the whole service count as missing. The GLib functions are
      // found too, because dlsym also searches the libraries that libsecret depends on.
      function = reinterpret_cast<std::remove_reference_t<decltype(function)>>(dlsym(library, name));
      isThere = isThere && function;
    };
    find(search, "secret_password_search_sync");
    find(store, "secret_password_store_sync");
    find(clear, "secret_password_clear_sync");
    find(attributesOf, "secret_retrievable_get_attributes");
    find(secretOf, "secret_retrievable_retrieve_secret_sync");
    find(textOf, "secret_value_get_text");
    find(releaseSecret, "secret_value_unref");
    find(lookUp, "g_hash_table_lookup");
    find(releaseTable, "g_hash_table_unref");
    find(release, "g_object_unref");
    find(releaseList, "g_list_free");
    find(releaseError, "g_error_free");
  }

  // Whether the service could be reached.
  OSErr check(void* error) const {
    if (!error) return noErr;
    releaseError(error);
    return keychainNotAvailable;
  }
};
const SecretService& service() {
  // The library is looked for once; if it was missing then, it stays so for this process.
  static const SecretService one;
  return one;
}

std::string nameOf(OSType protocol) {
  // Big-endian, so that the characters keep their order: 'http' becomes "http" on little-endian
  // machines too.
  const Big<OSType> code = protocol;
  return {reinterpret_cast<const char*>(&code), sizeof code};
}

Mutex testMutex;
TestKeychain* testKeychain GUARDED_BY(testMutex);
Lasting<std::map<OSType, InternetAccount>> testAccounts GUARDED_BY(testMutex);

}  // namespace

TestKeychain::TestKeychain() {
  const Lock hold(testMutex);
  testKeychain = this;
}
TestKeychain::~TestKeychain() {
  const Lock hold(testMutex);
  testKeychain = nullptr;
  testAccounts->clear();
}

OSErr FindInternetAccount(OSType protocol, bool mayAsk, InternetAccount* account) {
  return withoutExceptions([&]() -> OSErr {
    *account = {};
    {
      const Lock hold(testMutex);
      if (testKeychain) {
        const auto found = testAccounts->find(protocol);
        // The account was emptied above, so nothing of an earlier one remains when none is found.
        if (found == testAccounts->end()) return keychainItemNotFound;
        *account = found->second;
        // A locked keychain still gives the name, but without permission to ask the password is
        // withheld.
        if (!testKeychain->isLocked || mayAsk) return noErr;
        account->password.clear();
        return keychainDataNotAvailable;
      }
    }
    const SecretService& secrets = service();
    if (!secrets.isThere) return keychainNotAvailable;
    void* error = nullptr;
    // The flags are 8, or 12 when the user may be asked to unlock.
    const int flags = SecretService::loadsSecrets | (mayAsk ? SecretService::unlocks : 0);
    // The attributes follow as pairs of names and values, ended by a null. The cast makes it a
    // pointer, which a variadic function cannot tell from a bare number.
    List* const items = secrets.search(&schema, flags, nullptr, &error, "protocol", nameOf(protocol).c_str(),
                                       static_cast<char*>(nullptr));
    if (const OSErr failed = secrets.check(error)) return failed;
    if (!items) return keychainItemNotFound;
    void* const attributes = secrets.attributesOf(items->data);
    const char* const name = secrets.lookUp(attributes, "account");
    void* const secret = secrets.secretOf(items->data, nullptr, &error);
    const char* const text = secret ? secrets.textOf(secret) : nullptr;
    // name and text point into the table and the secret, so they are copied before the release.
    // The inner withoutExceptions makes sure that everything below is released even if copying
    // throws.
    const OSErr copied = withoutExceptions([&]() -> OSErr {
      if (name) account->name = name;
      if (text) account->password = text;
      return text ? noErr : keychainDataNotAvailable;
    });
    secrets.releaseTable(attributes);
    if (secret) secrets.releaseSecret(secret);
    // Only frees the error; a missing secret is already reported by copied.
    secrets.check(error);
    for (const List* item = items; item; item = item->next) secrets.release(item->data);
    secrets.releaseList(items);
    return copied;
  });
}

OSErr RemoveInternetAccount(OSType protocol) {
  {
    const Lock hold(testMutex);
    if (testKeychain) return testAccounts->erase(protocol) ? noErr : keychainItemNotFound;
  }
  const SecretService& secrets = service();
  if (!secrets.isThere) return keychainNotAvailable;
  void* error = nullptr;
  const bool wasThere = secrets.clear(&schema, nullptr, &error, "protocol", nameOf(protocol).c_str(),
                                      static_cast<char*>(nullptr));
  const OSErr failed = secrets.check(error);
  // An error comes first; without one, noErr means that something was removed.
  return failed != noErr || wasThere ? failed : keychainItemNotFound;
}

OSErr SetInternetAccount(OSType protocol, const InternetAccount& account) {
  return withoutExceptions([&]() -> OSErr {
    {
      // This block ends before RemoveInternetAccount(), which takes the same lock.
      const Lock hold(testMutex);
      if (testKeychain) {
        (*testAccounts)[protocol] = account;
        return noErr;
      }
    }
    const std::string name = nameOf(protocol), label = "Proxy account " + account.name;
    // The account's name is one of the attributes, so storing another name would add a second item
    // for the protocol instead of replacing the first. Finding nothing to remove is no error.
    const OSErr removed = RemoveInternetAccount(protocol);
    if (removed != noErr && removed != keychainItemNotFound) return removed;
    void* error = nullptr;
    const SecretService& secrets = service();
    const bool isStored =
        secrets.store(&schema, nullptr, label.c_str(), account.password.c_str(), nullptr, &error, "protocol",
                      name.c_str(), "account", account.name.c_str(), static_cast<char*>(nullptr));
    const OSErr failed = secrets.check(error);
    // A failure without an error object is reported as keychainNotAvailable.
    return failed != noErr || isStored ? failed : keychainNotAvailable;
  });
}
