// ICC profiles of displays: header, a table of tags, and the tags' data.
#include "host/chromel.h"

#include <array>
#include <cmath>
#include <cstring>
#include <new>
#include <string>

#include "host/fixed.h"
#include "host/memory.h"
#include "host/mirel/number.h"
#include "host/mirel/string.h"
#include "host/text.h"

// The bytes are the whole profile and stay empty until CMMakeProfile fills them. The handle gets
// them only in CMUpdateProfile, and closing the profile does not dispose of it.
struct CMProfile {
  Handle location;
  std::string bytes;
};

namespace {

using Vector = std::array<double, 3>;
using Matrix = std::array<Vector, 3>;  // rows

// The white, with a Y of 1, to which adapted() brings the display's own white, and which the
// header states.
constexpr Vector connectionWhite{0.9642, 1, 0.8249};

Vector times(const Matrix& matrix, const Vector& v) {
  Vector result;
  for (int i = 0; i < 3; ++i) result[i] = matrix[i][0] * v[0] + matrix[i][1] * v[1] + matrix[i][2] * v[2];
  return result;
}

// Divides the transposed cofactors by the determinant, which must not be zero.
Matrix inverse(const Matrix& m) {
  Matrix result;
  for (int i = 0; i < 3; ++i) {
    for (int j = 0; j < 3; ++j) {
      // Counting round in threes gives each cofactor its sign without a factor of -1. For i = 0, j
      // = 1 the rows are 2 and 0, the columns 1 and 2: m[2][1] * m[0][2] - m[2][2] * m[0][1].
      const int a = (j + 1) % 3, b = (j + 2) % 3, c = (i + 1) % 3, d = (i + 2) % 3;
      result[i][j] = m[a][c] * m[b][d] - m[a][d] * m[b][c];
    }
  }
  // The first column of the result already holds the cofactors of the first row of m. So this must
  // come before the division.
  const double determinant = m[0][0] * result[0][0] + m[0][1] * result[1][0] + m[0][2] * result[2][0];
  for (Vector& row : result) {
    for (double& value : row) value /= determinant;
  }
  return result;
}

// How the eye's three receptors answer.
constexpr Matrix receptors{{{0.8951, 0.2664, -0.1614}, {-0.7502, 1.7135, 0.0367}, {0.0389, -0.0685, 1.0296}}};

// A colour under the white of the display as it looks under that of the connection space.
Vector adapted(const Vector& color, const Vector& white) {
  const Vector from = times(receptors, white), to = times(receptors, connectionWhite);
  Vector answer = times(receptors, color);
  // Each receptor is scaled by itself, so the display's white becomes exactly the connection
  // space's white, but for rounding.
  for (int i = 0; i < 3; ++i) answer[i] *= to[i] / from[i];
  return times(inverse(receptors), answer);
}

struct Display {
  std::string name;
  Vector gamma, x, y;  // of red, green and blue
  double whiteX, whiteY;
};

// The limits also keep later steps in range: colorAt() divides by y, and a gamma below 16 gives at
// most 4096 in gammaTag(). NaN fails both comparisons. The value may have been written even when
// the answer is false.
bool getNumber(MRDictionaryRef description, MRStringRef key, double* value) {
  const auto* number = static_cast<MRNumberRef>(MRDictionaryGetValue(description, key));
  if (!number || MRGetTypeID(number) != MRNumberGetTypeID()) return false;
  MRNumberGetValue(number, kMRNumberFloat64, value);
  return *value > 0 && *value < 16;
}

bool readDisplay(MRDictionaryRef description, Display* display) {
  const auto* type = static_cast<MRStringRef>(MRDictionaryGetValue(description, MRLiteral("profileType")));
  const auto* name = static_cast<MRStringRef>(MRDictionaryGetValue(description, MRLiteral("description")));
  char text[256];
  // A name that cannot be had as ASCII in the 256 bytes makes the whole description invalid.
  if (!MREqual(type, MRLiteral("displayRGB")) || !name ||
      !MRStringGetCString(name, text, sizeof text, encodingASCII)) {
    return false;
  }
  display->name = text;
  const MRStringRef keys[3][3] = {{MRLiteral("gammaR"), MRLiteral("phosphorRx"), MRLiteral("phosphorRy")},
                                  {MRLiteral("gammaG"), MRLiteral("phosphorGx"), MRLiteral("phosphorGy")},
                                  {MRLiteral("gammaB"), MRLiteral("phosphorBx"), MRLiteral("phosphorBy")}};
  for (int i = 0; i < 3; ++i) {
    if (!getNumber(description, keys[i][0], &display->gamma[i]) ||
        !getNumber(description, keys[i][1], &display->x[i]) ||
        !getNumber(description, keys[i][2], &display->y[i])) {
      return false;
    }
  }
  return getNumber(description, MRLiteral("whitePointx"), &display->whiteX) &&
         getNumber(description, MRLiteral("whitePointy"), &display->whiteY);
}

// From chromaticity to XYZ with a Y of 1: x = 0.3 and y = 0.6 give 0.5, 1 and about 0.167. So y
// must not be zero.
Vector colorAt(double x, double y) { return {x / y, 1, (1 - x - y) / y}; }

template <typename T>
void append(std::string& bytes, T value) {
  // Numbers in an ICC profile are big-endian, whatever the machine uses.
  const Big<T> stored(value);
  bytes.append(reinterpret_cast<const char*>(&stored), sizeof stored);
}

std::string colorTag(const Vector& color) {
  // The length is given because the literal contains zeros, at the first of which the string would
  // otherwise end.
  std::string tag("XYZ \0\0\0\0", 8);
  for (const double part : color) append(tag, X2Fix(part));
  return tag;
}

std::string gammaTag(double gamma) {
  // The count of 1 at the end says that a single number follows, a gamma in 8.8 fixed point, and
  // no table. A gamma of 2.2 is stored as 563.
  std::string tag("curv\0\0\0\0\0\0\0\1", 12);
  append(tag, static_cast<std::uint16_t>(std::lround(gamma * 256)));
  return tag;
}

std::string descriptionTag(const std::string& name) {
  std::string tag("desc\0\0\0\0", 8);
  // The length counts the zero that ends the name: "Main" has 5.
  append(tag, static_cast<std::uint32_t>(name.size() + 1));
  constexpr std::size_t emptyTextsInOtherEncodings = 78;
  return tag + name + std::string(1 + emptyTextsInOtherEncodings, '\0');
}

// Finds how strong the phosphors are, builds the nine tags, then lays out header, table and data.
// Table and data grow side by side, since each row needs the offset at which its data will begin.
std::string bytesOf(const Display& display) {
  const Vector white = colorAt(display.whiteX, display.whiteY);
  // How strong each phosphor shines so that together they give the white.
  Matrix phosphors;
  for (int i = 0; i < 3; ++i) {
    const Vector color = colorAt(display.x[i], display.y[i]);
    // Each phosphor is a column, so that the matrix times the strengths is the sum of the three
    // colours.
    for (int j = 0; j < 3; ++j) phosphors[j][i] = color[j];
  }
  const Vector strengths = times(inverse(phosphors), white);

  constexpr OSType colorTags[] = {'rXYZ', 'gXYZ', 'bXYZ'}, curveTags[] = {'rTRC', 'gTRC', 'bTRC'};
  std::pair<OSType, std::string> tags[9] = {{'desc', descriptionTag(display.name)},
                                            {'cprt', std::string("text\0\0\0\0\0", 9)},
                                            {'wtpt', colorTag(white)}};
  for (int i = 0; i < 3; ++i) {
    Vector color;
    // Still under the display's white. As adapted() is linear, the three adapted colours add up to
    // the white of the connection space.
    for (int j = 0; j < 3; ++j) color[j] = phosphors[j][i] * strengths[i];
    tags[3 + i] = {colorTags[i], colorTag(adapted(color, white))};
    tags[6 + i] = {curveTags[i], gammaTag(display.gamma[i])};
  }

  std::string table, data;
  append(table, std::uint32_t{std::size(tags)});
  // Offsets count from the start of the profile. Behind the header lie the count with 4 bytes and
  // nine rows of 12, so the data begins 112 bytes after it.
  const std::size_t dataStart = sizeof(CMProfileHeader) + sizeof(std::uint32_t) + std::size(tags) * 12;
  for (const auto& [type, tag] : tags) {
    append(table, type);
    append(table, static_cast<std::uint32_t>(dataStart + data.size()));
    // The size leaves out the padding that is added below.
    append(table, static_cast<std::uint32_t>(tag.size()));
    data += tag;
    // Every tag starts at a multiple of four within the data: the 14 bytes of a curve grow to 16.
    data.resize((data.size() + 3) / 4 * 4);
  }
  CMProfileHeader header{};
  header.size = static_cast<std::uint32_t>(dataStart + data.size());
  header.version = 0x02200000;
  header.profileClass = 'mntr';
  header.colorSpace = 'RGB ';
  header.connectionSpace = 'XYZ ';
  header.signature = 'acsp';
  header.whiteX = X2Fix(connectionWhite[0]);
  header.whiteY = X2Fix(connectionWhite[1]);
  header.whiteZ = X2Fix(connectionWhite[2]);
  return std::string(reinterpret_cast<const char*>(&header), sizeof header) + table + data;
}

}  // namespace

