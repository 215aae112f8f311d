// Drawing pictures from memory, files and procedures.
#include <algorithm>
#include <cstring>

#include "host/clock.h"
#include "host/files.h"
#include "host/fixed.h"
#include "host/grevel/port_state.h"
#include "imagecodec/codec_manager.h"
#include "imagecodec/picture_opcodes/picture_data.h"
#include "imagecodec/pictures/own_procedures.h"
#include "imagecodec/pictures/picture_head.h"
#include "imagecodec/pictures/picture_source.h"
#include "imagecodec/pictures/saved_mark.h"
#include "imagecodec/pixels/plain_pixels.h"
#include "imagecodec/single_images.h"
#include "kinemo/compressed_pixel_maps.h"
#include "kinemo/errors.h"

namespace {

constexpr OSErr notAllowedToOpen = -158;  // a progress procedure said stop

// Tells the client how far the drawing is, but only when it takes long.
class PictureProgress {
 public:
  // A record without a procedure counts as no client. The current port and device are kept,
  // because the client is later called in the middle of drawing, when others may be current.
  explicit PictureProgress(const ICMProgressProcRecord* client)
      : client_(client && client->procedure ? client : nullptr), time_(TickCount()) {
    GetGWorld(&port_, &device_);
  }
  ~PictureProgress() {
    // Closing is told only after opening, so a client that heard nothing of a quick drawing hears
    // nothing of its end either.
    if (isOpen_) tell(closeMessage, 0);
  }
  PictureProgress(const PictureProgress&) = delete;
  PictureProgress& operator=(const PictureProgress&) = delete;

  explicit operator bool() const { return client_; }

  OSErr report(std::int64_t done, std::int64_t all) {
    constexpr std::uint32_t patience = 120, interval = 8;  // ticks
    // Nothing is told for the first 120 ticks; then comes the opening message, and after it
    // updates at least 8 ticks apart. The unsigned difference stays right when the tick count
    // wraps round.
    if (!client_ || TickCount() - time_ < (isOpen_ ? interval : patience)) return noErr;
    time_ = TickCount();
    // 300 of 1200 bytes give 0x4000, a quarter of 0x10000. The count is clamped because seeking
    // can take it past either end. The total is never 0, as both ways into a drawing demand at
    // least a PictureRecord.
    if (isOpen_)
      return tell(updateMessage, static_cast<Fixed>(std::clamp<std::int64_t>(done, 0, all) * 0x10000 / all));
    isOpen_ = true;
    return tell(openMessage, 0);
  }

 private:
  enum Message : std::int16_t { openMessage, updateMessage, closeMessage };
  OSErr tell(Message message, Fixed done) {
    // The client may draw and so change Grevel's error, which draw() still has to read. It is put
    // back after the call.
    const OSErr before = GVError();
    OSErr answer;
    {
      const SavedWorld world;
      SetGWorld(port_, device_);
      answer = static_cast<OSErr>(client_->procedure(message, done, client_->refCon));
    }
    LMSetGVErr(before);
    return answer;
  }

  const ICMProgressProcRecord* client_;
  std::uint32_t time_;
  bool isOpen_ = false;
  CGrafPtr port_;
  GDHandle device_;
};

}  // namespace

// What this thread draws, for the procedures of the port.
struct PictureReading {
  explicit PictureReading(const ICMProgressProcRecord* client) : progress(client) {}

  PictureProgress progress;
  SpooledPicture* spool = nullptr;  // NULL: the picture lies in memory
  // Bytes handed out and bytes in all, for the progress only.
  std::int64_t done = 0, all = 0;
  OSErr status = noErr;
  bool isStopped = false;  // by the client
  // Those of the port that were replaced.
  GetPicProcedure getPic = nullptr;
  BitsProcedure bits = nullptr;
  PixelProcedure pixel = nullptr;
};

