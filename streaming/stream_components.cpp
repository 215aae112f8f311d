/*
 * Finds the registered packetizers, reassemblers and network components that suit a request and
 * hands them back as an atom container, with the component itself as the atom's ID. The packetizer
 * and reassembler lookups all run through search(), which reads each component's public resource
 * as a row of Records and inserts the first suitable one where Ranking puts it; the entry points
 * differ in the test they pass along. Network components are opened and asked instead. A list
 * under construction belongs to a local owner and is released to the caller only at the end, so a
 * failure leaves the result null.
 */
#include "kinemo/stream_components.h"

#include <algorithm>
#include <cstring>
#include <optional>
#include <string_view>

#include "foundation/atoms.h"
#include "host/handle_contents.h"
#include "host/memory.h"
#include "host/text.h"
#include "kinemo/calls/rtp.h"
#include "kinemo/calls/streaming.h"
#include "kinemo/errors.h"
#include "movie/media.h"
#include "movie/media_handlers.h"
#include "movie/media_samples.h"
#include "movie/track.h"
#include "streaming/track_capabilities.h"

namespace {

struct Characteristic {
  Big<OSType> characteristic;
  Big<std::int32_t> value;
};
// The id and the name count only when their flag is set; the searches test the flag before they
// compare.
struct Payload {
  static constexpr std::uint32_t hasID = 1, hasName = 2;
  Big<std::uint32_t> flags;
  std::uint8_t id, reserved[3];
};
// What comes before the count of characteristics.
struct PacketizerHead {
  // Zero in either field stands for any media type or any format, as canDo reads it.
  Big<OSType> mediaType, dataFormat;
  Big<std::uint32_t> reserved, capabilities;
  std::uint8_t matrixType, alsoReserved[3];
};

// A record of a packetizer or reassembler: its head, its characteristics, its payload and the payload's name.
class Record {
 public:
  // Takes the first record off the bytes; false when they hold no whole one.
  bool take(std::string_view* from, std::size_t headSize) {
    // Nothing is copied here: the head, the list and the name keep pointing into the caller's
    // bytes, so a Record is good only while these stay in place. After a false result the fields
    // may be half set and must not be used.
    head_ = from->data();
    Big<std::uint32_t> count;
    if (from->size() < headSize + sizeof count) return false;
    std::memcpy(&count, head_ + headSize, sizeof count);
    std::size_t size = headSize + sizeof count;
    // Dividing the room that is left avoids a product that could wrap: with a 32-bit size_t,
    // 0x20000001 entries of 8 bytes would come out as 8 and pass.
    if (count > (from->size() - size) / sizeof(Characteristic)) return false;
    list_ = reinterpret_cast<const Characteristic*>(head_ + size);
    count_ = count;
    size += count_ * sizeof(Characteristic);
    if (from->size() < size + sizeof(Payload)) return false;
    std::memcpy(&payload_, head_ + size, sizeof payload_);
    size += sizeof payload_;
    const std::size_t end = from->find('\0', size);
    if (end == from->npos) return false;
    name_ = from->substr(size, end - size);
    // Records are padded to a multiple of four, counted from their own start. A name ending with
    // its zero at offset 23 gives (23 + 4) & ~3 = 24, one at 24 gives 28. The minimum lets the
    // last record go without its padding.
    size = std::min((end + 1 + 3) & ~std::size_t{3}, from->size());
    bytes_ = from->substr(0, size);
    from->remove_prefix(size);
    return true;
  }

  // Valid only for records taken with the head size of a packetizer. Reassembler records have no
  // head, so their first bytes are already the count.
  const PacketizerHead& head() const { return *reinterpret_cast<const PacketizerHead*>(head_); }
  std::string_view bytes() const { return bytes_; }
  const Payload& payload() const { return payload_; }
  std::string_view payloadName() const { return name_; }

  // The first entry with this characteristic wins. An absent one gives nullopt, which isBefore has
  // to tell from a value of 0.
  std::optional<std::int32_t> find(OSType characteristic) const {
    for (const Characteristic* one = list_; one != list_ + count_; ++one) {
      if (one->characteristic == characteristic) return one->value;
    }
    return std::nullopt;
  }
  // Looks at every 'conf' entry where find() would stop at the first, so a record may list several
  // configurations.
  bool hasConfiguration(std::int32_t value) const {
    return std::any_of(list_, list_ + count_, [&](const Characteristic& one) {
      return one.characteristic == 'conf' && one.value == value;
    });
  }

