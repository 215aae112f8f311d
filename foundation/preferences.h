// The user's preferences inside the library; described in kinemo/preferences.h.
#pragma once

#include "host/drop_error.h"
#include "host/errors.h"
#include "kinemo/preferences.h"

[[nodiscard]] OSErr GetKinemoPreference_priv(KMAtomType type, KMAtomContainer* preference);
[[nodiscard]] OSErr SetKinemoPreference_priv(KMAtomType type, KMAtomContainer preference);
[[nodiscard]] OSErr GetKinemoPreferences_priv(KMAtomContainer* preferences);
[[nodiscard]] OSErr ReleaseKinemoPreferences_priv(KMAtomContainer preferences, bool save);
[[nodiscard]] OSErr GetKinemoPreferencesForReading_priv(KMAtomContainer* preferences);
[[nodiscard]] OSErr ReleaseKinemoPreferencesForReading_priv(KMAtomContainer preferences);
[[nodiscard]] OSErr GetKinemoPreferencesForWriting_priv(KMAtomContainer* preferences);
[[nodiscard]] OSErr ReleaseKinemoPreferencesForWriting_priv(KMAtomContainer preferences, bool save);

// Holds the preferences until the end of the scope.
class Preferences {
 public:
  enum Use { toRead, toChange };
  explicit Preferences(Use use = toRead) {
    error = use == toChange ? GetKinemoPreferences_priv(&container_)
                            : GetKinemoPreferencesForReading_priv(&container_);
  }
  ~Preferences() { dropError("they are only given back", release(false)); }
  Preferences(const Preferences&) = delete;
  Preferences& operator=(const Preferences&) = delete;

  KMAtomContainer container() const { return container_; }
  [[nodiscard]] OSErr save() { return release(true); }

  OSErr error;  // of getting them; the container is NULL then

 private:
  [[nodiscard]] OSErr release(bool save) {
    KMAtomContainer held = container_;
    container_ = nullptr;
    return held ? ReleaseKinemoPreferences_priv(held, save) : noErr;
  }
  KMAtomContainer container_ = nullptr;
};

// The computed preferences: the first of the user's languages ('lang'), and all of them ('lngl').
[[nodiscard]] OSErr makeLanguagePreference(KMAtomType type, KMAtomContainer* preference);

// The classic code of the first of the user's languages; noLanguage when none of them has one.
constexpr std::int16_t noLanguage = 32767;
std::int16_t languageOfUser();
