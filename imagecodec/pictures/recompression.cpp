/*
 * Makes a new picture by playing an old one into a port that is recording, with its pixels
 * compressed or its compressed images turned into pixels. recompress() settles the wish and opens
 * the codec, and run() then calls record() and write(). While recording, the replaced procedures
 * find the Recompression through the thread's storage and pass images on in their new form to the
 * standard pixel procedure. For a file, the recorded bytes go to file_ as they come, and its
 * contents replace the destination's at the end; in memory the finished handle is copied.
 */
#include "imagecodec/pictures/recompression.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include "host/clock.h"
#include "host/fixed.h"
#include "host/grevel/errors.h"
#include "host/grevel/owned_world.h"
#include "host/grevel/port_state.h"
#include "host/grevel/shapes.h"
#include "imagecodec/codec_manager.h"
#include "imagecodec/pictures/picture_head.h"
#include "imagecodec/pictures/picture_source.h"
#include "imagecodec/pixel_formats.h"
#include "imagecodec/references.h"
#include "kinemo/calls/image_codec.h"
#include "kinemo/errors.h"
#include "kinemo/matrices.h"
#include "kinemo/offscreen_worlds.h"

namespace {

// Seven eighths of the progress belong to the images; the rest is left for write().
constexpr Fixed imagesDone = 0xE000;
// Recorded bytes begin behind the header and the PictureRecord, which write() fills in last, once
// the size is known.
constexpr std::int64_t headEnd = PictureSource::headerSize + std::int64_t{sizeof(PictureRecord)};

// Makes this the thread's recompression, for the procedures of the port.
class CurrentRecompression {
 public:
  // The cancel flag is cleared on the way in and on the way out, so that a stop neither reaches
  // this recompression from before nor outlives it.
  CurrentRecompression(CodecThreadState& thread, Recompression* recompression)
      : thread_(thread), before_(std::exchange(thread.recompression, recompression)) {
    thread_.isCancelled = false;
  }
  ~CurrentRecompression() {
    thread_.recompression = before_;
    thread_.isCancelled = false;
  }
  CurrentRecompression(const CurrentRecompression&) = delete;
  CurrentRecompression& operator=(const CurrentRecompression&) = delete;

 private:
  CodecThreadState& thread_;
  Recompression* before_;
};

Recompression& current() { return *ICMGetPerThreadStorage()->recompression; }

bool IsGrayClut(CTabHandle colors) {
  const ColorTable& table = **colors;
  const std::uint32_t seed = table.seed;
  // Tables with these seeds, or with a single entry, count as grey without a look at their
  // colours.
  if (seed == 1 || seed == 33 || seed == 34 || seed == 36 || seed == 40 || table.last < 1) return true;
  // `last` is the index of the last entry: 255 means 256 entries to compare.
  return std::all_of(table.entries, table.entries + table.last + 1, [](const ColorSpec& entry) {
    return entry.red == entry.green && entry.green == entry.blue;
  });
}

// How the picture was recorded, which the new one takes over.
OSErr getRecording(const PicturePlace& source, Rect* frame, RecordingParameters* parameters) {
  if (!source.picture) return GetPictureFileHeader(source.file, frame, parameters);
  PictureHead head{};
  const auto handle = reinterpret_cast<Handle>(source.picture);
  const auto size = static_cast<std::size_t>(QRMemGetHandleSize(handle));
  if (size < sizeof head.picture) return paramErr;
  // A picture shorter than the 40 bytes of the head leaves the rest zero. Its version then reads
  // as 0, and recording() falls back on the frame and the usual resolution.
  std::memcpy(&head, *handle, std::min(size, sizeof head));
  *frame = head.picture.frame;
  *parameters = head.recording();
  return noErr;
}

}  // namespace

// --- The images

void Recompression::note(OSErr error) {
  // The first error is kept, as later ones may only follow from it.
  if (error == noErr || error_ != noErr) return;
  error_ = error;
  // The player stops when it sees it.
  LMSetGVErr(error);
}

