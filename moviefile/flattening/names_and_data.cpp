/*
 * Brings user data and metadata of clips into one track and its media, leaving out what has been
 * met before. The constructor adds the track to itself, which writes nothing but fills known_ with
 * what is already there. Each later add writes what is new and remembers it, so a clip is compared
 * with all earlier ones too. Track and media go through the same templates but are remembered
 * apart, so the same entry can be in both.
 */
#include "moviefile/flattening/names_and_data.h"

#include <cstring>
#include <type_traits>

#include "editing/enough_memory.h"
#include "host/counting.h"
#include "host/drop_error.h"
#include "host/handle_contents.h"
#include "host/mirel/owned.h"
#include "metadata/user_data.h"
#include "movie/records.h"

namespace {

UserData userDataOf(Track track) { return GetTrackUserData_priv(track); }
UserData userDataOf(Media media) { return GetMediaUserData_priv(media); }

Owned<KMMetaDataContext> metaDataOf(Track track) {
  Owned<KMMetaDataContext> metaData;
  withEnoughMemory(KMCopyTrackMetaData_priv(track, metaData.out()));
  return metaData;
}
Owned<KMMetaDataContext> metaDataOf(Media media) {
  Owned<KMMetaDataContext> metaData;
  withEnoughMemory(KMCopyMediaMetaData_priv(media, metaData.out()));
  return metaData;
}

// Asks twice, for the size and then for the bytes. A missing property gives an empty string, just
// like an empty one.
std::string propertyOf(KMMetaDataContext metaData, KMMetaDataItem item, OSType property) {
  std::uint32_t size = 0;
  dropError("what an item does not say has no size",
            KMMetaDataGetItemProperty_priv(metaData, item, 'mdit', property, 0, nullptr, &size));
  std::string bytes(size, '\0');
  const OSErr error =
      KMMetaDataGetItemProperty_priv(metaData, item, 'mdit', property, size, bytes.data(), nullptr);
  return error == noErr ? bytes : "";
}

// Takes at most four bytes, in the byte order of the machine. Missing bytes count as zero, so an
// empty string gives 0.
std::uint32_t numberIn(const std::string& bytes) {
  std::uint32_t number = 0;
  std::memcpy(&number, bytes.data(), std::min(bytes.size(), sizeof number));
  return number;
}

}  // namespace

NamesAndData::NamesAndData(Track track) : track_(track) { add(track); }

// Both tracks need a media, since addOf looks into it at once.
void NamesAndData::add(Track clip) {
  addOf(clip, track_);
  addOf((*clip)->media, (*track_)->media);
}

template <typename Owner>
void NamesAndData::addOf(Owner from, Owner to) {
  if ((*from)->userData) addUserData(from, to);
  if ((*from)->metaData) addMetaData(from, to);
}

template <typename Owner>
void NamesAndData::addUserData(Owner from, Owner to) {
  OSErr error = noErr;
  const OwnedHandle data(QRMemNewHandle(0, &error));
  withEnoughMemory(error);
  const UserData source = userDataOf(from);
  // Type 0 both starts the walk and ends it.
  for (OSType type = 0; (type = GetNextUserDataType_priv(source, type)) != 0;) {
    for (const std::int16_t index : upTo(CountUserDataType_priv(source, type))) {
      // An entry that cannot be read is passed over; short memory throws instead.
      if (withEnoughMemory(GetUserData_priv(source, data, type, index)) != noErr) continue;
      const std::string what = std::is_same_v<Owner, Track> ? "track" : "media";
      // The space ends the number: without it, type 12 with the data "3" and type 123 with none
      // would look alike.
      const bool isNew = known_.insert(what + std::to_string(type) + ' ' + std::string(bytesIn(data))).second;
      if (isNew && from != to) withEnoughMemory(AddUserData_priv(userDataOf(to), data, type));
    }
  }
}

template <typename Owner>
void NamesAndData::addMetaData(Owner from, Owner to) {
  const Owned<KMMetaDataContext> source = metaDataOf(from), target = metaDataOf(to);
  for (KMMetaDataItem item = 0;
       KMMetaDataGetNextItem_priv(source, 'mdta', item, 0, nullptr, 0, &item) == noErr;) {
    const auto get = [&](OSType property) { return propertyOf(source, item, property); };
    const std::string format = get('keyf'), key = get('key '), value = get('valu'), type = get('dtyp'),
                      locale = get('loc ');
    // Lengths keep the parts apart, as they may hold any bytes: "ab" and "c" give "2 ab1 c", but
    // "a" and "bc" give "1 a2 bc".
    std::string all = std::is_same_v<Owner, Track> ? "track" : "media";
    for (const std::string& part : {format, key, type, locale, value})
      all += std::to_string(part.size()) + ' ' + part;
    // The insertion must come first, or the constructor's pass would remember nothing.
    if (!known_.insert(all).second || from == to) continue;
    // Points into the strings above, which have to outlive the call below.
    const MetaDataItemValue copy{value.data(), static_cast<std::uint32_t>(value.size()), numberIn(type),
                                 locale.c_str()};
    withEnoughMemory(addMetaDataItem(target, 'mdta', numberIn(format), key.data(),
                                     static_cast<std::uint32_t>(key.size()), copy, nullptr));
  }
}
