/*
 * Keeps and draws what a status handler shows: the wait movie, a line of status or detail, and an
 * error line. Port, size, matrix and clip are shared through media, and offscreen_ is the world
 * drawn into when chooseOffscreen wants one. Changes to media drop a world that no longer suits,
 * and updateCompositeBufferIfNecessary makes it anew before drawing. drawIfNecessary then erases
 * the old texts, idles the movie, draws the texts and copies the world to the port or sends it as
 * a frame. isDirty carries the need to draw over to the next idle.
 */
#include "streaming/status/handler.h"

#include <algorithm>
#include <iterator>
#include <new>

#include "foundation/debug_keys.h"
#include "host/clock.h"
#include "host/drop_error.h"
#include "host/grevel/port_state.h"
#include "host/grevel/text.h"
#include "host/mirel/string.h"
#include "host/pascal_text.h"
#include "host/stored_names.h"
#include "kinemo/errors.h"
#include "kinemo/matrices.h"
#include "kinemo/streaming.h"
#include "movie/time_base.h"
#include "output/visual_context.h"
#include "streaming/presentations/media_parameters.h"

namespace {

bool hidesWaitMovie() {
  bool value = false;
  return KMDebugKeysGetBoolean_priv("kms_dont_show_wait_movie", &value, false, nullptr, usualDebugKeyMode);
}

}  // namespace

// The debug key is read while the handler is made, so a change to it reaches only later handlers.
StatusHandler::StatusHandler() : id(KMSGetLocalUniqueID()), hasWaitMovie_(!hidesWaitMovie()) {
  dropError("they are there", KMSInitializeMediaParams(&media));
}
StatusHandler::~StatusHandler() {
  KMSDisposeMediaParams(&media);
  KMVisualContextRelease(visualContext);
}

OSErr StatusHandler::setFlags(std::uint32_t newFlags, std::uint32_t mask) {
  // Only bits in the mask change: flags 0110 with newFlags 0001 and mask 0011 become 0101.
  flags = (flags & ~mask) | (newFlags & mask);
  if (newFlags & kmsStatusWaitsToShow)
    dropError("without its movie it still has its texts", waitMovie.setInstantOn(true));
  // Only a failure to load the movie is reported, and the steps after it are still done.
  OSErr result = noErr;
  if (mask & kmsShowsNoWaitMovie) {
    if (showsWaitMovie()) {
      result = waitMovie.loadMovie();
    } else {
      waitMovie.unloadMovie();
    }
  }
  if (mask & kmsStatusHasOwnPlace) {
    // Goes over a copy, as the calls reach out to presentations and the list may change meanwhile.
    for (const KMSPresentation presentation : std::vector(presentations)) {
      KMSPresSetSendMediaParamsToStatusH(presentation, !(flags & kmsStatusHasOwnPlace));
    }
  }
  if (mask & kmsStatusFlushesVideo) {
    waitMovie.setFlushesVideo(flags & kmsStatusFlushesVideo);
    if (offscreen_) offscreen_->setFlushes(flags & kmsStatusFlushesVideo);
  }
  chooseOffscreen();
  return result;
}

// Conductors are asked, who may change everything meanwhile.
void StatusHandler::lookAtPresentations(bool looksAtTimes) {
  bool isVisual = false, moves = false;
  for (const KMSPresentation presentation : std::vector(presentations)) {
    bool has = false;
    // A presentation that can't answer counts as having no pictures, and below as standing still.
    // One that has them, or moves, is enough for the handler.
    if (KMSPresHasCharacteristic(presentation, 0, 'eyes', &has) == noErr) isVisual |= has;
    TimeBase base = nullptr;
    if (looksAtTimes && KMSPresGetTimeBase(presentation, &base) == noErr) {
      moves |= GetTimeBaseRate_priv(base) > 0;
    }
  }
  hasVisualPresentation = isVisual;
  if (looksAtTimes) isPlaying = moves;
}

void StatusHandler::checkDetailTime() {
  constexpr std::uint32_t fiveSeconds = 300;
  // 300 ticks at about 60 a second. At exactly 300 the status still stays; from 301 on the detail
  // takes its place. An empty detail does not.
  if (detail[0] == 0 || showsDetail || TickCount() - statusTime <= fiveSeconds) return;
  isDirty = showsDetail = true;
}

// --- Where it is shown

Rect StatusHandler::area() const { return destinationOf(media); }

