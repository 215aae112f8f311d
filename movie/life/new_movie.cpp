// Making movies.
#include <cstdio>

#include "foundation/app_globals.h"
#include "foundation/debug_keys.h"
#include "foundation/idle_manager.h"
#include "foundation/movie_list.h"
#include "foundation/movie_threads.h"
#include "foundation/movies_error.h"
#include "host/drop_error.h"
#include "host/fixed.h"
#include "host/memory.h"
#include "host/mirel/owned.h"
#include "host/plain_locale.h"
#include "host/text.h"
#include "kinemo/matrices.h"
#include "kinemo/opening.h"
#include "kinemo/time_bases.h"
#include "kinemo/work_context.h"
#include "movie/activation.h"
#include "movie/audio_devices.h"
#include "movie/dates.h"
#include "movie/handles.h"
#include "movie/movie.h"
#include "movie/movie_opening.h"
#include "movie/movie_properties.h"
#include "movie/process_properties.h"
#include "movie/records.h"
#include "movie/take_down.h"
#include "movie/time_base.h"
#include "movie/trace.h"
#include "movie/uuids.h"
#include "moviefile/movie_reader.h"
#include "moviefile/security_policy.h"
#include "output/audio_context.h"
#include "output/visual_context.h"

namespace {

constexpr std::int16_t fullVolume = 0x0100;
constexpr std::uint32_t highestAudioQuality = 0x8000;

// The record comes from zeroed memory, so only fields that must start as something else are set. A
// new field whose start value is not zero belongs here.
void fillNewMovie(MovieType& movie, TimeScale timeScale) {
  movie.creationTime = movie.modificationTime = universalTimeNow();
  movie.timeScale = timeScale;
  movie.preferredRate = fixedOne;
  movie.preferredVolume = fullVolume;
  SetIdentityMatrix(&movie.matrix);
  movie.nextTrackID = 1;
  movie.playMode = playsMovie;
  movie.ownerThread = std::this_thread::get_id();
  movie.activeSegment.start = -1;
  movie.sound.preferredVolumeGain = 1;
  movie.sound.quality = highestAudioQuality;
  movie.coverage.dirty = true;
}

// The time base and the work context share the movie's identifier, as does the copy of the security policy that the
// movie gets.
OSErr identify(Movie movie, const MovieCreationOptions& options) {
  KMUUID uuid{};
  // Without an identifier nothing below can be shared, so the error ends the making of the movie.
  if (const OSErr error = KMCreateUUID_priv(&uuid)) return error;
  (*movie)->movieUUID = uuid;
  KMTimeBaseSetProperty((*movie)->timeBase, 'kmim', 'uuid', sizeof uuid, &uuid);
  if (options.workContext) {
    KMWorkContextSetProperty(options.workContext, 'kmim', 'uuid', sizeof uuid, &uuid);
    (*movie)->workContext = KMWorkContextRetain(options.workContext);
  }
  // Without one of its own, the rules of the process would not know where the movie lies.
  Owned<KMSecurityPolicy> own;
  // The policy made here is released at the end of the function, after the property has been set.
  // The client's own policy is passed on as it is.
  const OSErr error = options.securityPolicy ? OSErr{noErr} : KMSecurityPolicyCreate(nullptr, own.out());
  if (error != noErr) return error;
  KMSecurityPolicy policy = own ? own.get() : options.securityPolicy;
  return KMSetMovieProperty_priv(movie, 'ctxt', 'cops', sizeof policy, &policy);
}

// The movie's manager hangs below the thread's top one. If either can't be had the movie goes
// without, which is no error; a manager that has no parent is closed at once so that it does not
// leak.
void openIdleManager(Movie movie) {
  KMIdleManager top = AssureThreadTopLevelIdleManagerExists(&MoviesGetPerThreadStorage()->idle);
  KMIdleManager own = KMIdleManagerOpen_priv();
  if (top && own) {
    letSleep(own, true);  // until the movie is active
    KMIdleManagerSetParent_priv(own, top);
    (*movie)->idleManager = own;
  } else if (own) {
    KMIdleManagerClose_priv(own);
  }
}

OSErr setUpPictures(Movie movie, const MovieCreationOptions& options) {
  (*movie)->output.portGiven = options.usePort;
  // A visual context and a graphics port exclude each other, and the visual context wins when both
  // are asked for. The flag decides and not the pointer, so a null context is passed on as the
  // client's choice.
  if (options.useVisualContext) return SetMovieVisualContext_priv(movie, options.visualContext);
  SetMovieGWorld_priv(movie, options.usePort ? options.port : nullptr,
                      options.usePort ? options.gdevice : nullptr);
  return noErr;
}

// A thread that has movies of its own, and nothing else that would let it play sound.
bool threadPlaysNoSound() {
  constexpr std::uint32_t canPlaySound = kmThreadIsMain | 0x4 | kmThreadHookAnswersYes;
  std::uint32_t info = 0;
  KMGetCurrentThreadInfo(kmThreadHasOwnMovies | canPlaySound, &info);
  // All the bits asked for must be clear but the first. A main thread that also has its own movies
  // gives two bits and so fails the comparison.
  return info == kmThreadHasOwnMovies;
}

// Without a word from the client, the movie gets its audio context when the first track needs one.
OSErr setUpSound(Movie movie, const MovieCreationOptions& options) {
  (*movie)->output.audioContextGiven = options.useAudioContext;
  (*movie)->sound.pitchControl = options.audioPitchControl;
  (*movie)->sound.rateFixed = options.audioRateFixed;
  // A null context counts as a choice too: nothing is set, but the movie is still marked as owning
  // its context, and the process-wide setting below is not consulted.
  if (options.useAudioContext) {
    (*movie)->output.ownsAudioContext = true;
    return options.audioContext
               ? PrivateSetMovieAudioContext_priv(movie, options.audioContext, options.audioContextIsShared)
               : OSErr{noErr};
  }
  std::uint32_t architecture = 0;
  dropError("0 when nobody has chosen one",
            KMGetProcessProperty_priv('kges', 'snda', sizeof architecture, &architecture, nullptr));
  // Only the lowest bit matters here, and it takes precedence over the check of the thread.
  if (architecture & 1) {
    (*movie)->output.audioSetupDisabled = true;
  } else if (threadPlaysNoSound()) {
    (*movie)->output.ownsAudioContext = true;
    // Sets null explicitly, so that an error from the call still ends the making of the movie.
    return PrivateSetMovieAudioContext_priv(movie, nullptr, 0);
  }
  return noErr;
}

// The value stays false unless the key turns it on, and the message is printed only then.
bool debugKey(const char* name, const char* message) {
  bool value = false;
  KMDebugKeysGetBoolean_priv(name, &value, false, nullptr, usualDebugKeyMode);
  if (value) std::puts(message);
  return value;
}

// Three kinds of value are told apart: NULL leaves the device empty, which turns the preference
// off, Default takes the current output device, and other text is used as a device UID. An unset
// or empty key leaves the property untouched. A failure is only printed, because a debug key must
// not keep a movie from being made.
void chooseAC3Device(Movie movie) {
  char name[128] = "";
  if (!KMDebugKeysGetString_priv("AC3PlayThroughDeviceUID", sizeof name, name, "", nullptr,
                                 usualDebugKeyMode) ||
      !name[0]) {
    return;
  }
  Owned<MRStringRef> device;
  if (beginsWithoutCase("NULL", name)) {
    std::puts("AC3PlayThroughDeviceUID Media Key: turning off play-through preference");
  } else if (beginsWithoutCase("Default", name)) {
    std::puts("AC3PlayThroughDeviceUID Media Key: using default device");
    device = Owned(copyDefaultOutputDeviceUID());
  } else {
    std::printf("AC3PlayThroughDeviceUID Media Key: using device %s\n", name);
    device = Owned(MRStringCreateWithCString(nullptr, name, encodingUTF8));
  }
  // Borrowed from device, which has to live until the property is set.
  MRStringRef uid = device.get();
  if (KMSetMovieProperty_priv(movie, 'audi', 'ac3d', sizeof uid, &uid) != noErr) {
    std::puts("AC3PlayThroughDeviceUID Media Key: error encountered");
  }
}

void readDebugKeys(Movie movie) {
  (*movie)->sound.preferAC3PlayThrough =
      debugKey("PreferAC3PlayThrough", "Enabling movie AC-3 PlayThrough preference");
  (*movie)->sound.preferAC3Mirroring =
      debugKey("PreferAC3Mirroring", "Enabling movie AC-3 mirroring preference");
  chooseAC3Device(movie);
}

// The movie was made on a thread that has movies of its own: lets its time base belong there.
OSErr bindToThread(Movie movie) {
  // Detaching and attaching again is what moves the time base along. A failed detach is passed
  // over, but after a successful one a failed attach is an error, since the movie would belong to
  // no thread.
  std::uint32_t ownMovies = 0;
  KMGetCurrentThreadInfo(kmThreadHasOwnMovies, &ownMovies);
  if (!ownMovies) return noErr;
  return DetachMovieFromCurrentThread_priv(movie) == noErr ? AttachMovieToCurrentThread_priv(movie)
                                                           : OSErr{noErr};  // it stays where it was made
}

// The time base runs from 0 to the movie's duration in the movie's own scale. It has to follow the
// reading of the stored movie, which may fill in these fields; a movie made from nothing has a
// duration of 0, so start and stop coincide.
void setTimes(Movie movie) {
  const MovieType& record = **movie;
  const TimeRecord start{0, record.timeScale, nullptr}, stop{record.duration, record.timeScale, nullptr};
  SetTimeBaseStartTime_priv(record.timeBase, &start);
  SetTimeBaseStopTime_priv(record.timeBase, &stop);
  SetTimeBaseValue_priv(record.timeBase, record.currentTime, record.timeScale);
}

// Takes a bare record to a working movie in an order that later steps rely on: the time base must
// exist before identify gives it the identifier, and the movie must be set up and listed before
// the stored one is read into it. An error returns at once without undoing anything, because the
// caller takes down whatever has been built.
OSErr build(Movie movie, PublicMovieReadState* readState, const MovieCreationOptions& options) {
  const MoviesErrorScope steps;
  (*movie)->timeBase = NewTimeBase_priv();
  if (!(*movie)->timeBase) return memFullErr;
  setMovieOfTimeBase((*movie)->timeBase, movie);
  OSErr error = identify(movie, options);
  if (error != noErr) return error;
  openIdleManager(movie);
  error = movieVisualContextAllocateState(movie);
  if (error == noErr) error = setUpPictures(movie, options);
  if (error == noErr) error = setUpSound(movie, options);
  if (error != noErr) return error;
  readDebugKeys(movie);
  error = AddMovieToGlobals_priv(movie);
  // Catches errors that were only set as the Movies error, as by SetMovieGWorld_priv, whose
  // outcome is not returned to setUpPictures. Reading starts only when there is none.
  if (error == noErr) error = steps.error();
  if (error == noErr && readState) error = GetPublicMovie_priv(readState, movie);
  if (error == noErr) error = bindToThread(movie);
  if (error == noErr) setTimes(movie);
  return error;
}

}  // namespace