bool Recompression::beginImage(const Rect& from) {
  // Picks up what went wrong in Grevel since the last image, so that no more images are worked on
  // after a failure.
  if (GVError() != noErr) note(GVError());
  if (error_ != noErr) return false;
  if (!progress_.client) return true;
  // The rows before this image count as done: with 100 of them and a height of 400, the progress
  // is a quarter. Images can overlap and add up to more than the height, hence the limit below.
  const std::int64_t rows = std::exchange(rows_, rows_ + (from.bottom - from.top));
  const std::int64_t done = height_ > 0 ? rows * fixedOne / height_ : 0;
  if (SmartProgressProc(1, std::min<std::int64_t>(done, imagesDone), &progress_) != noErr) note(codecAborted);
  return error_ == noErr;
}

// Greys are compressed as such, without a colour table.
std::int16_t Recompression::chooseDepth(const PixMap& map, CTabHandle* colors) const {
  constexpr std::int16_t greys = 32;
  *colors = wish_.colors;
  std::int16_t depth = wish_.depth;
  const bool isOwn = depth == 0 || depth == map.pixelSize;
  // The map's own colours serve only where its depth is kept and has a table. They would not fit
  // pixels of another depth.
  if (!*colors && isOwn && map.pixelSize <= 8) *colors = map.colorTable;
  if (depth == 0) depth = imageDepthOf(map);
  // 8 bits with a grey table become 40, which is above 8, so the next step drops the table.
  if (depth <= 8 && *colors && IsGrayClut(*colors)) depth = static_cast<std::int16_t>(depth + greys);
  if (depth > 8) *colors = nullptr;
  // A depth that the client asked for is taken without looking at what the codec can do.
  if (wish_.depth != 0) return depth;
  const auto depths = static_cast<std::uint16_t>(codecDepths_);
  std::int16_t best = GetBestDepth(depths, depth);
  // When the codec has nothing suitable for this depth, 32, 16, 8, 4, 2 and 1 are tried in turn,
  // and the first that gives an answer is used.
  for (std::int16_t other = 32; best == 0 && other > 0; other = static_cast<std::int16_t>(other / 2)) {
    best = GetBestDepth(depths, other);
  }
  return best;
}

OSErr Recompression::compressPixels(PixMapHandle map, const Rect& from, Purpose purpose,
                                    ImageDescriptionHandle description, SpooledData* data) const {
  CTabHandle colors;
  const std::int16_t depth = chooseDepth(**map, &colors);
  const auto codec = Word(wish_.codec).to<Component>();
  std::int32_t size = 0;
  // The data is made for the greatest size that the compression can reach, since the real one is
  // known only afterwards.
  OSErr error = GetMaxCompressionSize(map, &from, depth, wish_.quality, wish_.codecType, codec, &size);
  if (error != noErr) return error;
  // A probe differs only in how its data is set up. The compression call is the same, so it meets
  // the same errors of the codec.
  if (purpose == asProbe) {
    data->makeForNothing(size, spareBuffer_);
  } else {
    error = data->make(size, spareBuffer_, target_);
  }
  if (error != noErr) return error;
  return FCompressImage(map, &from, depth, wish_.quality, wish_.codecType, codec, colors, 0,
                        data->bufferSize(), data->flushProc(), nullptr, description, data->buffer());
}