bool StatusHandler::isVisible() const {
  const Rect shown = area();
  // With a visual context nothing is drawn into the port, so no offscreen world is made for it
  // either.
  return media.port && !visualContext && media.width > 0 && media.height > 0 && !EmptyRect(&shown);
}

void StatusHandler::chooseOffscreen() {
  // Dithering is taken off first, so that a dithered copy counts as a copy.
  const std::int16_t mode = media.graphicsMode & ~ditherMode;
  constexpr std::int16_t alsoCopies = 4;
  const bool copies = mode == copyMode || mode == alsoCopies;
  // A procedure needs the world for its pixels. Without one, the world is wanted only if the wait
  // movie is on, and then if status texts are drawn or the mode does not simply copy. Copying
  // without status texts can go straight to the port.
  wantsOffscreen_ =
      sendData.procedure || !(flags & kmsShowsNoWaitMovie || (copies && flags & kmsShowsNoStatus));
  // Only the way back is taken at once; a world that is wanted is made later, by
  // updateCompositeBufferIfNecessary.
  if (!wantsOffscreen_) switchToOnscreen();
}

void StatusHandler::leaveClosedPort() {
  waitMovie.leaveGoneMovie();
  if (media.port && !IsValidPort(media.port))
    dropError("then nothing is drawn", setupGWorlds(nullptr, nullptr));
}

OSErr StatusHandler::setupGWorlds(CGrafPtr port, GDHandle device) {
  // A closed port is treated as none, and the device goes with its port.
  if (!IsValidPort(port)) port = nullptr;
  if (!port) device = nullptr;
  media.port = port;
  media.device = device;
  if (texts_ && !offscreen_) SetEmptyRgn(texts_.get());  // they were elsewhere
  if (offscreen_) {
    const Rect shown = area();
    // A world that still suits is kept, and the movie stays in it instead of being pointed at the
    // port.
    if (isVisible() && wantsOffscreen_ &&
        offscreen_->suits(port, static_cast<std::int16_t>(shown.right - shown.left),
                          static_cast<std::int16_t>(shown.bottom - shown.top))) {
      return noErr;
    }
    switchToOnscreen();  // it is made anew when something is to be drawn
  }
  if (visualContext) {
    waitMovie.setVisualContext(visualContext);
  } else {
    waitMovie.setGWorld(port, device);
  }
  return noErr;
}

OSErr StatusHandler::setClip(RgnHandle clip) {
  if (const OSErr failed = CopyRgnUtil(clip, &media.clip)) return failed;
  // Frames are sent whole, so the clip is only kept in media, for when the procedure is taken
  // away.
  if (sendData.procedure) return noErr;
  return offscreen_ ? offscreen_->setClip(clip) : waitMovie.setClip(clip);
}

void StatusHandler::setGraphicsMode(std::int16_t mode, const RGBColor* color) {
  media.graphicsMode = mode;
  if (color) media.operationColor = *color;
  if (offscreen_) offscreen_->setGraphicsMode(mode, media.operationColor);
  // The new mode may make the offscreen world needless or wanted.
  chooseOffscreen();
}

void StatusHandler::setupMatrices() {
  MatrixRecord matrix = media.matrix;
  if (offscreen_) {
    // With the area at left 100 and top 50, the world's place is (50, 100) and the movie moves by
    // -6553600 and -3276800, which is -100 and -50 in 16.16 fixed point. Only the copy is shifted;
    // media.matrix stays in the port's coordinates.
    const Rect shown = area();
    offscreen_->setPlace({shown.top, shown.left});
    // The movie is drawn at the origin of the offscreen world.
    TranslateMatrix(&matrix, -shown.left * 0x10000, -shown.top * 0x10000);
  }
  waitMovie.setMatrix(matrix);
}