 private:
  const char* head_ = nullptr;
  const Characteristic* list_ = nullptr;
  std::size_t count_ = 0;
  Payload payload_{};
  std::string_view name_, bytes_;
};

// In which order the components are listed.
class Ranking {
 public:
  // Uses at most two entries: for packetizers a leading 'conf', whose order field holds the wanted
  // configuration number, and then one characteristic to sort by. {'conf', 3} followed by {x, 0}
  // keeps the records with configuration 3 and sorts them by x, highest first. Further entries
  // have no effect.
  explicit Ranking(const KMSCharacteristics* wanted, bool knowsConfigurations) {
    if (!wanted || wanted->count == 0) return;
    const KMSCharacteristic* place = wanted->list;
    if (knowsConfigurations && place->characteristic == 'conf') {
      configuration_ = place->order;
      ++place;
    }
    // A 'conf' that was the only entry leaves nothing to sort by, and reading on would pass the
    // end of the list.
    if (place != wanted->list + wanted->count) by_ = *place;
  }

  bool accepts(const Record& record) const {
    return !configuration_ || record.hasConfiguration(*configuration_);
  }
  // A strict comparison: equal values, or a characteristic missing from both, give false, so the
  // component found earlier stays ahead. A record that has the characteristic goes before one
  // without it. With order 0 or less 5 comes before 3, with order 1 or more 3 comes before 5.
  bool isBefore(const Record& one, const Record& other) const {
    if (!by_) return false;
    const auto value = one.find(by_->characteristic), otherValue = other.find(by_->characteristic);
    if (!value || !otherValue) return value && !otherValue;
    return by_->order < 1 ? *value > *otherValue : *value < *otherValue;
  }