// Can be called more than once for a movie, as applyOptions does after the movie was made. The
// first three fields then take the new flags, while suppressInteraction can only be turned on, so
// a later call without the flag does not bring the questions back.
void keepCreationFlags(Movie movie, std::uint32_t flags) {
  (*movie)->alternates.autoOff = flags & newMovieDontAutoAlternates;
  (*movie)->references.noBackPointerUpdates = flags & newMovieDontUpdateForeBackPointers;
  (*movie)->clock.chosenByClient = flags & newMovieDontAutoUpdateClock;
  (*movie)->importing.suppressInteraction |= (flags & newMovieWithoutUser) != 0;
}

// Gives a complete movie or null, with the reason set as the Movies error. The movie is not yet
// activated; that is up to the caller.
Movie PrivateNewMovie_priv(PublicMovieReadState* readState, std::uint32_t flags, TimeScale timeScale,
                           const MovieCreationOptions* options) {
  if (!GetAppGlobals_priv()) {
    RSetMoviesError_priv(noMoviesOnThread);
    return nullptr;
  }
  OSErr error = noErr;
  // If there is no memory for the handle, error already holds the reason and goes straight to the
  // end.
  const auto movie = reinterpret_cast<Movie>(KMNewTypedHandleClear_priv(sizeof(MovieType), 'moov', &error));
  if (movie) {
    trace(TraceEvent::created, movie, Traced::movie);
    fillNewMovie(**movie, timeScale);
    keepCreationFlags(movie, flags);
    // An exception becomes an error here, so that a half-built movie reaches takeDownMovie on that
    // way too. That function therefore has to cope with fields that are still zero.
    error = withoutExceptions(
        [&] { return build(movie, readState, options ? *options : MovieCreationOptions{}); });
    if (error == noErr) return movie;
    takeDownMovie(movie);
  }
  RSetMoviesError_priv(error);
  return nullptr;
}

// Makes an empty movie with 600 units to the second, since no read state is given.
Movie NewMovie_priv(std::uint32_t flags) {
  Movie movie = PrivateNewMovie_priv(nullptr, flags, 600, nullptr);
  // A movie that could not be activated for want of memory is there all the same.
  if (movie) {
    // Called without the newMovieActive flag as well, then with false. If it throws, memFullErr is
    // set and the movie is still returned, so callers can't take the Movies error alone as a sign
    // that there is none.
    withoutExceptions([&] { SetMovieActive_priv(movie, flags & newMovieActive); },
                      [] { RSetMoviesError_priv(memFullErr); });
  }
  return movie;
}