void StatusHandler::updateCompositeBufferIfNecessary() {
  if (!wantsOffscreen_ || offscreen_ || !isVisible()) return;
  const Rect shown = area();
  // With nothrow a lack of memory ends in the fallback below, like a failure to set the size.
  offscreen_.reset(new (std::nothrow) OffscreenCompositor(media.port, media.device));
  if (!offscreen_ ||
      offscreen_->setDimensions(static_cast<std::int16_t>(shown.right - shown.left),
                                static_cast<std::int16_t>(shown.bottom - shown.top)) != noErr) {
    // Keeps each idle from trying again; chooseOffscreen decides anew at the next change of flags,
    // mode or procedure.
    wantsOffscreen_ = false;
    switchToOnscreen();
    return;
  }
  setupMatrices();
  dropError("then all of the picture is seen",
            offscreen_->setClip(sendData.procedure ? nullptr : media.clip));
  offscreen_->setGraphicsMode(media.graphicsMode, media.operationColor);
  offscreen_->setFlushes(flags & kmsStatusFlushesVideo);
  waitMovie.setGWorld(offscreen_->world(), nullptr);
  dropError("then all of the picture is seen", waitMovie.setClip(nullptr));
  // The description belongs to the former world; sendFrame makes a new one and counts the sequence
  // up.
  sentDescription_.reset();
  if (texts_) SetEmptyRgn(texts_.get());
  isDirty = true;
}

void StatusHandler::switchToOnscreen() {
  if (!offscreen_) return;
  // First the movie, which draws there.
  if (visualContext) {
    waitMovie.setVisualContext(visualContext);
  } else {
    waitMovie.setGWorld(media.port, media.device);
  }
  dropError("then all of the picture is seen", waitMovie.setClip(media.clip));
  waitMovie.idle(kmsStatusOnlyTells);  // takes notice
  offscreen_.reset();
  // Has to follow the reset: while offscreen_ is there, the matrix would still be shifted to the
  // world's origin.
  setupMatrices();
  sentDescription_.reset();
  if (texts_) SetEmptyRgn(texts_.get());
  isDirty = true;
}

// --- Drawing

void StatusHandler::drawIfNecessary(std::uint32_t idleFlags, std::uint32_t* result) {
  const bool isReplaced = hasVisualPresentation && hasTimeStarted;  // by the presentation's own pictures
  const bool hasPort = media.port && !visualContext;
  const bool mustDraw = hasPort && !isReplaced && (idleFlags & kmsStatusMustDraw || isDirty);
  // Before the movie idles, so that the movie, told to draw, fills the places that the texts
  // covered.
  if (mustDraw) eraseTexts();
  const std::uint32_t drawn = waitMovie.idle(idleFlags | (mustDraw ? std::uint32_t{kmsStatusMustDraw} : 0));
  *result |= drawn;
  // Goes on if the movie drew by itself too, since it may have drawn over the texts. Without a
  // port isDirty stays set, and the drawing is made up for once there is one.
  if (!hasPort || (!mustDraw && !(drawn & kmsStatusDrew))) return;
  // Also after the movie has gone.
  if (mustDraw && showsWaitMovie()) waitMovie.eraseSurroundings();
  drawTexts();
  isDirty = false;
  *result |= kmsStatusDrew;
  if (sendData.procedure) {
    sendFrame();
  } else if (offscreen_) {
    dropError("the next frame comes soon", offscreen_->blitToDest());
  }
}

// The next texts may be shorter, or none.
void StatusHandler::eraseTexts() {
  if (!texts_ || EmptyRgn(texts_.get())) return;
  const SavedWorld before;
  SetGWorld(offscreen_ ? offscreen_->world() : media.port, offscreen_ ? nullptr : media.device);
  // Made after SetGWorld, so it concerns the port that is drawn into. Destruction runs backwards,
  // so the colors are dealt with before the former world.
  const SavedColors colors;
  BackColor(whiteColor);
  EraseRgn(texts_.get());
  SetEmptyRgn(texts_.get());
}

void StatusHandler::drawTexts() {
  constexpr RGBColor black{};
  constexpr int bandHeight = 14;
  Rect band = area();
  // The offscreen world starts at 0, 0: an area from (100, 50) to (420, 290) becomes (0, 0) to
  // (320, 240).
  if (offscreen_)
    OffsetRect(&band, static_cast<std::int16_t>(-band.left), static_cast<std::int16_t>(-band.top));
  // An area no higher than the band gets no status line.
  if (!(flags & kmsShowsNoStatus) && band.bottom - band.top > bandHeight) {
    Rect top = band;
    top.bottom = static_cast<std::int16_t>(top.top + bandHeight);
    top.left = static_cast<std::int16_t>(top.left + 5);
    drawStringToVideoPort(showsDetail ? detail : status, black, top);
  }
  if (!(flags & kmsShowsNoError) && error != noErr) drawErrorLine();
}

