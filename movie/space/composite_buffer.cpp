// The offscreen world in which a movie's tracks are put together.
#include <utility>

#include "host/cut.h"
#include "host/drop_error.h"
#include "host/errors.h"
#include "host/grevel/owned_rgn.h"
#include "host/grevel/screen_pixels.h"
#include "host/grevel/transfer.h"
#include "host/grevel/worlds.h"
#include "host/memory.h"
#include "imagecodec/image_descriptions.h"
#include "imagecodec/pixel_transfer.h"
#include "kinemo/calls/media_handler.h"
#include "kinemo/matrices.h"
#include "kinemo/sequence_parameters.h"
#include "movie/change.h"
#include "movie/coverage.h"
#include "movie/movie.h"
#include "movie/movie_regions.h"
#include "movie/records.h"
#include "movie/space/depth.h"
#include "movie/valid.h"

namespace {

constexpr std::uint32_t sequenceHint = 0x400000, sequenceFlag = 0x100;
constexpr std::int16_t fewestBitsForSequence = 8;

// What the buffer must be like. A movie that no device shows gets one of a single bit.
struct Format {
  Rect box;
  std::int16_t depth = 1;
  GDHandle device = nullptr;
  CTabHandle colors = nullptr;

  // A format without a colour table has the seed 0. MakeCompositeBuffer_priv keeps the seed with
  // the buffer, so that fits() can tell when the device's colours have changed since.
  std::uint32_t seed() const { return colors ? std::uint32_t{(*colors)->seed} : 0; }
};

bool isActiveScreen(GDHandle device) {
  constexpr std::uint16_t both = deviceIsScreen | deviceIsActive;
  return ((*device)->flags & both) == both;
}

// What the port can show of its coordinates. A window may still be moved across all screens.
Rect reachOf(CGrafPtr port) {
  const Rect& pixels = (*GetPortPixMap(port))->bounds;
  if (IsPortOffscreen(port)) return pixels;
  Rect all = (*GetDeviceList())->rect;
  for (GDHandle device = GetDeviceList(); device; device = GetNextDevice(device))
    UnionRect(&all, &(*device)->rect, &all);
  const int width = all.right - all.left, height = all.bottom - all.top;
  // The port's pixels are widened on each side by the size of all screens together. With one
  // screen of 1024 by 768 and pixels from -100 to 668 down and -200 to 824 across, the reach is
  // -868 to 1436 down and -1224 to 1848 across.
  return {cut(pixels.top - height), cut(pixels.left - width), cut(pixels.bottom + height),
          cut(pixels.right + width)};
}

// False when the movie is better drawn without a buffer.
bool chooseFormat(Movie movie, Format* format) {
  format->box = (*movie)->space.movieBox;
  if (RgnHandle composite = (*movie)->space.compositeRgn) GetRegionBounds(composite, &format->box);
  if (const CGrafPtr port = (*movie)->port; port && !IsPortClosed(port)) {
    // Films can claim any size. One that nobody sees gets a pixel.
    const Rect reach = reachOf(port),
               corner{format->box.top, format->box.left, cut(format->box.top + 1), cut(format->box.left + 1)};
    // The corner has to be worked out before this, since SectRect empties its result when the
    // rectangles do not meet. A movie at 5000, 5000 outside the reach gets the box from there to
    // 5001, 5001.
    if (!SectRect(&format->box, &reach, &format->box)) format->box = corner;
  }
  if (EmptyRect(&format->box)) return false;
  GDHandle device = nullptr;
  const std::int16_t depth = depthOfMovie(movie, &device);
  // The defaults of Format stand: one bit, no device, no colours. The buffer flags are not looked
  // at in this case.
  if (depth == 0) return true;
  format->depth = depth;
  format->device = device;
  // This is the device's own table, borrowed and not copied, so nobody may dispose of it through
  // the format.
  format->colors = (*(*device)->pixMap)->colorTable;
  return isActiveScreen(device) && !((*movie)->coverage.bufferFlags & neverMakeCompositeBuffer);
}

// The bounds must be equal and not just large enough, so a movie that shrinks gets a new buffer as
// well as one that grows.
bool fits(const MovieCoverage& coverage, const Format& format) {
  return coverage.compositeGWorld && coverage.compositeDevice == format.device &&
         coverage.compositeCTSeed == format.seed() &&
         (*GetPortPixMap(coverage.compositeGWorld))->bounds == format.box;
}

// May be called when there is no sequence. The field is already null when CDSequenceEnd runs, so
// the same sequence is not ended twice.
void endSequence(Movie movie) {
  MovieCoverage& coverage = (*movie)->coverage;
  if (coverage.compositeSequence) CDSequenceEnd(std::exchange(coverage.compositeSequence, nullptr));
  replaceRegion(&coverage.compositeSequenceRgn, nullptr);
}

// Begins the sequence that copies the buffer to the movie's port. Without one the copy is made by hand.
OSErr beginSequence(Movie movie, GWorldPtr world, const Rect& box) {
  ImageDescriptionHandle description = nullptr;
  const OSErr error = MakeImageDescriptionForPixMap(GetPortPixMap(world), &description);
  if (error != noErr) return error;
  const OwnedHandle owned(reinterpret_cast<Handle>(description));
  MatrixRecord matrix = identityMatrix;
  // The description gives the size of the pixels but not their place, so the matrix moves them to
  // the corner of the box. The factor turns whole pixels into Fixed: 10 becomes 0xA0000.
  TranslateMatrix(&matrix, box.left * 0x10000, box.top * 0x10000);
  OwnedRgn region(NewRgn());
  ICMSequence sequence = nullptr;
  MovieCoverage& coverage = (*movie)->coverage;
  if (!region || DecompressSequenceBegin(&sequence, description, (*movie)->port, (*movie)->gdevice, nullptr,
                                         &matrix, ditherMode, nullptr, 0, 0x200, nullptr) != noErr) {
    // This is no error for the caller, since the copy can be made by hand. The coverage has not
    // been touched yet, and the region goes with its owner.
    return noErr;
  }
  if ((*movie)->info.playHints & sequenceHint) SetDSequenceFlags(sequence, sequenceFlag, sequenceFlag);
  coverage.compositeSequence = sequence;
  // From here the coverage owns the region, and endSequence gives it up together with the
  // sequence.
  coverage.compositeSequenceRgn = region.release();
  return noErr;
}

// Takes the world out of the movie. Its media still draw into it until they are told.
GWorldPtr takeWorld(Movie movie) {
  (*movie)->coverage.compositeDevice = nullptr;
  // The caller now has the world and must see to its disposal, unless it is the client's.
  return std::exchange((*movie)->coverage.compositeGWorld, nullptr);
}

// Call this when the coverage already holds the new world, or null, and before the old one is
// disposed of. Otherwise a handler could go on drawing into memory that is gone.
void tellMedia(Movie movie) {
  dropError("the handlers are only told", ForEachMedia_priv(movie, CallMediaGWorldChanged, movie));
}

// The client's buffer in place of one of the movie's own. It stays the client's.
void useClientsBuffer(Movie movie) {
  MovieCoverage& coverage = (*movie)->coverage;
  coverage.bufferInUse = true;
  if (coverage.compositeGWorld == coverage.bufferGWorld) return;
  GWorldPtr old = takeWorld(movie);
  endSequence(movie);
  coverage.compositeGWorld = coverage.bufferGWorld;
  coverage.compositeDevice = coverage.bufferGDevice;
  tellMedia(movie);
  // The client's present buffer has returned early above, so it is not what is disposed of here.
  if (old) DisposeGWorld(old);
}

OSErr giveBuffer(Media media, Word) {
  const MovieCoverage& coverage = (*(*(*media)->track)->movie)->coverage;
  if ((*media)->handler) {
    MediaSetOffScreenBuffer((*media)->handler, coverage.bufferGWorld, coverage.bufferGDevice);
  }
  return noErr;
}

}  // namespace

