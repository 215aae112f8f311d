// Reading a property list of 1 MB beside expat alone over the same bytes: at most 5 times as long.
#include <benchmark/benchmark.h>
#include <expat.h>

#include <string>

#include "host/mirel/mirel.h"

// Entries like those that describe the interface of a component.
static const std::string& list() {
  // A static local is built at the first call and kept, so later calls return the same bytes.
  static const std::string xml = [] {
    std::string text = "<?xml version=\"1.0\" encoding=\"UTF-8\"?>\n<plist version=\"1.0\">\n<array>\n";
    // The size is tested before an entry is added, so the text ends just past 1,000,000 bytes,
    // with the closing tags on top.
    for (int i = 0; text.size() < 1'000'000; ++i) {
      text +=
          "\t<dict>\n\t\t<key>Name</key>\n\t\t<string>Property number " + std::to_string(i) +
          "</string>\n\t\t<key>Class</key>\n\t\t<string>nrml</string>\n\t\t<key>Size</key>\n\t\t<integer>" +
          std::to_string(i) + "</integer>\n\t\t<key>CanWrite</key>\n\t\t<false/>\n\t</dict>\n";
    }
    return text + "</array>\n</plist>\n";
  }();
  return xml;
}

static void parseWithExpat(benchmark::State& state) {
  for (auto _ : state) {
    // A parser that has seen its final buffer takes no further document without a reset, so each
    // pass makes and frees its own.
    XML_Parser parser = XML_ParserCreate(nullptr);
    int count = 0;
    XML_SetUserData(parser, &count);
    XML_SetElementHandler(
        parser, [](void* count, const char*, const char**) { ++*static_cast<int*>(count); },
        [](void*, const char*) {});
    XML_SetCharacterDataHandler(parser, [](void*, const char*, int) {});
    // The last argument marks this buffer as the end of the document, so expat also checks that
    // nothing is left open.
    XML_Parse(parser, list().data(), static_cast<int>(list().size()), true);
    XML_ParserFree(parser);
    benchmark::DoNotOptimize(count);
  }
}
BENCHMARK(parseWithExpat);

static void readPropertyList(benchmark::State& state) {
  const Owned<MRDataRef> xml(MRDataCreate(nullptr, list().data(), static_cast<MRIndex>(list().size())));
  for (auto _ : state) {
    // The result leaves its scope within the pass, so giving it up is timed too, as XML_ParserFree
    // is above.
    const Owned<MRTypeRef> read(MRPropertyListCreateFromXMLData(nullptr, xml, 0, nullptr));
    benchmark::DoNotOptimize(read.get());
  }
}
BENCHMARK(readPropertyList);