// Low areas have room for the number only, at the right of the status.
void StatusHandler::drawErrorLine() {
  constexpr RGBColor red{0xFFFF, 0, 0};
  Rect band = area();
  if (offscreen_)
    OffsetRect(&band, static_cast<std::int16_t>(-band.left), static_cast<std::int16_t>(-band.top));
  const int height = band.bottom - band.top;
  // Below 20 there is no error line. From 20 to 35 a brief one goes into the top 14 rows, in the
  // last 40 columns or the whole width if that is less. From 36 on it has its own line near the
  // bottom: at height 240 from 221 to 235.
  if (height < 20) return;
  Str255 line;
  if (height < 36) {
    band.bottom = static_cast<std::int16_t>(band.top + 14);
    band.left = static_cast<std::int16_t>(std::max(+band.left, band.right - 40));
    errorLine(ErrorFormat::brief, error, errorText, line);
  } else {
    // Top first, as both edges are reckoned from the old bottom.
    band.top = static_cast<std::int16_t>(band.bottom - 19);
    band.bottom = static_cast<std::int16_t>(band.bottom - 5);
    band.left = static_cast<std::int16_t>(band.left + 5);
    errorLine(errorText[0] ? ErrorFormat::numberAndText : ErrorFormat::number, error, errorText, line);
  }
  drawStringToVideoPort(line, red, band);
}

void StatusHandler::drawStringToVideoPort(ConstStr255Param text, const RGBColor& color, const Rect& band) {
  const CGrafPtr port = offscreen_ ? offscreen_->world() : media.port;
  const SavedWorld before;
  SetGWorld(port, offscreen_ ? nullptr : media.device);
  const SavedClip clip;
  const OwnedRgn part(NewRgn()), own(NewRgn());
  // Without its regions the text is left out rather than drawn unclipped.
  if (!clip || !part || !own) return;
  RectRgn(part.get(), &band);
  GetClip(own.get());
  SectRgn(part.get(), own.get(), part.get());
  // Offscreen the clip is left to the compositor, which was given it when the world was made.
  if (!offscreen_ && media.clip) SectRgn(part.get(), media.clip, part.get());
  SetClip(part.get());
  const SavedColors colors;
  TextSettings settings;
  // The port's own text settings, put back below; a return added in between would leave the small
  // font in the port.
  GetPortText(port, &settings);
  constexpr TextSettings small{applicationFont, plainFace, 11, copyMode};
  SetPortText(port, &small);
  RGBForeColor(&color);
  BackColor(whiteColor);
  MoveTo(band.left, static_cast<std::int16_t>(band.bottom - 4));
  int end = band.left;
  if (const Owned<MRStringRef> letters = nameFromStored(charactersOf(text))) {
    UniChar units[255];
    const MRIndex count = std::min<MRIndex>(MRStringGetLength(letters), std::size(units));
    MRStringGetCharacters(letters, {0, count}, units);
    DrawUnicodeText(units, static_cast<std::int32_t>(count));
    // Where the letters end, but not beyond the band: in a band from 5 to 320 a text 90 wide ends
    // at 95 and one 400 wide at 320.
    end = std::min<int>(band.right, band.left + UnicodeTextWidth(units, static_cast<std::int32_t>(count)));
  }
  SetPortText(port, &settings);
  if (!texts_) return;
  // Remembers only the strip under the letters, cut to the part that could be drawn, so that
  // eraseTexts leaves the picture beside it alone.
  SetRectRgn(own.get(), band.left, band.top, static_cast<std::int16_t>(end), band.bottom);
  SectRgn(part.get(), own.get(), part.get());
  UnionRgn(part.get(), texts_.get(), texts_.get());
}

void StatusHandler::sendFrame() {
  if (!offscreen_) return;
  const PixMapHandle pixels = GetPortPixMap(offscreen_->world());
  // One description serves all frames of a world. If it can't be made, this frame is not sent and
  // the next one tries again.
  if (!sentDescription_) {
    ImageDescriptionHandle made = nullptr;
    if (MakeImageDescriptionForPixMap(pixels, &made) != noErr) return;
    sentDescription_.reset(reinterpret_cast<Handle>(made));
    ++frameSequence_;
  }
  const auto description = reinterpret_cast<ImageDescriptionHandle>(Handle{sentDescription_});
  // The frame is local and points into the offscreen pixels and the kept description, so the
  // procedure has to copy what it needs after it returns.
  KMSStatusFrame frame{
      0, 'vide', frameSequence_, description, GetPixBaseAddr(pixels), (*description)->dataSize, {}};
  sendData.procedure(&frame, sendData.refCon);
}
