#include "movie/settings.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include "movie/change.h"
#include "movie/movie_properties.h"
#include "movie/records.h"
#include "movie/track.h"
#include "movie/track_properties.h"
#include "movie/valid.h"

namespace {

void noteChange(Movie movie) { countChange(movie); }
void noteChange(Track track) { BumpTrackSeed_priv(track); }
void tell(Movie movie, OSType propertyClass, OSType property) {
  if (isMovie(movie)) notifyMovieListeners(movie, propertyClass, property);
}
void tell(Track track, OSType propertyClass, OSType property) {
  if (isTrack(track)) notifyTrackListeners(track, propertyClass, property);
}

template <auto field>
struct Field {
  template <typename Owner>
  static OSErr get(const ReadOf<Owner>& read) {
    return read.answer((*read.owner)->*field);
  }
  // The listeners are told by setProperty.
  template <typename Owner>
  static OSErr set(const WriteOf<Owner>& write) {
    auto& place = (*write.owner)->*field;
    const auto value = write.template as<std::remove_cvref_t<decltype(place)>>();
    if (std::exchange(place, value) != value) noteChange(write.owner);
    return noErr;
  }
  template <typename Owner>
  static void* in(Owner owner) {
    return &((*owner)->*field);
  }
};

// How clients reach a setting as a property.
struct Name {
  OSType propertyClass, property, type;
  std::uint32_t flags;
};

// Only plain numbers can be properties and have atoms; for another value such a row does not compile.
template <typename Owner, auto field>
constexpr Setting<Owner> setting(const Name& name, OSType atom, std::uint32_t uses) {
  using Value = std::remove_cvref_t<decltype((*Owner{})->*field)>;
  constexpr bool isNumber = std::is_arithmetic_v<Value> && sizeof(Value) <= largestStoredSetting;
  if (!isNumber && (name.propertyClass != 0 || atom != 0)) throw "a setting that is no plain number";
  Setting<Owner> row{{}, atom, uses, sizeof(Value), std::is_same_v<Value, bool>, Field<field>::in};
  if constexpr (isNumber) {
    row.property = {name.propertyClass,
                    name.property,
                    {name.type, sizeof(Value), name.flags},
                    Field<field>::get,
                    Field<field>::set};
  }
  return row;
}
template <auto field>
constexpr auto ofMovie = setting<Movie, field>;
template <auto field>
constexpr auto ofTrack = setting<Track, field>;

constexpr Name hasCalls{};  // and is no property

// clang-format off
constexpr Setting<Movie> movieSettings[] = {
    ofMovie<&MovieType::preferredRate>(hasCalls, 0, settingIsCopied),
    ofMovie<&MovieType::preferredVolume>(hasCalls, 0, settingIsCopied),
    ofMovie<&MovieType::selectionTime>(hasCalls, 0, settingIsUndone | settingIsTime),
    ofMovie<&MovieType::selectionDuration>(hasCalls, 0, settingIsUndone | settingIsTime),
    ofMovie<&MovieType::currentTime>(hasCalls, 0, settingIsUndone | settingIsTime),
    ofMovie<&MovieType::posterTime>(hasCalls, 0, settingIsUndone | settingIsTime),
    ofMovie<&MovieType::previewTime>(hasCalls, 0, settingIsUndone | settingIsTime),
    ofMovie<&MovieType::previewDuration>(hasCalls, 0, settingIsUndone | settingIsTime),
    ofMovie<&MovieType::alternates>(hasCalls, 0, settingIsUndone),
};

constexpr Setting<Track> trackSettings[] = {
    ofTrack<&TrackType::matrix>(hasCalls, 0, settingIsCopied),
    ofTrack<&TrackType::volume>(hasCalls, 0, settingIsCompared),
    ofTrack<&TrackType::originalEnabled>(hasCalls, 0, settingIsCopied),
    ofTrack<&TrackType::originalEnabledKnown>(hasCalls, 0, settingIsCopied),
    ofTrack<&TrackType::excludeFromAutoSelection>({'trak', 'txas', 'bool', readWrite}, 'txas', settingIsCopied),
};
// clang-format on

template <typename Owner>
void copy(Owner from, Owner to) {
  for (const Setting<Owner>& setting : settingsOf(from)) {
    if (setting.uses & settingIsCopied) std::memcpy(setting.in(to), setting.in(from), setting.size);
  }
}

}  // namespace

std::span<const Setting<Movie>> settingsOf(Movie) { return movieSettings; }
std::span<const Setting<Track>> settingsOf(Track) { return trackSettings; }

void copyPlainSettings(Movie from, Movie to) { copy(from, to); }
void copyPlainSettings(Track from, Track to) { copy(from, to); }

bool haveSamePlainSettings(Track a, Track b) {
  return std::ranges::all_of(settingsOf(a), [&](const Setting<Track>& setting) {
    return !(setting.uses & settingIsCompared) || std::ranges::equal(setting.bytesIn(a), setting.bytesIn(b));
  });
}

template <typename Owner>
SettingsBefore<Owner>::SettingsBefore(Owner owner) {
  for (const Setting<Owner>& setting : settingsOf(owner)) {
    if (!(setting.uses & settingIsUndone)) continue;
    const auto bytes = setting.bytesIn(owner);
    values_.push_back({&setting, {bytes.begin(), bytes.end()}, false});
  }
}

template <typename Owner>
void SettingsBefore<Owner>::convertTimes(const std::function<TimeValue(TimeValue)>& convert) {
  for (Value& value : values_) {
    if (!(value.setting->uses & settingIsTime)) continue;
    TimeValue time = 0;
    std::memcpy(&time, value.bytes.data(), sizeof time);
    time = convert(time);
    std::memcpy(value.bytes.data(), &time, sizeof time);
  }
}

template <typename Owner>
void SettingsBefore<Owner>::restore(Owner owner) {
  for (Value& value : values_) {
    const auto now = value.setting->bytesIn(owner);
    value.hasChanged = !std::ranges::equal(now, value.bytes);
    std::ranges::copy(value.bytes, now.begin());
  }
}

template <typename Owner>
void SettingsBefore<Owner>::tellListeners(Owner owner) const {
  for (const Value& value : values_) {
    const PropertyRow<Owner>& row = value.setting->property;
    if (value.hasChanged && row.info.flags & propertyNotifies) tell(owner, row.propertyClass, row.property);
  }
}

template class SettingsBefore<Movie>;
template class SettingsBefore<Track>;
