// Makes a film with pictures, a tone, chapters and titles, and saves its first picture beside it: make
// FILE.mov
#include <kinemo/easy.h>

// Makes a two-second film of a sun that crosses the sky, with a tone, chapters and titles. The
// painting goes to the current port, so a canvas must exist before each picture is drawn.
static void drawSun(float part) {
  constexpr RGBColor sky{0x9000, 0xC800, 0xFFFF}, yellow{0xFFFF, 0xD000, 0x3000};
  constexpr Rect all{0, 0, 120, 160};
  // Half a sine wave: top is 80 at part 0 and about 10 at 0.5. The last part, 0.95, gives left
  // 123, so the sun ends at 153 of 160.
  const int left = int(part * 130), top = int(80 - 70 * std::sin(part * 3.14f));
  const Rect sun = rectOf(top, left, top + 30, left + 30);
  RGBForeColor(&sky);
  PaintRect(&all);
  RGBForeColor(&yellow);
  PaintOval(&sun);
}

static void make(const std::string& path) {
  constexpr int pictures = 20, rate = 44100;
  easy::NewFilm film(path, 160, 120);
  for (int i = 0; i < pictures; ++i) {
    const easy::Canvas canvas(160, 120);
    drawSun(float(i) / pictures);
    film.add(canvas, 0.1);
    if (i == 0) easy::savePNG(canvas, path + ".png");
  }
  std::vector<float> tone(2 * rate);
  // 440 waves a second, at a quarter of full level.
  for (std::size_t i = 0; i < tone.size(); ++i) tone[i] = std::sin(i * 440 * 6.2832f / rate) / 4;
  film.addSound(tone, rate);
  film.addChapter("Morning", 0);
  film.addChapter("Evening", 1);
  film.addTitle("A day", "en");
  film.addTitle("Ein Tag", "de");
  film.save();
}

int main(int count, char** arguments) {
  if (count != 2 || arguments[1][0] == '-') return std::fprintf(stderr, "make FILE.mov\n"), 2;
  return easy::run([&] { make(arguments[1]); });
}
