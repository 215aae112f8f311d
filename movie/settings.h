// The settings of movies and tracks that are plain values. A row in movie/properties/settings.cpp says all
// that becomes of one: how clients reach it, the atom that keeps it in a file, and whether it goes along with
// copies, comes back when edits are undone, and tells tracks apart.
#pragma once

#include <cstddef>
#include <functional>
#include <span>
#include <vector>

#include "dataobjects/property_table.h"
#include "host/component_call.h"
#include "kinemo/types.h"

enum SettingUse : std::uint32_t {
  settingIsCopied = 0x1,    // with the other settings, to a movie or track that is to be like this one
  settingIsUndone = 0x2,    // with the edits
  settingIsCompared = 0x4,  // tracks that differ in it are not alike
  settingIsTime = 0x8,      // a TimeValue in the movie's scale
};

inline constexpr std::size_t largestStoredSetting = 8;  // bytes of a value that has an atom

template <typename Owner>
struct Setting {
  PropertyRow<Owner> property;  // class 0: it has calls of its own
  OSType atom;                  // 0: it is not stored, or in the header. Nothing is stored for 0 or false
  std::uint32_t uses;           // SettingUse
  std::uint32_t size;
  bool isFlag;  // an atom without data says that it is set
  void* (*in)(Owner owner);

  std::span<std::byte> bytesIn(Owner owner) const { return {static_cast<std::byte*>(in(owner)), size}; }
};

std::span<const Setting<Movie>> settingsOf(Movie movie);
std::span<const Setting<Track>> settingsOf(Track track);

// The row under which clients reach the setting, or NULL.
template <typename Owner>
const PropertyRow<Owner>* findSetting(Owner owner, OSType propertyClass, OSType property) {
  for (const Setting<Owner>& setting : settingsOf(owner)) {
    const PropertyRow<Owner>& row = setting.property;
    if (row.propertyClass != 0 && row.propertyClass == propertyClass && row.property == property) return &row;
  }
  return nullptr;
}

// Copies those that are copied. Whoever copies says afterwards that the owner has changed.
void copyPlainSettings(Movie from, Movie to);
void copyPlainSettings(Track from, Track to);
bool haveSamePlainSettings(Track a, Track b);

// The values that come back when edits are undone, as they are now.
template <typename Owner>
class SettingsBefore {
 public:
  explicit SettingsBefore(Owner owner);
  void convertTimes(const std::function<TimeValue(TimeValue)>& convert);
  // Tells nobody yet: listeners may dispose of the owner.
  void restore(Owner owner);
  void tellListeners(Owner owner) const;

 private:
  struct Value {
    const Setting<Owner>* setting;
    std::vector<std::byte> bytes;
    bool hasChanged;
  };
  std::vector<Value> values_;
};