namespace {

// Valid only while a CurrentReading exists on this thread.
PictureReading& currentReading() { return *ICMGetPerThreadStorage()->picture; }

void report(PictureReading& reading) {
  // After the first failure the client is not asked again, and its answer or the read error stays
  // in status.
  if (reading.status != noErr) return;
  reading.status = reading.progress.report(reading.done, reading.all);
  if (reading.status == noErr) return;
  reading.isStopped = true;
  LMSetGVErr(notAllowedToOpen);
  ICMGetPerThreadStorage()->isCancelled = true;
}

// The picture ends where it cannot be read.
void putEnd(void* to, std::int16_t count) {
  constexpr std::uint8_t endOpcode[] = {0x00, 0xFF};
  auto* bytes = static_cast<std::uint8_t*>(to);
  // A request for 2 bytes gets 00 FF, one for 3 gets 00 FF 00, so the player meets the end opcode
  // at the start of what it asked for.
  for (std::int16_t i = 0; i < count; ++i) bytes[i] = endOpcode[i % 2];
}

// Serves a picture that is spooled. A positive count asks for bytes; otherwise `to` may hold a
// SeekRequest, known by its tag, and setting the tag to isDone tells the asker that the position
// was moved.
void GetPICTData(void* to, std::int16_t count) {
  PictureReading& reading = currentReading();
  report(reading);
  OSErr error = noErr;
  if (count > 0) {
    error = reading.spool->read(static_cast<char*>(to), count);
    // The buffer is filled even on failure, since this procedure has no result by which the player
    // could learn of it.
    if (error != noErr) putEnd(to, count);
    reading.done += count;
  } else if (auto* request = static_cast<SeekRequest*>(to); request->tag == SeekRequest::isWanted) {
    error = reading.spool->seek(request->distance);
    request->tag = SeekRequest::isDone;
    reading.done += request->distance;
  }
  // When the client has stopped the drawing, that answer is kept rather than a read error.
  if (reading.status == noErr) reading.status = error;
}

// For a picture in memory: counts the bytes and lets the client be told, then leaves the fetching
// to the procedure that the port had before.
void FakeGetPICTData(void* to, std::int16_t count) {
  PictureReading& reading = currentReading();
  report(reading);
  reading.done += count;
  auto* request = static_cast<SeekRequest*>(to);
  if (count == 0 && isStandard(reading.getPic) && request->tag == SeekRequest::isWanted) {
    // Whoever asks moves the reading position, which is all that it takes in memory.
    request->tag = SeekRequest::isDone;
  } else {
    reading.getPic(to, count);
  }
}

template <std::int16_t from, std::int16_t to>
void bitsInOtherMode(const BitMap* source, const Rect* fromRect, const Rect* toRect, std::int16_t mode,
                     RgnHandle mask) {
  // Only the one mode is exchanged. Other modes pass through as they are, to the procedure that
  // the port had before.
  currentReading().bits(source, fromRect, toRect, mode == from ? to : mode, mask);
}
constexpr BitsProcedure StdBitsDither = bitsInOtherMode<copyMode, ditherMode>;
constexpr BitsProcedure StdBitsNoDither = bitsInOtherMode<ditherMode, copyMode>;

template <std::int16_t from, std::int16_t to>
void pixelsInOtherMode(const PixMap* source, const Rect* fromRect, const MatrixRecord* matrix,
                       std::int16_t mode, RgnHandle mask, const PixMap* matte, const Rect* matteRect,
                       std::int16_t) {
  const PictureReading& reading = currentReading();
  // The fast flag is set aside for the comparison and then kept: copyMode with fastDrawing becomes
  // ditherMode with fastDrawing.
  if ((mode & ~fastDrawing) == from) mode = static_cast<std::int16_t>(to | (mode & fastDrawing));
  // The flags that came in are replaced. When the port had a bits procedure of its own, the new
  // ones ask for the drawing to go through the port's, so that it still sees the pixels.
  reading.pixel(source, fromRect, matrix, mode, mask, matte, matteRect,
                reading.bits == StdBits ? std::int16_t{0} : std::int16_t{drawsThroughPortsBits});
}
constexpr PixelProcedure StdPixDither = pixelsInOtherMode<copyMode, ditherMode>;
constexpr PixelProcedure StdPixNoDither = pixelsInOtherMode<ditherMode, copyMode>;

// Makes this the reading of the thread while it draws.
class CurrentReading {
 public:
  // The earlier reading is remembered, so that a picture drawn from within another one's
  // procedures leaves the outer reading as it was.
  CurrentReading(CodecThreadState& thread, PictureReading& reading)
      : thread_(thread), before_(std::exchange(thread.picture, &reading)) {}
  ~CurrentReading() { thread_.picture = before_; }
  CurrentReading(const CurrentReading&) = delete;
  CurrentReading& operator=(const CurrentReading&) = delete;