OSErr MakeCompositeBuffer_priv(Movie movie) {
  if (!isValid(movie)) return invalidMovie;
  // A buffer from the client goes before everything else: neither the format nor the flags are
  // considered.
  if ((*movie)->coverage.bufferGWorld) {
    useClientsBuffer(movie);
    return noErr;
  }
  Format format;
  if (!chooseFormat(movie, &format)) {
    // This comes first because disposing of a world clears bufferInUse, which is set again below.
    DisposeCompositeBuffer_priv(movie, true);
    // The movie puts its tracks together all the same, in its port.
    (*movie)->coverage.bufferInUse = true;
    (*movie)->coverage.bufferWanted = false;
    return noErr;
  }
  if (fits((*movie)->coverage, format)) return noErr;

  // The old world leaves the movie now but lives on until the media have been told of its
  // successor, so for a while both take up memory.
  GWorldPtr old = takeWorld(movie), world = nullptr;
  endSequence(movie);
  // The depth serves as the pixel format. With noNewDevice the world uses the given device instead
  // of getting one of its own.
  KMNewGWorld(&world, static_cast<OSType>(format.depth), &format.box, format.colors, format.device,
              format.device ? std::uint32_t{noNewDevice} : 0);
  OSErr error = noErr;
  // The order of the tests matters: GiveFinePixels changes the world, and is reached only if the
  // port has fine pixels itself.
  const bool isFine = world && (*movie)->port && GetFinePixels(*GetPortPixMap((*movie)->port), nullptr) > 1 &&
                      GiveFinePixels(world) == noErr;
  // A sequence would bring only the world's own pixels.
  if (world && !isFine && format.depth >= fewestBitsForSequence)
    error = beginSequence(movie, world, format.box);
  MovieCoverage& coverage = (*movie)->coverage;
  coverage.compositeGWorld = world;
  coverage.compositeDevice = format.device;
  coverage.compositeCTSeed = format.seed();
  // If there is no world, compositeGWorld is null as well, so fits() fails and the next call tries
  // again.
  coverage.bufferInUse = world != nullptr;
  tellMedia(movie);
  if (old) DisposeGWorld(old);
  return recorded(error);
}