// Compresses the part of the pixels that the map really has, then hands it as a compressed pixel
// map to the standard procedure, which works in the port that is recording.
OSErr Recompression::compress(const BitMap* source, const Rect& from, const Rect& to, std::int16_t mode,
                              RgnHandle mask) {
  const WholeRecord map(*source, WholeRecord::ofPort);
  const OwnedHandle made(QRMemNewHandleClear(sizeof(ImageDescription)));
  if (!map || !made) return memFullErr;
  // Of a wide image these may be only some of the columns, and the rectangles still those of all.
  Rect part, partTo;
  // Nothing in common means nothing to record, which is no error.
  if (!SectRect(&from, &map->bounds, &part)) return noErr;
  partTo = part;
  // The part is mapped as the whole is: with columns 0 to 200 going to 0 to 100, a part from 50 to
  // 100 goes to 25 to 50.
  MapRect(&partTo, &from, &to);
  const auto description = reinterpret_cast<ImageDescriptionHandle>(Handle{made});
  SpooledData data;
  OSErr error = compressPixels(map.handle(), part, forPicture, description, &data);
  if (error == noErr) error = data.beginReading((*description)->dataSize);
  PixMap image{};
  if (error == noErr) {
    // Only as much as the buffer holds is given as lying in memory; the data procedure is there
    // for what goes beyond it.
    error = SetCompressedPixMapInfo(&image, description, data.buffer(),
                                    std::min<std::int32_t>((*description)->dataSize, data.bufferSize()),
                                    data.dataProc(), nullptr);
  }
  if (error != noErr) return error;
  MatrixRecord matrix;
  // Maps from the bounds of the compressed image, not from `part`, because those bounds are what
  // is passed as its source rectangle.
  RectMatrix(&matrix, &image.bounds, &partTo);
  // Not through the port's own procedures, or it would come back here.
  const std::int16_t flags = std::exchange(isFirst_, false) ? std::int16_t{0} : std::int16_t{recordsNoLegend};
  // While isFirst_ is set the flags are 0; later images are recorded without a legend.
  InitCodecManager()->standardPixels(&image, &image.bounds, &matrix, mode, mask, nullptr, nullptr, flags);
  // The standard procedure returns nothing and leaves its result in the thread's storage.
  return ICMGetPerThreadStorage()->drawingResult;
}

// Stands in for the port's bits procedure. After an error, images are passed over, and what fails
// here is noted because the procedure has no result.
void Recompression::CompressStdBits(const BitMap* source, const Rect* from, const Rect* to, std::int16_t mode,
                                    RgnHandle mask) {
  Recompression& self = current();
  if (!self.beginImage(*from)) return;
  self.note(withoutExceptions([&] { return self.compress(source, *from, *to, mode, mask); }));
}

OSErr Recompression::makeWorld(const Rect& bounds, GWorldPtr* world) const {
  // A depth of 0 leaves the choice open and 24 is no pixel size of its own here, so both get
  // 32-bit pixels.
  const std::int16_t depth = wish_.depth == 0 || wish_.depth == 24 ? std::int16_t{32} : wish_.depth;
  return KMNewGWorld(world, static_cast<OSType>(depth), &bounds, wish_.colors, nullptr, 0);
}

// Draws the image at the depth that is wanted, as pixels.
OSErr Recompression::uncompress(const PixMap& source, const Placement& place) {
  constexpr std::int16_t flags = drawsThroughPortsBits | drawsThroughStandardBits;
  const PixelProcedure standard = InitCodecManager()->standardPixels;
  const auto result = [] { return ICMGetPerThreadStorage()->drawingResult; };
  ImageInRecord image;
  if (!image.read(source)) {
    // Pixels that are not compressed need no world in between and are passed on as they came.
    standard(&source, &place.from, place.matrix, place.mode, place.mask, place.matte, place.matteRect, flags);
    return result();
  }
  GWorldPtr made = nullptr;
  // The world has the bounds of the source rectangle, so the same coordinates hold in both steps.
  OSErr error = makeWorld(place.from, &made);
  if (error != noErr) return error;
  const OwnedWorld world(made);
  {
    const SavedWorld before;
    SetGWorld(made, nullptr);
    // Erased first, so that places the image does not cover are not left to chance.
    EraseRect(&place.from);
    // Matrix, mode, mask and matte are left out here and applied by the drawing below, or they
    // would take effect twice.
    error = PrivateDecompressImage(image, {.source = &place.from, .accuracy = place.accuracy});
  }
  if (error != noErr) return error;
  const PixMapHandle pixels = GetPortPixMap(made);
  LockPixels(pixels);
  // The saved world has come back at the end of the block. This call therefore draws in the port
  // that is recording and not in the world it reads from.
  standard(*pixels, &place.from, place.matrix, place.mode, place.mask, place.matte, place.matteRect, flags);
  return result();
}