 private:
  std::optional<std::int32_t> configuration_;
  std::optional<KMSCharacteristic> by_;
};

struct Kind {
  OSType componentType, resourceType;
  std::size_t headSize;
};
constexpr Kind packetizers{'rtpm', 'pcki', sizeof(PacketizerHead)}, reassemblers{'rtpr', 'rsmi', 0};

// The list is kept sorted by inserting, and the atoms already in it are parsed again to compare
// them. For a descending order with 9 and 5 in the list, a 7 does not go before 9 but does go
// before 5, so it is inserted at index 2. When nothing ranks behind the new record, the loop ends
// one past the last atom.
OSErr insert(KMAtomContainer found, const Kind& kind, Component component, const Record& record,
             const Ranking& ranking) {
  std::int16_t index = 1;
  for (;; ++index) {
    const KMAtom atom = KMFindChildByIndex_priv(found, rootAtom, kind.componentType, index, nullptr);
    std::int32_t size = 0;
    void* data = nullptr;
    if (!atom || KMGetAtomDataPtr_priv(found, atom, &size, &data) != noErr) break;
    std::string_view bytes(static_cast<const char*>(data), static_cast<std::size_t>(size));
    Record other;
    if (other.take(&bytes, kind.headSize) && ranking.isBefore(record, other)) break;
  }
  return KMInsertChild_priv(found, rootAtom, kind.componentType, Word(component).to<KMAtomID>(), index,
                            static_cast<std::int32_t>(record.bytes().size()), record.bytes().data(), nullptr);
}

// Lists every component with a record that suits, and the first of these records.
template <typename Suits>
OSErr search(const Kind& kind, const KMSCharacteristics* characteristics, KMAtomContainer* found,
             Suits suits) {
  if (!found) return paramErr;
  *found = nullptr;
  OwnedContainer list;
  if (const OSErr error = KMNewAtomContainer_priv(list.out())) return error;
  const Ranking ranking(characteristics, kind.componentType == packetizers.componentType);
  // Zeros in the remaining fields match any subtype, manufacturer and flags.
  const ComponentDescription wanted{kind.componentType, 0, 0, 0, 0};
  for (Component one = nullptr; (one = FindNextComponent(one, &wanted));) {
    OwnedHandle resource;
    if (GetComponentPublicResource(one, kind.resourceType, 1, resource.out()) != noErr) continue;
    // The records point straight into the resource, so the handle must not move until the last of
    // them has been used.
    const HandleLock lock(resource);
    std::string_view bytes = bytesIn(resource);
    // A resource may hold several records in a row. A damaged or cut-off one ends the walk through
    // this resource, but not the search.
    for (Record record; record.take(&bytes, kind.headSize);) {
      if (!suits(one, record) || !ranking.accepts(record)) continue;
      if (const OSErr error = insert(list, kind, one, record, ranking)) return error;
      // One record per component also keeps the atom IDs unique, since the ID is made from the
      // component.
      break;
    }
  }
  *found = list.release();
  // Finding nothing is a success here and gives an empty container, while KMSFindNetworkComponent
  // gives a null one.
  return noErr;
}

OSErr searchByID(const Kind& kind, std::uint32_t id, const KMSCharacteristics* characteristics,
                 KMAtomContainer* found) {
  return search(kind, characteristics, found, [&](Component, const Record& record) {
    return record.payload().flags & Payload::hasID && record.payload().id == id;
  });
}

OSErr searchByName(const Kind& kind, const char* name, const KMSCharacteristics* characteristics,
                   KMAtomContainer* found) {
  if (!name) return paramErr;
  // Makes a Pascal string with its length in the first byte, cut at 255 bytes, because EqualString
  // takes that form. Names that differ only after byte 255 therefore count as equal.
  const auto asPString = [](std::string_view text, Str255 string) {
    string[0] = static_cast<unsigned char>(text.copy(reinterpret_cast<char*>(string + 1), 255));
  };
  Str255 wanted;
  asPString(name, wanted);
  return search(kind, characteristics, found, [&](Component, const Record& record) {
    Str255 own;
    asPString(record.payloadName(), own);
    // The two false arguments make the comparison ignore case and diacritical marks.
    return record.payload().flags & Payload::hasName && EqualString(own, wanted, false, false);
  });
}

// Every capability asked for must be offered, extra ones do no harm: asking for binary 101 from a
// head with 100 leaves 001 and fails. A format of 0 in the request, as commonFormat gives for
// mixed descriptions, suits only heads whose own format is 0.
bool canDo(const Record& record, const KMSPacketizerSearchInfo& info) {
  const PacketizerHead& head = record.head();
  return (head.mediaType == 0 || head.mediaType == info.mediaType) &&
         (head.dataFormat == 0 || head.dataFormat == info.dataFormat) &&
         (info.capabilities & ~head.capabilities) == 0 && info.matrixType <= head.matrixType;
}

// The format that all sample descriptions share, or 0.
OSType commonFormat(Media media, std::int32_t first, std::int32_t last) {
  const OwnedHandle owned(QRMemNewHandle(0));
  const auto description = reinterpret_cast<SampleDescriptionHandle>(Handle{owned});
  OSType format = 0;
  for (std::int32_t i = first; i <= last; ++i) {
    if (GetMediaSampleDescription_priv(media, i, description) != noErr) return 0;
    // The first description has nothing to be compared with, as format is still 0 then.
    if (i > first && (*description)->format != format) return 0;
    format = (*description)->format;
  }
  return format;
}

// Opens the packetizer once and shows it each description in turn; a single refusal or unreadable
// description rules it out.
bool acceptsAll(Component packetizer, Media media, OSType mediaType, std::int32_t first, std::int32_t last) {
  OwnedInstance instance;
  if (OpenAComponent(packetizer, instance.out()) != noErr) return false;
  const OwnedHandle description(QRMemNewHandle(0));
  for (std::int32_t i = first; i <= last; ++i) {
    const auto typed = reinterpret_cast<SampleDescriptionHandle>(Handle{description});
    if (GetMediaSampleDescription_priv(media, i, typed) != noErr ||
        RTPMPPreflightMedia(instance, mediaType, typed) != noErr) {
      return false;
    }
  }
  return true;
}

}  // namespace

OSErr KMSFindMediaPacketizer(const KMSPacketizerSearchInfo* info, SampleDescriptionHandle description,
                             const KMSCharacteristics* characteristics, KMAtomContainer* found) {
  if (!info) return paramErr;
  return search(packetizers, characteristics, found, [&](Component component, const Record& record) {
    // The head is checked first, so a component is called only when its record already fits.
    // Without a description the head alone decides.
    return canDo(record, *info) &&
           (!description || RTPMPPreflightMedia(component, info->mediaType, description) == noErr);
  });
}

