/*
 * Checks that an importer registered for one MIME type is asked about an XML text just when an
 * instruction ahead of the root element names that type, both by file and by URL.
 */
#include "foundation/atoms.h"
#include "tests/moviefile/opening.h"

TEST_F(Opening, ReadsMoviesThatXMLDescribes) {
  OwnedContainer types;
  KMNewAtomContainer(types.out());
  const std::string type = "application/x-test";
  KMInsertChild(types, rootAtom, 'mime', 1, 0, static_cast<std::int32_t>(type.size()), type.data(), nullptr);
  const Importer<'m'> importer('XTST', declaresMIMETypes | importsXML, 'mime',
                               contentsOf(KMAtomContainer{types}));
  // Here asked is the answer expected from open: the importer's letter, or nothing together with
  // noMovieFound, as when the instruction comes only after the root element.
  const struct {
    std::string text, asked;
    OSErr error;
  } cases[] = {
      {"<?xml version=\"1.0\"?><?kinemo type=\"application/x-test\"?><a/>", "m", noErr},
      {"<?xml version=\"1.0\"?><?kinemo type=\"application/x-other\"?><a/>", "", noMovieFound},
      {"<?xml version=\"1.0\"?><a/><?kinemo type=\"application/x-test\"?>", "", noMovieFound},
  };
  for (const auto& one : cases) {
    const FSSpec file = fileWith("a.xml", one.text);
    for (bool asURL : {false, true}) {
      OSErr error = noErr;
      EXPECT_EQ(open(file, asURL, &error), one.asked) << one.text;
      EXPECT_EQ(error, one.error) << one.text;
    }
    FSpDelete(&file);
  }
}
