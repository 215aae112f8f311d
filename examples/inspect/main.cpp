// Tells what is in a movie, and what is missing to play it: inspect FILE
#include <kinemo/calls/media_handler.h>
#include <kinemo/easy.h>

// Opens the one file named on the command line and prints its length, titles, chapters and tracks
// to standard output. With any other number of arguments it prints the usage and returns 2 before
// a movie is opened.
int main(int count, char** arguments) {
  if (count != 2) return std::fprintf(stderr, "inspect FILE\n"), 2;
  return easy::run([&] {
    const easy::Film movie = easy::open(arguments[1]);
    std::printf("length   %.1f seconds\n", easy::secondsOf(movie));
    for (const auto& [text, language] : easy::Titles(movie).all())
      std::printf("title    %s %s\n", easy::printable(text).c_str(), easy::printable(language).c_str());
    for (const easy::Chapter& chapter : easy::chaptersOf(movie))
      std::printf("chapter  %s, at %.1f seconds\n", easy::printable(chapter.name).c_str(),
                  double(chapter.start) / GetMovieTimeScale(movie));
    // Tracks count from 1, so the last index is the count itself.
    for (std::int32_t i = 1; i <= GetMovieTrackCount(movie); ++i) {
      const Track track = GetMovieIndTrack(movie, i);
      Str255 kind = {};
      MediaGetName(GetMediaHandler(GetTrackMedia(track)), kind, 0, nullptr);
      const auto status = static_cast<OSErr>(GetTrackStatus(track));
      // A Str255 begins with its length and needs no closing zero, so kind[0] limits what is
      // printed: 5 prints five letters.
      std::printf("track    %.*s, %d samples%s%s\n", kind[0], reinterpret_cast<const char*>(kind + 1),
                  GetMediaSampleCount(GetTrackMedia(track)), status == noErr ? "" : ": ",
                  status == noErr ? "" : easy::textOf({status, arguments[1]}).c_str());
    }
  });
}