OSErr KMSFindMediaPacketizerForTrack(Track track, std::int32_t index,
                                     const KMSCharacteristics* characteristics, KMAtomContainer* found) {
  return withoutExceptions([&]() -> OSErr {
    if (!found) return paramErr;
    *found = nullptr;
    const Media media = GetTrackMedia_priv(track);
    if (!media) return paramErr;
    if (isChapterTrack(track)) return noHandlerFound;
    // Index 0 stands for all sample descriptions of the media, any other index for just that one.
    const std::int32_t first = index ? index : 1,
                       last = index ? index : GetMediaSampleDescriptionCount_priv(media);
    KMSPacketizerSearchInfo info{mediaTypeOf(media), commonFormat(media, first, last), 0, 0};
    const bool asksForConfiguration =
        characteristics &&
        std::any_of(characteristics->list, characteristics->list + characteristics->count,
                    [](const KMSCharacteristic& one) { return one.characteristic == 'conf'; });
    // When a configuration is asked for or the Option key is down, capabilities and matrix type
    // stay 0. canDo then demands nothing of them and goes by media type and format.
    if (!asksForConfiguration && !isOptionKeyDown()) findCapabilities(track, &info);
    return search(packetizers, characteristics, found, [&](Component component, const Record& record) {
      return canDo(record, info) && acceptsAll(component, media, info.mediaType, first, last);
    });
  });
}

OSErr KMSFindMediaPacketizerForPayloadID(std::uint32_t payload, const KMSCharacteristics* characteristics,
                                         KMAtomContainer* found) {
  return searchByID(packetizers, payload, characteristics, found);
}
OSErr KMSFindMediaPacketizerForPayloadName(const char* payload, const KMSCharacteristics* characteristics,
                                           KMAtomContainer* found) {
  return searchByName(packetizers, payload, characteristics, found);
}
OSErr KMSFindReassemblerForPayloadID(std::uint32_t payload, const KMSCharacteristics* characteristics,
                                     KMAtomContainer* found) {
  return searchByID(reassemblers, payload, characteristics, found);
}
OSErr KMSFindReassemblerForPayloadName(const char* payload, const KMSCharacteristics* characteristics,
                                       KMAtomContainer* found) {
  return searchByName(reassemblers, payload, characteristics, found);
}

OSErr KMSFindNetworkComponent(std::uint32_t flags, const OSType* request, KMAtomContainer* found) {
  constexpr std::uint32_t leavesOut = 1;
  if (!request || !found) return paramErr;
  *found = nullptr;
  OwnedContainer list;
  OSErr error = KMNewAtomContainer_priv(list.out());
  const ComponentDescription wanted{'netw', *request, 0, 0, 0};
  for (Component one = nullptr; error == noErr && (one = FindNextComponent(one, &wanted));) {
    OwnedInstance instance;
    if (OpenAComponent(one, instance.out()) != noErr) continue;
    std::uint8_t claims = 0;
    // The answer is reset on failure because the call may have written to it before it failed.
    if (KMSSMGetInfo(instance, 'qncp', &claims) != noErr) claims = 0;
    if ((claims && flags & leavesOut) || KMSSMGetInfo(instance, 'qnfi', request) != noErr) continue;
    const Big<std::uint32_t> value = claims ? 0 : 1;
    // Components with a claim go in at index 1, ahead of what is there, so of two such the one
    // found later comes first. Their atom holds 0, that of the others 1.
    error = KMInsertChild_priv(list, rootAtom, 'qnca', Word(one).to<KMAtomID>(), claims ? 1 : 0, sizeof value,
                               &value, nullptr);
  }
  // When nothing suits, the result is noErr with a null container, so callers have to check both.
  if (error == noErr && KMCountChildrenOfType_priv(list, rootAtom, 'qnca') > 0) *found = list.release();
  return error;
}

// Takes the atom at index 1 of the list, reads the value from its data and turns its ID back into
// the component. Either output may be null. A null list gives noHandlerFound.
OSErr KMSGetBestNetworkComponent(std::uint32_t flags, const OSType* request, std::uint32_t* value,
                                 Component* component) {
  OwnedContainer list;
  if (const OSErr error = KMSFindNetworkComponent(flags, request, list.out())) return error;
  KMAtomID id = 0;
  const KMAtom best = list ? KMFindChildByIndex_priv(list, rootAtom, 'qnca', 1, &id) : 0;
  if (!best) return noHandlerFound;
  Big<std::uint32_t> found;
  if (const OSErr error = KMCopyAtomDataToPtr_priv(list, best, false, sizeof found, &found, nullptr))
    return error;
  if (value) *value = found;
  if (component) *component = Word(id).to<Component>();
  return noErr;
}
