/*
 * Gives the storm's films their tracks and watches over the procedures called for them. addTrack
 * looks up the kind of media, fills its samples with repeated bytes and inserts them into a new
 * track. InProcedure counts running procedures, per thread and per film, and ends the process
 * through complain if the film is gone. Random numbers are kept per thread, so each thread has to
 * call seedThread first to get a sequence of its own.
 */
#include "tests/storm/film.h"

#include <unistd.h>

#include <cstdio>
#include <cstdlib>
#include <random>
#include <string>

#include "host/memory.h"

namespace {

const std::string aText{'\0', 3, 'a', 'b', 'c'};  // any bytes are a picture, or a sound

thread_local std::minstd_rand random_;
thread_local int procedures = 0;

// The samples lie in memory, which the film needs to its end.
Media newMedia(Track track, OSType type, TimeScale scale) {
  const Handle data = QRMemNewHandle(0);
  Handle reference = nullptr;
  // The reference contains the handle itself, not its contents. So the reference can go below,
  // while data must stay allocated.
  QRMemPtrToHand(&data, &reference, sizeof data);
  const Media media = NewTrackMedia(track, type, scale, reference, 'hndl');
  QRMemDisposeHandle(reference);
  return media;
}

template <typename Description>
Handle newDescription(void (*fill)(Description& description)) {
  // Cleared memory, so fields that fill does not set are zero. The caller disposes of the handle.
  const Handle handle = QRMemNewHandleClear(sizeof(Description));
  fill(*reinterpret_cast<Description*>(*handle));
  return handle;
}

Handle describePicture() {
  return newDescription<ImageDescription>([](ImageDescription& image) {
    image.size = sizeof image;
    image.codec = 'raw ';
    image.width = image.height = 4;
    image.depth = 32;
    image.colorTableID = -1;
  });
}

Handle describeText() {
  return newDescription<TextDescription>([](TextDescription& text) {
    text.size = sizeof text;
    text.type = 'text';
  });
}

Handle describeSound() {
  const AudioStreamBasicDescription format{
      8000, 'lpcm', audioIsSigned | audioIsPacked | audioIsBigEndian, 2, 1, 2, 1, 16, 0};
  SoundDescriptionHandle description = nullptr;
  KMSoundDescriptionCreate(&format, nullptr, 0, nullptr, 0, 'mvlo', &description);
  return reinterpret_cast<Handle>(description);
}

struct Kind {
  OSType type;
  TimeScale scale;
  Handle (*describe)();
  int samples, sampleSize;
};
constexpr Kind kinds[] = {{'vide', 600, describePicture, 4, 64},
                          {'soun', 8000, describeSound, 1600, 2},
                          {'text', 600, describeText, 2, 5}};

}  // namespace

void addTrack(Movie movie, OSType type) {
  // The type must be one of kinds, since the search has no other end.
  const Kind* kind = kinds;
  while (kind->type != type) ++kind;
  constexpr Fixed side = 4 << 16;
  const Track track =
      type == 'soun' ? NewMovieTrack(movie, 0, 0, 0x100) : NewMovieTrack(movie, side, side, 0);
  const Media media = newMedia(track, type, kind->scale);
  if (!media) return;
  const Handle description = kind->describe();
  std::string samples;
  while (samples.size() < static_cast<std::size_t>(kind->samples * kind->sampleSize)) samples += aText;
  samples.resize(static_cast<std::size_t>(kind->samples * kind->sampleSize));
  // From 600 a second to the media's scale: for sound 120 * 8000 / 600 = 1600, one unit for each
  // sample; for pictures 120, so 30 for each of the four.
  const TimeValue duration = filmLength * kind->scale / 600;
  BeginMediaEdits(media);
  AddMediaSample2(media, samples.data(), static_cast<Size>(samples.size()), duration / kind->samples, 0,
                  reinterpret_cast<SampleDescriptionHandle>(description), kind->samples, 0, nullptr);
  EndMediaEdits(media);
  QRMemDisposeHandle(description);
  InsertMediaIntoTrack(track, 0, 0, duration, 1 << 16);
}

InProcedure::InProcedure(Film* film) : film_(film) {
  ++::procedures;
  if (!film) return;
  // Works only because a Film stays allocated after its movie is gone.
  if (film->isGone) complain("a procedure is called for a film that is gone");
  ++film->procedures;
}
InProcedure::~InProcedure() {
  --::procedures;
  if (film_) --film_->procedures;
}
int InProcedure::depth() { return ::procedures; }

void complain(const char* fault) {
  std::fprintf(stderr, "%d: %s\n", getpid(), fault);
  std::abort();
}

// From 0 to outOf - 1; outOf must be above 0.
int chance(int outOf) { return static_cast<int>(random_() % static_cast<unsigned>(outOf)); }
void seedThread(unsigned seed) {
  random_.seed(seed);
  // The first numbers of this generator are close together for neighbouring seeds, such as those
  // of threads in one program.
  random_.discard(3);
}