 private:
  CodecThreadState& thread_;
  PictureReading* before_;
};

// Plays the picture in the current port and gathers what went wrong from Grevel, from the thread's
// storage and from the reading.
OSErr draw(PictureReading& reading, PicHandle picture, const Rect& to, std::int16_t dithering) {
  LMSetGVErr(noErr);
  CodecThreadState& thread = *ICMGetPerThreadStorage();
  thread.isCancelled = false;
  // An outer drawing may already have noted a missing image. Its note is set aside here and put
  // back below, so the result speaks of this picture alone.
  const OSErr missingBefore = std::exchange(thread.missingImage, noErr);
  const bool changesModes = dithering & (ditherEverything | ditherNothing);
  // With nothing to read, to tell or to change, the port's own procedures are enough.
  if (!reading.spool && !reading.progress && !changesModes) {
    DrawPicture(picture, &to);
  } else {
    const CurrentReading current(thread, reading);
    // Made after the current reading and so gone before it: the port never holds the procedures
    // below without a reading for them to find.
    OwnProcedures procedures;
    // These must be taken before the entries are replaced, or the new procedures would call
    // themselves.
    reading.getPic = procedures.getPic;
    reading.bits = procedures.bits;
    reading.pixel = procedures.pixel;
    procedures.getPic = reading.spool ? GetPICTData : FakeGetPICTData;
    if (changesModes) {
      // Only exactly ditherNothing turns dithering off. Other values that get here turn it on.
      procedures.bits = dithering == ditherNothing ? StdBitsNoDither : StdBitsDither;
      procedures.pixel = dithering == ditherNothing ? StdPixNoDither : StdPixDither;
    }
    DrawPicture(picture, &to);
  }
  const OSErr missing = std::exchange(thread.missingImage, missingBefore);
  // A stop by the client comes first, because report() has also set a Grevel error, which would
  // otherwise be returned in place of codecAborted. A missing image comes last, when nothing else
  // failed.
  if (std::exchange(thread.isCancelled, false) || reading.isStopped) return codecAborted;
  if (GVError() != noErr) return GVError();
  return reading.status != noErr ? reading.status : missing;
}

// Where Grevel cannot draw, it does so on a copy of the pixels.
OSErr drawInAnyFormat(PictureReading& reading, PicHandle picture, const Rect& to, std::int16_t dithering) {
  CGrafPtr port;
  GetPort(&port);
  const PixMap* const pixels = *GetPortPixMap(port);
  if (!needsCodecs(pixels)) return draw(reading, picture, to, dithering);
  const PlainPixels copy(pixels, to);
  // Where nothing was copied there is nothing to draw, and that is no error.
  if (copy.error() != noErr || !copy.areCopied()) return copy.error();
  OSErr error;
  {
    const StandIn here(copy.world());
    // The copy gets the port's procedures, so a client that replaced them still sees the drawing.
    SetPortProcs(copy.world(), GetPortProcs(port));
    error = draw(reading, picture, to, dithering);
  }
  // The error of the drawing is already in `error`. Clearing Grevel's lets the last line report
  // what putBack does.
  LMSetGVErr(noErr);
  // This also happens after a failed drawing, so what was drawn until then still appears.
  copy.putBack(pixels, to, nullptr);
  return error != noErr ? error : GVError();
}

OSErr drawFromSource(PictureReading& reading, PictureSource& source, std::int16_t reference, const Rect& to,
                     std::int16_t dithering) {
  if (const OSErr error = source.open()) return error;
  const std::int64_t size = source.length() - PictureSource::headerSize;
  // Reading positions in pictures have 32 bits.
  const OwnedHandle whole(size <= INT32_MAX ? QRMemNewHandle(static_cast<Size>(size)) : nullptr);
  reading.all = size;
  // The whole picture is read at once if its size fits 32 bits and there is memory for it.
  // Otherwise only its PictureRecord is loaded, and GetPICTData supplies the rest while it is
  // drawn.
  if (whole) {
    if (const OSErr error = source.read(*whole, size)) return error;
    return drawInAnyFormat(reading, reinterpret_cast<PicHandle>(static_cast<Handle>(whole)), to, dithering);
  }
  const SavedMark mark(reference);
  SpooledPicture spool(source);
  if (const OSErr error = spool.makeBuffer()) return error;
  const OwnedHandle head(QRMemNewHandle(sizeof(PictureRecord)));
  if (!head) return memFullErr;
  // Reading the record leaves the source just behind it, which is where the spooled bytes must
  // begin.
  if (const OSErr error = source.read(*head, sizeof(PictureRecord))) return error;
  // draw() chooses GetPICTData by this pointer, so it is set before drawing. It is cleared
  // afterwards because the spool is local.
  reading.spool = &spool;
  const OSErr error =
      drawInAnyFormat(reading, reinterpret_cast<PicHandle>(static_cast<Handle>(head)), to, dithering);
  reading.spool = nullptr;
  return error;
}

}  // namespace

