/*
 * Draws a picture, a picture file or a pixel map into a small offscreen world and records that
 * world as a new picture of at most 80 pixels a side. The three entry points check their arguments
 * and fill a ThumbnailSource; makeInto runs drawThumbnail on it and copies the result into the
 * caller's handle. From 8 bits up, greys excepted, the recording is compressed, with plain pixels
 * as the fallback. One StagedProgress joins the steps into a single scale for the client.
 */
#include "kinemo/thumbnails.h"

#include <algorithm>
#include <utility>

#include "host/clock.h"
#include "host/fixed.h"
#include "host/grevel/errors.h"
#include "host/grevel/owned_world.h"
#include "host/grevel/port_state.h"
#include "host/grevel/shapes.h"
#include "host/grevel/transfer.h"
#include "host/memory.h"
#include "imagecodec/codec_manager.h"
#include "imagecodec/pictures/depth_scan.h"
#include "imagecodec/pictures/saved_mark.h"
#include "imagecodec/single_images.h"
#include "imagesequence/smart_progress.h"
#include "kinemo/compressed_pixel_maps.h"
#include "kinemo/errors.h"
#include "kinemo/matrices.h"
#include "kinemo/picture_files.h"

namespace {

constexpr std::int16_t longestSide = 80;

// What the thumbnail is made of: the first that is not NULL or 0.
struct ThumbnailSource {
  PicHandle picture = nullptr;
  std::int16_t reference = 0;
  PixMapHandle pixels = nullptr;
  Rect rect{};

  bool isPicture() const { return !pixels; }
};

// Puts the steps of the work together for the client.
class StagedProgress {
 public:
  // Remembers the port that is current now, before drawThumbnail switches to its own world,
  // because tell calls the client in it.
  explicit StagedProgress(const ICMProgressProcRecord* client)
      : smart_{client, nullptr, nullptr, TickCount()} {
    GetGWorld(&smart_.port, &smart_.device);
  }
  ~StagedProgress() {
    if (smart_.isOpen) tell(closeMessage, 0);
  }
  // record_ holds this object's address, so a copy would report to the wrong object.
  StagedProgress(const StagedProgress&) = delete;
  StagedProgress& operator=(const StagedProgress&) = delete;

  // For the step that comes next, which makes up this part of the whole. NULL without a client.
  const ICMProgressProcRecord* next(Fixed part, bool opensAtOnce) {
    // The step before counts as finished. After a part of 3/4, a second one of 1/4 that is half
    // done reports 0.75 + 0.5 * 0.25 = 0.875.
    base_ += part_;
    part_ = part;
    smart_.opensAtOnce = opensAtOnce;
    return smart_.client ? &record_ : nullptr;
  }
  // Whatever the time: an answer other than 0 stops the work.
  OSErr tellDirectly(Fixed done) { return smart_.client ? tell(updateMessage, done) : OSErr{noErr}; }

 private:
  enum Message : std::int16_t { openMessage, updateMessage, closeMessage };

  OSErr tell(Message message, Fixed done) const {
    const SavedWorld before;
    SetGWorld(smart_.port, smart_.device);
    return smart_.client->procedure(message, done, smart_.client->refCon) == noErr ? noErr : codecAborted;
  }
  static ComponentResult report(Word message, Word done, Word refCon) {
    auto& self = *refCon.to<StagedProgress*>();
    const Fixed whole = self.base_ + FixMul(std::clamp(done.to<Fixed>(), 0, fixedOne), self.part_);
    return SmartProgressProc(message, whole, &self.smart_);
  }

