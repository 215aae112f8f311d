// Chromel, colour management: profiles in the format of the International Color Consortium.
#pragma once

#include "host/errors.h"
#include "host/mirel/dictionary.h"

struct CMDateTime {
  Big<std::uint16_t> year, month, day, hours, minutes, seconds;
};

// What every profile begins with.
struct CMProfileHeader {
  Big<std::uint32_t> size;
  Big<OSType> maker;
  Big<std::uint32_t> version;
  Big<OSType> profileClass, colorSpace, connectionSpace;
  CMDateTime created;
  Big<OSType> signature, platform;
  Big<std::uint32_t> flags;
  Big<OSType> deviceManufacturer, deviceModel;
  Big<std::uint32_t> attributes[2], renderingIntent;
  Big<std::int32_t> whiteX, whiteY, whiteZ;  // 16.16
  Big<OSType> creator;
  std::uint8_t reserved[44];
};
static_assert(sizeof(CMProfileHeader) == 128);

struct CMProfile;
using CMProfileRef = CMProfile*;

// Begins a new profile, which CMUpdateProfile will write into the handle.
OSErr CMNewProfile(CMProfileRef* profile, Handle location);

// Fills the profile from a description of a display: "profileType" is "displayRGB", "description" a text, and
// numbers say the rest: "gammaR", "gammaG", "gammaB", the chromaticities "phosphorRx", "phosphorRy" and so on
// for G and B, and "whitePointx", "whitePointy". paramErr when one is missing or cannot be.
OSErr CMMakeProfile(CMProfileRef profile, MRDictionaryRef description);

OSErr CMGetProfileHeader(CMProfileRef profile, CMProfileHeader* header);
OSErr CMSetProfileHeader(CMProfileRef profile, const CMProfileHeader* header);
OSErr CMUpdateProfile(CMProfileRef profile);
OSErr CMCloseProfile(CMProfileRef profile);