// A missing location gives paramErr, a failed allocation memFullErr, and both leave a null
// profile. CMCloseProfile frees what is made here.
OSErr CMNewProfile(CMProfileRef* profile, Handle location) {
  *profile = location ? new (std::nothrow) CMProfile{location, {}} : nullptr;
  return *profile ? noErr : location ? memFullErr : paramErr;
}

OSErr CMMakeProfile(CMProfileRef profile, MRDictionaryRef description) {
  return withoutExceptions([&]() -> OSErr {
    Display display;
    if (!profile || !description || !readDisplay(description, &display)) return paramErr;
    // The old bytes are replaced only once the new ones are complete, so a failure while building
    // keeps them.
    profile->bytes = bytesOf(display);
    return noErr;
  });
}

OSErr CMGetProfileHeader(CMProfileRef profile, CMProfileHeader* header) {
  // A profile that has not been made has no bytes, and thus no header to read or to set.
  if (!profile || profile->bytes.size() < sizeof *header) return paramErr;
  std::memcpy(static_cast<void*>(header), profile->bytes.data(), sizeof *header);
  return noErr;
}

OSErr CMSetProfileHeader(CMProfileRef profile, const CMProfileHeader* header) {
  if (!profile || profile->bytes.size() < sizeof *header) return paramErr;
  // Changes only the profile's own bytes; the handle learns of it in CMUpdateProfile.
  std::memcpy(profile->bytes.data(), header, sizeof *header);
  return noErr;
}

OSErr CMUpdateProfile(CMProfileRef profile) {
  if (!profile) return paramErr;
  return QRMemPtrToXHand(profile->bytes.data(), profile->location, static_cast<Size>(profile->bytes.size()));
}

OSErr CMCloseProfile(CMProfileRef profile) {
  // What has not been written by CMUpdateProfile is lost. Null is allowed.
  delete profile;
  return noErr;
}