// With keep, a world of the movie's own is handed to the caller, who must dispose of it; without,
// it is disposed of here. A client's world is neither handed over nor disposed of, and *keep stays
// null.
void DisposeCompositeBuffer2(Movie movie, bool tellsMedia, GWorldPtr* keep) {
  if (keep) *keep = nullptr;
  if (!isValid(movie)) return;
  if (GWorldPtr world = takeWorld(movie)) {
    const bool isClients = world == (*movie)->coverage.bufferGWorld;
    (*movie)->coverage.bufferInUse = false;
    // The movie no longer has the world at this point, but it still exists. Whoever passes false
    // must keep the media from drawing into it afterwards.
    if (tellsMedia) tellMedia(movie);
    if (isClients) {
      // It may serve again.
    } else if (keep) {
      *keep = world;
    } else {
      DisposeGWorld(world);
    }
  }
  endSequence(movie);
}

void chooseCompositeBuffer(Movie movie) {
  MovieCoverage& coverage = (*movie)->coverage;
  if (coverage.bufferWanted) {
    dropError("without a buffer the tracks are drawn one after the other", MakeCompositeBuffer_priv(movie));
  } else if (coverage.bufferInUse) {
    // The flag can be set without any buffer, when MakeCompositeBuffer_priv has left the tracks to
    // be put together in the port. That is why it is tested rather than compositeGWorld, and the
    // region is dropped in that case too.
    coverage.bufferInUse = false;
    replaceRegion(&(*movie)->space.compositeRgn, nullptr);
    DisposeCompositeBuffer_priv(movie, true);
  }
}

void DisposeCompositeBuffer_priv(Movie movie, bool tellsMedia) {
  DisposeCompositeBuffer2(movie, tellsMedia, nullptr);
}

OSErr SetMovieCompositeBufferFlags_priv(Movie movie, std::uint32_t flags) {
  if (!isValid(movie)) return invalidMovie;
  if ((*movie)->coverage.bufferFlags == flags) return noErr;
  (*movie)->coverage.bufferFlags = flags;
  // Brings the movie's box and composite region up to date first, because chooseFormat takes the
  // size of the buffer from them.
  CheckCoverage_priv(movie, -1);
  dropError("without a buffer the tracks are drawn one after the other", MakeCompositeBuffer_priv(movie));
  countChange(movie);
  return noErr;
}

OSErr GetMovieCompositeBufferFlags_priv(Movie movie, std::uint32_t* flags) {
  if (!isValid(movie)) return invalidMovie;
  if (!flags) {
    return recorded(paramErr);
  }
  *flags = (*movie)->coverage.bufferFlags;
  return noErr;
}

void SetMovieBufferGWorld_priv(Movie movie, GWorldPtr world, GDHandle device) {
  if (!isValid(movie)) return;
  MovieCoverage& coverage = (*movie)->coverage;
  // Remembered before it is overwritten: the world taken out below may be this one, which belongs
  // to the client, or one of the movie's own. Only the latter may be disposed of.
  const GWorldPtr oldOfClient = coverage.bufferGWorld;
  GWorldPtr old = takeWorld(movie);
  endSequence(movie);
  coverage.bufferGWorld = world;
  coverage.bufferGDevice = device;
  // A null world takes the client's buffer away. The movie then has none until the coverage is
  // checked again and one of its own is made, if still wanted.
  if (coverage.bufferInUse) {
    coverage.compositeGWorld = world;
    coverage.compositeDevice = device;
    tellMedia(movie);
  }
  if (old && old != oldOfClient) DisposeGWorld(old);
  coverageChanged(movie);  // the new one is empty
  // giveBuffer reads the world and device from the coverage, so both must be set by now.
  dropError("the handlers are only told", ForEachMedia_priv(movie, giveBuffer, nullptr));
}
