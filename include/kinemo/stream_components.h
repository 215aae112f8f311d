// Finding the components that streams need, and sample descriptions that several of them share.
//
// A search answers a new atom container with an atom for each component that suits, the best one first. The
// atom's number is the component. Packetizers ('rtpm') and reassemblers ('rtpr') say what they can do in
// their resources 'pcki' and 'rsmi' with ID 1: records, one behind the other, of which the atom holds the one
// that suits. A record holds, with the high byte of each number first:
//
//   only in 'pcki'   the media type and the data format (0: any), 4 bytes of 0, the capabilities below, each
//                    in 4 bytes; the type of matrix in one byte; 3 bytes of 0
//   count            4 bytes, and so many characteristics: a code and a value, 4 bytes each
//   payload          4 bytes of flags (1: it has a number, 2: a name), the number in one byte, 3 bytes of 0
//   name             of the payload, with a closing zero, then zeros up to a multiple of 4 bytes
#pragma once

#include "host/components.h"
#include "kinemo/types.h"

// What counts in a search: the first characteristic. With an order below 1 large values come first, else
// small ones, and then components without it. If the first one is 'conf', only components with its value
// among their configurations suit, and the second one counts.
struct KMSCharacteristic {
  OSType characteristic;
  std::int32_t order;
};
struct KMSCharacteristics {
  std::uint32_t count;
  KMSCharacteristic list[1];
};

// What a packetizer has to do.
enum KMSPacketizerCapabilities : std::uint32_t {
  kmsOtherRates = 0x1,
  kmsOverlaps = 0x2,  // other pictures
  kmsVolume = 0x4,
  kmsBalance = 0x8,
  kmsGraphicsModes = 0x10,
  kmsGaps = 0x20
};
struct KMSPacketizerSearchInfo {
  OSType mediaType, dataFormat;
  std::uint32_t capabilities;
  std::uint8_t matrixType;  // as GetMatrixType answers it
};

using KMSampleDesc = struct OpaqueKMSampleDesc*;

extern "C" {

// The characteristics may be NULL. With a description only packetizers suit that accept it.
OSErr KMSFindMediaPacketizer(const KMSPacketizerSearchInfo* info, SampleDescriptionHandle description,
                             const KMSCharacteristics* characteristics, KMAtomContainer* found);
// For all that the track does, and for one of its sample descriptions or, with 0, all of them. noHandlerFound
// for a track of chapters, which is not sent.
OSErr KMSFindMediaPacketizerForTrack(Track track, std::int32_t descriptionIndex,
                                     const KMSCharacteristics* characteristics, KMAtomContainer* found);
OSErr KMSFindMediaPacketizerForPayloadID(std::uint32_t payload, const KMSCharacteristics* characteristics,
                                         KMAtomContainer* found);
OSErr KMSFindMediaPacketizerForPayloadName(const char* payload, const KMSCharacteristics* characteristics,
                                           KMAtomContainer* found);
OSErr KMSFindReassemblerForPayloadID(std::uint32_t payload, const KMSCharacteristics* characteristics,
                                     KMAtomContainer* found);
OSErr KMSFindReassemblerForPayloadName(const char* payload, const KMSCharacteristics* characteristics,
                                       KMAtomContainer* found);

// Network components ('netw') for a request, which begins with their subtype: atoms 'qnca', whose value is 0
// for those that claim the quality 'qncp', and these come first. With flag 1 they are left out. NULL when
// there are none.
OSErr KMSFindNetworkComponent(std::uint32_t flags, const OSType* request, KMAtomContainer* found);
OSErr KMSGetBestNetworkComponent(std::uint32_t flags, const OSType* request, std::uint32_t* value,
                                 Component* component);

// --- Sample descriptions with a count of references. The seed tells them apart, unless it is -1: then their
// bytes do.

OSErr KMSampleDesc_Create(SampleDescriptionHandle description, bool ownsDescription, OSType mediaType,
                          std::int32_t index, std::int32_t seed, KMSampleDesc* object);
OSErr KMSampleDesc_Copy(KMSampleDesc object, KMSampleDesc* copy);
void KMSampleDesc_Retain(KMSampleDesc object);
void KMSampleDesc_Release(KMSampleDesc object);
SampleDescriptionHandle KMSampleDesc_GetSampleDescriptionHandle(KMSampleDesc object);
OSErr KMSampleDesc_CopySampleDescriptionHandle(KMSampleDesc object, SampleDescriptionHandle* copy);
std::int16_t KMSampleDesc_GetDataRefIndex(KMSampleDesc object);
std::int32_t KMSampleDesc_GetIndex(KMSampleDesc object);
std::int32_t KMSampleDesc_GetSeedNum(KMSampleDesc object);
void KMSampleDesc_SetSeedNum(KMSampleDesc object, std::int32_t seed);
OSType KMSampleDesc_GetMediaType(KMSampleDesc object);
bool KMSampleDesc_IsEqual(KMSampleDesc a, KMSampleDesc b);
bool KMSampleDesc_IsEqualSampleDescriptionHandle(KMSampleDesc object, SampleDescriptionHandle description);

}  // extern "C"