OSErr kmDoDrawPictureFile(PicHandle picture, std::int16_t reference, const Rect* to, std::int16_t dithering,
                          const ICMProgressProcRecord* progress, const ICMDataProcRecord* dataProc) {
  InitCodecManager();
  if (!to || EmptyRect(to)) return paramErr;
  if (!ICMGetPerThreadStorage()) return memFullErr;
  return withoutExceptions([&]() -> OSErr {
    const ProgressInUse client(progress);
    PictureReading reading(client.get());
    if (!picture) {
      // A data procedure counts only with reference 0; any other reference means the file.
      PictureSource source(reference, reference == 0 ? dataProc : nullptr);
      return drawFromSource(reading, source, reference, *to, dithering);
    }
    reading.all = QRMemGetHandleSize(reinterpret_cast<Handle>(picture));
    // A handle too short for a PictureRecord is refused before anything reads its frame.
    return reading.all < Size{sizeof(PictureRecord)} ? OSErr{paramErr}
                                                     : drawInAnyFormat(reading, picture, *to, dithering);
  });
}

OSErr DrawPictureFile(std::int16_t reference, const Rect* to, const ICMProgressProcRecord* progress) {
  return kmDoDrawPictureFile(nullptr, reference, to, ditherAsRecorded, progress, nullptr);
}

OSErr GetPictureFileHeader(std::int16_t reference, Rect* frame, RecordingParameters* header) {
  InitCodecManager();
  if (!frame && !header) return paramErr;
  PictureHead stored;
  const SavedMark mark(reference);
  Size actual = 0;
  const OSErr error =
      FSReadFork(reference, fromStart, PictureSource::headerSize, sizeof stored, &stored, &actual);
  // A file that ends within the 512 bytes before the picture or the 40 after them holds no picture
  // head, so this is a wrong argument rather than a read error.
  if (error != noErr) return error == eofErr ? OSErr{paramErr} : error;
  if (frame) *frame = stored.picture.frame;
  if (header) *header = stored.recording();
  return noErr;
}