void Recompression::UnCompressStdPix(const PixMap* source, const Rect* from, const MatrixRecord* matrix,
                                     std::int16_t mode, RgnHandle mask, const PixMap* matte,
                                     const Rect* matteRect, std::int16_t) {
  Recompression& self = current();
  if (!self.beginImage(*from)) return;
  Rect to = *from;
  // Only the answer matters, as the moved rectangle is not used. A matrix that TransformRect turns
  // down ends the recompression.
  if (matrix && !TransformRect(matrix, &to, nullptr)) return self.note(unimplementedEntry);
  // Fast drawing asks for the lower accuracy.
  const std::uint32_t accuracy = mode & fastDrawing ? 0x200 : 0x300;
  const Placement place{*from, matrix, mode, accuracy, mask, matte, matteRect};
  self.note(withoutExceptions([&] { return self.uncompress(*source, place); }));
}

// --- The picture

// Compresses a white band, so that a codec that cannot do it fails before anything is recorded.
OSErr Recompression::prepareCodec(const Rect& drawn) {
  CodecInfo info{};
  const auto error = static_cast<OSErr>(ImageCodecGetCodecInfo(wish_.codec, &info));
  if (error != noErr) return error;
  // chooseDepth needs these, so they are set before compressPixels is called below.
  codecDepths_ = info.formatFlags;
  spareBuffer_.reset(QRMemNewHandle(SpooledData::smallBuffer));
  const OwnedHandle description(QRMemNewHandleClear(sizeof(ImageDescription)));
  if (!spareBuffer_ || !description) return memFullErr;
  // One buffer is made and locked here, and compressPixels offers it to the data of every image.
  QRMemHSetState(spareBuffer_, lockedHandleState);

  constexpr std::int16_t usualHeight = 16, greatestHeight = 64;
  // A codec that names a least height from 1 to 64 gets a band of just that height: 8 gives 8
  // rows, while 0 or 100 gives the usual 16.
  const bool isHeight = info.minimumHeight >= 1 && info.minimumHeight <= greatestHeight;
  const Rect band{0, 0, isHeight ? static_cast<std::int16_t>(info.minimumHeight) : usualHeight,
                  static_cast<std::int16_t>(drawn.right - drawn.left)};
  GWorldPtr made = nullptr;
  if (const OSErr failure = makeWorld(band, &made)) return failure;
  const OwnedWorld world(made);
  const SavedWorld before;
  SetGWorld(made, nullptr);
  EraseRect(&band);
  SpooledData data;
  return compressPixels(GetPortPixMap(made), band, asProbe,
                        reinterpret_cast<ImageDescriptionHandle>(Handle{description}), &data);
}

// Takes the place of recording in memory. Bytes go out in the order they come, the first at
// headEnd, and nothing more is written after an error.
void Recompression::SpoolOutProc(const void* bytes, std::int16_t count) {
  Recompression& self = current();
  if (self.error_ != noErr) return;
  self.note(self.file_.write(headEnd + self.spooled_, bytes, count));
  self.spooled_ += count;
}