  SmartProgress smart_;
  Fixed base_ = 0, part_ = 0;
  const ICMProgressProcRecord record_{report, this};
};

bool isDepth(std::int16_t depth) {
  // 33, 34, 36 and 40 are greys of 1, 2, 4 and 8 bits; 0 leaves the choice to the source.
  constexpr std::int16_t depths[] = {0, 1, 2, 4, 8, 16, 24, 32, 33, 34, 36, 40};
  return std::find(std::begin(depths), std::end(depths), depth) != std::end(depths);
}

// Fits the source into the largest size. The shorter side keeps at least one pixel.
Rect thumbnailRectFor(const Rect& source) {
  const int width = source.right - source.left, height = source.bottom - source.top;
  const int longest = std::max(width, height);
  const auto fitted = [&](int side) {
    if (longest <= longestSide) return static_cast<std::int16_t>(side);
    // Rounded to whole pixels: 640 by 480 gives 80 by (480 * 80 + 320) / 640 = 60. For 1000 by 3
    // the short side would come to 0, hence the 1.
    return static_cast<std::int16_t>(std::max((side * longestSide + longest / 2) / longest, 1));
  };
  return {0, 0, fitted(height), fitted(width)};
}

OSErr drawSource(const ThumbnailSource& source, const Rect& to, StagedProgress& progress) {
  if (source.isPicture()) {
    // That drawing reports only when it takes long: then it is time.
    return kmDoDrawPictureFile(source.picture, source.reference, &to, ditherEverything,
                               progress.next(fixedOne / 4 * 3, true), nullptr);
  }
  MatrixRecord matrix;
  RectMatrix(&matrix, &source.rect, &to);
  StdPix(*source.pixels, &source.rect, &matrix, ditherMode, nullptr, nullptr, nullptr, 0);
  return GVError();
}

// Records what the drawing draws. The error is looked at before ClosePicture clears it.
template <typename Draw>
OSErr record(const Rect& frame, PicHandle* picture, Draw draw) {
  *picture = OpenPicture(&frame);
  // A NULL picture must not pass for success, so a missing error code becomes memFullErr.
  if (!*picture) return GVError() == noErr ? OSErr{memFullErr} : GVError();
  // An error left over from before would otherwise be taken for one of this drawing.
  LMSetGVErr(noErr);
  draw();
  OSErr error = GVError();
  // Closed even after a failed draw, or the port would go on recording.
  ClosePicture();
  if (error == noErr) error = GVError();
  if (error != noErr) KillPicture(std::exchange(*picture, nullptr));
  return error;
}

OSErr recordCompressed(GWorldPtr world, const Rect& rect, std::uint32_t codecFlags,
                       const ICMProgressProcRecord* progress, PicHandle* picture) {
  constexpr std::uint32_t quality = 0x300;
  const PixMapHandle pixels = GetPortPixMap(world);
  std::int32_t size = 0;
  OSErr error = GetMaxCompressionSize(pixels, &rect, 32, quality, 'rpza', bestSpeedCodec, &size);
  if (error != noErr) return error;
  // This block and the description must live until record returns, since StdPix draws the image
  // from them.
  const OwnedHandle data(QRMemNewHandle(std::max(size, 1)));
  const OwnedHandle owned(QRMemNewHandleClear(sizeof(ImageDescription)));
  if (!data || !owned) return memFullErr;
  const auto description = reinterpret_cast<ImageDescriptionHandle>(static_cast<Handle>(owned));
  error = FCompressImage(pixels, &rect, 32, quality, 'rpza', bestSpeedCodec, nullptr, codecFlags, 0, nullptr,
                         progress, description, *data);
  if (error != noErr) return error;
  PixMap image{};
  error = SetCompressedPixMapInfo(&image, description, *data, 0, nullptr, nullptr);
  if (error != noErr) return error;
  return record(rect, picture, [&] {
    StdPix(&image, &image.bounds, nullptr, ditherMode, nullptr, nullptr, nullptr, drawsThroughPortsBits);
  });
}

OSErr recordPixels(GWorldPtr world, const Rect& rect, PicHandle* picture) {
  return record(rect, picture, [&] {
    const PixMap* pixels = *GetPortPixMap(world);
    // Copies the pixels onto themselves: the current port is this world, and what counts is that
    // the open picture records the call.
    CopyBits(pixels, pixels, &rect, &rect, ditherMode, nullptr);
  });
}

OSErr drawThumbnail(const ThumbnailSource& source, std::int16_t depth, const ICMProgressProcRecord* client,
                    PicHandle* thumbnail) {
  if (!isDepth(depth) || EmptyRect(&source.rect)) return paramErr;
  CodecThreadState* thread = ICMGetPerThreadStorage();
  if (!thread) return memFullErr;
  thread->isCancelled = false;
  StagedProgress progress(client);
  const Rect rect = thumbnailRectFor(source.rect);
  if (depth == 0) {
    depth = source.isPicture() ? depthOfPicture(source.picture, source.reference)
                               : depthOfPixels(**source.pixels);
  }
  constexpr std::int16_t usualDepth = 8;
  // The source may yield no depth, or one that is not in the list; 8 then stands in.
  if (depth == 0 || !isDepth(depth)) depth = usualDepth;
  const bool isGrey = depth > 32, isCompressed = !isGrey && depth >= 8;

  const OwnedHandle colors(isGrey ? reinterpret_cast<Handle>(GetCTable(depth)) : nullptr);
  if (isGrey && !colors) return memFullErr;  // without them the world would have the usual ones
  // 40 gives a world of 8 bits with a grey table, 8 to 32 give one of 32 bits for the compressor,
  // and 1, 2 and 4 stay as they are.
  const auto worldDepth = static_cast<std::int16_t>(isGrey ? depth - 32 : isCompressed ? 32 : depth);
  GWorldPtr made = nullptr;
  OSErr error = NewGWorld(&made, worldDepth, &rect, reinterpret_cast<CTabHandle>(static_cast<Handle>(colors)),
                          nullptr, 0);
  if (error != noErr) return error;
  const OwnedWorld world(made);
  // Declared after world, so it is destroyed first: the earlier port is back before the world goes
  // away.
  const SavedWorld before;
  SetGWorld(made, nullptr);
  EraseRect(&rect);
  ClipRect(&rect);
  error = drawSource(source, rect, progress);
  if (error != noErr) return error;

  const bool tells = source.isPicture();
  if (isCompressed) {
    // Drawing a pixel map reports nothing, so its compression makes up the whole scale; after a
    // picture only the last quarter is left.
    const ICMProgressProcRecord* rest = progress.next(source.isPicture() ? fixedOne / 4 : fixedOne, false);
    error = recordCompressed(made, rect, source.isPicture() ? wasCompressedBefore : 0, rest, thumbnail);
    // A stop by the client ends the work. Other errors, such as too little memory for the
    // compressed data, fall through to plain pixels.
    if (error == codecAborted) return error;
    if (error == noErr) {
      if (tells) progress.tellDirectly(fixedOne);
      return noErr;
    }
  }
  if (tells && progress.tellDirectly(0) != noErr) return codecAborted;
  error = recordPixels(made, rect, thumbnail);
  if (error == noErr && tells && progress.tellDirectly(fixedOne) != noErr) {
    // The recording is complete by now, but a client that says stop gets no thumbnail, so it is
    // disposed of.
    KillPicture(std::exchange(*thumbnail, nullptr));
    return codecAborted;
  }
  return error;
}

OSErr makeInto(PicHandle thumbnail, const ThumbnailSource& source, std::int16_t depth,
               const ICMProgressProcRecord* progress) {
  return withoutExceptions([&]() -> OSErr {
    const ProgressInUse client(progress);
    const bool isTold = client.get() && client.get()->procedure;
    PicHandle made = nullptr;
    const OSErr error = drawThumbnail(source, depth, isTold ? client.get() : nullptr, &made);
    // Owns the recording from here, so it is freed whether or not the copy succeeds. The caller's
    // handle is not written to until the drawing has succeeded.
    const OwnedHandle result(reinterpret_cast<Handle>(made));
    if (error != noErr) return error;
    return QRMemPtrToXHand(*result, reinterpret_cast<Handle>(thumbnail), QRMemGetHandleSize(result));
  });
}

}  // namespace

