// A package of 100 MB arrives from this machine, beside libcurl that writes it into a file and one MD5 over
// it: at most 3 times as long.
#include <benchmark/benchmark.h>
#include <curl/curl.h>

#include <cstdio>
#include <string>

#include "host/memory.h"
#include "kinemo/library.h"
#include "tests/support/server.h"
#include "update/installing/install_package.h"
#include "update/texts.h"

namespace {

Server& server() {
  // Made with `new` and never deleted, so it serves every benchmark and no destructor runs at
  // exit.
  static Server& made = *new Server;
  // The comma expression enters the package once, on the first call: a static is initialized a
  // single time, however often server() is called.
  static bool isFilled = (made.answer("/a.pkg", {std::string(100'000'000, 'k'), "text/plain"}), true);
  benchmark::DoNotOptimize(isFilled);
  return made;
}

std::string digestOf(std::FILE* file) {
  MD5Context context;
  MD5Digest digest;
  char piece[10240];
  MD5Init_priv(&context);
  // Whoever wrote the file left its position at the end; without this the first read would find
  // nothing and the digest would be that of no bytes.
  std::rewind(file);
  for (std::size_t count; (count = std::fread(piece, 1, sizeof piece, file)) > 0;)
    MD5Update_priv(&context, piece, count);
  MD5Final_priv(&digest, &context);
  return hexadecimal(digest.data(), digest.size());
}

void packageArrives(benchmark::State& state) {
  EnterMovies();
  OwnedHandle url;
  makeTextHandle(server().url("/a.pkg"), url.out());
  for (auto _ : state) {
    OwnedPackage package;
    KMInstallNewPackage('url ', url, 0, package.out());
    // Any result but noErr ends the loop, the finished package as well as a failure; the status
    // below tells them apart.
    while (KMInstallTask(package) == noErr) {
    }
    // The package brings no checksum to compare with, so this status is the one that counts as
    // arrival.
    if (package->status != noExpectedChecksum) state.SkipWithError("it did not arrive");
  }
  ExitMovies();
}
BENCHMARK(packageArrives)->Unit(benchmark::kMillisecond);

void curlWritesAFile(benchmark::State& state) {
  const std::string url = server().url("/a.pkg");
  for (auto _ : state) {
    std::FILE* const file = std::tmpfile();
    CURL* const curl = curl_easy_init();
    curl_easy_setopt(curl, CURLOPT_URL, url.c_str());
    curl_easy_setopt(curl, CURLOPT_PROXY, "");
    // Without a write function of its own libcurl writes to this FILE with fwrite.
    curl_easy_setopt(curl, CURLOPT_WRITEDATA, file);
    if (curl_easy_perform(curl) != CURLE_OK) state.SkipWithError("it did not arrive");
    // The MD5 belongs to the measured time, as the package is compared with a download and one
    // digest.
    benchmark::DoNotOptimize(digestOf(file));
    curl_easy_cleanup(curl);
    std::fclose(file);
  }
}
BENCHMARK(curlWritesAFile)->Unit(benchmark::kMillisecond);

}  // namespace