// Plays the source into a recording port. The order matters: the codec is tried first, and the
// procedures are in place before the picture is opened.
OSErr Recompression::record(const PicturePlace& source) {
  RecordingParameters parameters;
  if (const OSErr error = getRecording(source, &frame_, &parameters)) return error;
  const Rect& drawn = parameters.sourceRect;
  // The height against which beginImage counts its rows.
  height_ = drawn.bottom - drawn.top;
  if (wish_.compresses) {
    if (const OSErr error = prepareCodec(drawn)) return error;
  }

  // Nothing is drawn there.
  constexpr Rect dot{0, 0, 1, 1};
  GWorldPtr made = nullptr;
  if (const OSErr error = NewGWorld(&made, 32, &dot, nullptr, nullptr, 0)) return error;
  const OwnedWorld world(made);
  const SavedWorld before;
  SetGWorld(made, nullptr);
  GVProcs procedures;
  SetStdCProcs(&procedures);
  // One procedure is replaced: for compressing, the one that gets plain pixels, otherwise the one
  // that gets compressed ones.
  if (wish_.compresses) {
    procedures.bits = CompressStdBits;
  } else {
    procedures.pixel = UnCompressStdPix;
  }
  if (target_ != 0) procedures.putPic = SpoolOutProc;
  SetPortProcs(made, &procedures);
  ClipRect(&drawn);
  const PicHandle picture = OpenCPicture(&parameters);
  // Opening can fail without leaving an error in Grevel; it is then taken as lack of memory.
  if (!picture) return GVError() != noErr ? GVError() : OSErr{memFullErr};
  // Taken over at once, so the picture has an owner whatever fails after this.
  made_.reset(reinterpret_cast<Handle>(picture));
  // Drawn into the rectangle it was recorded with. The client is not passed on, because beginImage
  // already tells it.
  note(kmDoDrawPictureFile(source.picture, source.file, &drawn, wish_.dithering, nullptr, nullptr));
  // Recording is closed even when the drawing failed, and Grevel's error is read only then, so
  // that a failure to close is noted too.
  ClosePicture();
  note(GVError());
  // The procedures are local, so the port lets go of them before they end.
  SetPortProcs(made, nullptr);
  return error_;
}

OSErr Recompression::write(const PicturePlace& destination) {
  // The new picture takes over the frame of the old one.
  const auto picture = reinterpret_cast<PicHandle>(Handle{made_});
  (*picture)->frame = frame_;
  if (target_ == 0) {
    const auto to = reinterpret_cast<Handle>(destination.picture);
    const Size size = QRMemGetHandleSize(made_);
    // Resizing may move the block, so its address is taken only afterwards.
    if (const OSErr error = QRMemSetHandleSize(to, size)) return error;
    std::memcpy(*to, *Handle{made_}, static_cast<std::size_t>(size));
    return noErr;
  }
  (*picture)->size = static_cast<std::uint16_t>(std::int64_t{sizeof(PictureRecord)} + spooled_);
  constexpr char zeros[PictureSource::headerSize] = {};
  // Fills the gap that SpoolOutProc left in front: 512 zeros, then the PictureRecord with its
  // final size and frame.
  OSErr error = file_.write(0, zeros, sizeof zeros);
  if (error == noErr) error = file_.write(sizeof zeros, *picture, sizeof **picture);
  // Comes last and only after both writes went well, so an earlier failure never gets as far as
  // replacing the contents.
  return error == noErr ? file_.replaceContents(destination.file) : error;
}