OSErr MakeThumbnailFromPicture(PicHandle picture, std::int16_t depth, PicHandle thumbnail,
                               const ICMProgressProcRecord* progress) {
  InitCodecManager();
  // The frame is read from the handle below, so the block must hold at least a whole
  // PictureRecord.
  if (!picture || !thumbnail ||
      QRMemGetHandleSize(reinterpret_cast<Handle>(picture)) < Size{sizeof(PictureRecord)}) {
    return paramErr;
  }
  return makeInto(thumbnail, {.picture = picture, .rect = (**picture).frame}, depth, progress);
}

OSErr MakeThumbnailFromPictureFile(std::int16_t reference, std::int16_t depth, PicHandle thumbnail,
                                   const ICMProgressProcRecord* progress) {
  InitCodecManager();
  if (!thumbnail) return paramErr;
  // Made before the header is read, so the mark goes back to the caller's place whether the
  // thumbnail succeeds or fails.
  const SavedMark mark(reference);
  Rect frame;
  if (const OSErr error = GetPictureFileHeader(reference, &frame, nullptr)) return error;
  return makeInto(thumbnail, {.reference = reference, .rect = frame}, depth, progress);
}

OSErr MakeThumbnailFromPixMap(PixMapHandle source, const Rect* sourceRect, std::int16_t depth,
                              PicHandle thumbnail, const ICMProgressProcRecord* progress) {
  InitCodecManager();
  if (!source || !*source || !thumbnail) return paramErr;
  return makeInto(thumbnail, {.pixels = source, .rect = sourceRect ? *sourceRect : (**source).bounds}, depth,
                  progress);
}