OSErr Recompression::run(const PicturePlace& source, const PicturePlace& destination) {
  constexpr std::int16_t deepest = 40;
  // 0 leaves the depth to chooseDepth, and 33 to 40 are greys.
  if (wish_.depth < 0 || wish_.depth > deepest) return paramErr;
  CodecThreadState* thread = ICMGetPerThreadStorage();
  if (!thread) return memFullErr;
  const CurrentRecompression recompression(*thread, this);
  const ProgressInUse client(wish_.progress);
  if (client.get() && client.get()->procedure) {
    progress_.client = client.get();
    GetGWorld(&progress_.port, &progress_.device);
    progress_.startTime = TickCount();
  }
  constexpr std::int16_t updateMessage = 1, closeMessage = 2;
  const auto tell = [&](Fixed done) {
    return progress_.client ? static_cast<OSErr>(SmartProgressProc(updateMessage, done, &progress_))
                            : OSErr{noErr};
  };
  constexpr Fixed begun = 0x10;
  // Asks the client once before any work, so it can still stop at no cost.
  OSErr error = tell(begun);
  // A target of 0 means memory. SpoolOutProc is installed and file_ is used only for other values.
  target_ = destination.picture ? std::int16_t{0} : destination.file;
  // The file must exist before record(), which already writes to it.
  if (error == noErr && target_ != 0) error = file_.make(target_);
  if (error == noErr) error = record(source);
  if (error == noErr) error = tell(imagesDone);
  if (error == noErr) error = write(destination);
  // The end is told after a failure too, and the answer no longer counts.
  tell(fixedOne);
  if (progress_.isOpen) {
    // The client's closing call is made in the port and device that were current when run() began.
    const SavedWorld before;
    SetGWorld(progress_.port, progress_.device);
    progress_.client->procedure(closeMessage, 0, progress_.client->refCon);
  }
  return error;
}

// --- The calls

namespace {

OSErr recompress(const PicturePlace& source, const PicturePlace& destination, RecompressionWish wish,
                 bool compressAgain, Component codec) {
  InitCodecManager();
  if (!isColorTableOrNone(wish.colors)) return paramErr;
  // No codec type and 'raw ' both mean plain pixels, unless the client asks for compressing again.
  wish.compresses = compressAgain || (wish.codecType != 0 && wish.codecType != 'raw ');
  // Without a codec type, the depth and colours asked for give way to 32 bits and no table.
  if (wish.codecType == 0) {
    wish.depth = 32;
    wish.colors = nullptr;
  }
  return withoutExceptions([&]() -> OSErr {
    if (!wish.compresses) return Recompression(wish).run(source, destination);
    // The codec stays open until run() has returned, since the wish only refers to it.
    const CodecInUse compressor(codec, wish.codecType, true);
    if (!compressor) return compressor.error();
    wish.codec = compressor;
    return Recompression(wish).run(source, destination);
  });
}

}  // namespace

OSErr FCompressPicture(PicHandle source, PicHandle destination, std::int16_t depth, CTabHandle colors,
                       std::uint32_t quality, std::int16_t dithering, std::int16_t compressAgain,
                       const ICMProgressProcRecord* progress, OSType codecType, Component codec) {
  // Checked here because a place without a picture is taken to be a file, so NULL would turn into
  // file reference 0.
  if (!source || !destination) return paramErr;
  return recompress({.picture = source}, {.picture = destination},
                    {.depth = depth,
                     .colors = colors,
                     .quality = quality,
                     .dithering = dithering,
                     .codecType = codecType,
                     .progress = progress},
                    compressAgain != 0, codec);
}

OSErr CompressPicture(PicHandle source, PicHandle destination, std::uint32_t quality, OSType codecType) {
  // Depth 0 and no colours leave both to be chosen image by image.
  return FCompressPicture(source, destination, 0, nullptr, quality, ditherAsRecorded, false, nullptr,
                          codecType, anyCodec);
}

OSErr FCompressPictureFile(std::int16_t source, std::int16_t destination, std::int16_t depth,
                           CTabHandle colors, std::uint32_t quality, std::int16_t dithering,
                           std::int16_t compressAgain, const ICMProgressProcRecord* progress,
                           OSType codecType, Component codec) {
  // Neither place names a picture, which makes run() work on the files.
  return recompress({.file = source}, {.file = destination},
                    {.depth = depth,
                     .colors = colors,
                     .quality = quality,
                     .dithering = dithering,
                     .codecType = codecType,
                     .progress = progress},
                    compressAgain != 0, codec);
}

OSErr CompressPictureFile(std::int16_t source, std::int16_t destination, std::uint32_t quality,
                          OSType codecType) {
  return FCompressPictureFile(source, destination, 0, nullptr, quality, ditherAsRecorded, false, nullptr,
                              codecType, anyCodec);
}
