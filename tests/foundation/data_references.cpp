/*
 * Checks the calls that make data references from files, URLs, paths and folders, and those that
 * read a name, a path or a folder back out of one. A test makes a reference from one kind of
 * source and hands it to describe(), which puts type and contents into one text, so that a single
 * comparison covers both. The fixture supplies a real folder with one clip, whose name shows where
 * colons and slashes change places. Tables keep the expected error beside the expected text,
 * because a refused call must also leave no reference behind.
 */
#include "kinemo/data_references.h"

#include <algorithm>

#include "foundation/data_references.h"
#include "kinemo/errors.h"
#include "tests/foundation/strings.h"
#include "tests/host/files/items.h"

namespace {

// The type begins as 0, so a reference that was never made does not pass for a URL in describe().
struct DataRef {
  OwnedHandle handle;
  OSType type = 0;
};

// The reference as one text: its type, and the URL or the path that the alias leads to.
std::string describe(const DataRef& ref) {
  // The URL is taken with all its bytes, the closing zero included, so expected texts for URLs go
  // through withZero().
  if (ref.type == 'url ') return "url " + bytesOf(ref.handle);
  // A refused call leaves the handle empty, and the tables expect "(none)" for it.
  if (!Handle{ref.handle}) return "(none)";
  Owned<MRStringRef> path;
  const OSErr error = KMGetDataReferenceFullPathMRString(ref.handle, ref.type, posixPathStyle, path.out());
  // If the alias leads nowhere, the error number stands in the place of the path and shows up in
  // the failed comparison.
  return "alis " + (error == noErr ? textOf(path) : std::to_string(error));
}

// Appends a char and not the literal "\0", which would count as an empty C string and add nothing.
std::string withZero(const std::string& text) { return text + '\0'; }

// A folder with a clip whose name has a colon in it: the host's calls and paths with colons show a slash.
class DataReferences : public testing::Test {
 protected:
  // Must stay before clip: members are initialized in the order of their declaration, and clip is
  // written into this folder.
  const fs::path folder = scratchFolder() / "media";
  const fs::path clip = writeFile(folder / "a:b.mov");
  // The folder as a path with colons.
  std::string colonPath() const {
    // The slash that begins the path becomes the colon behind the volume name: /tmp/media gives
    // Halden:tmp:media.
    std::string path = "Halden" + folder.string();
    std::replace(path.begin(), path.end(), '/', ':');
    return path;
  }
  DataRef ref;
  OSErr error = noErr;
};

}  // namespace

TEST_F(DataReferences, FromFiles) {
  const FSRef file = refOf(clip), parent = refOf(folder);
  // The file is not there, yet a reference to it can be made as long as its folder exists.
  const FSSpec missing = specOf(folder / "missing.mov");
  EXPECT_EQ(KMNewDataReferenceFromFSRef(&file, 0, ref.handle.out(), &ref.type), noErr);
  EXPECT_EQ(describe(ref), "alis " + clip.string());
  // With nullptr for the type, ref.type keeps the 'alis' from the first call, which describe()
  // needs here and in the calls below.
  EXPECT_EQ(KMNewDataReferenceFromFSSpec(&missing, 0, ref.handle.out(), nullptr), noErr);
  EXPECT_EQ(describe(ref), "alis " + (folder / "missing.mov").string());
  // The name is given as the host shows it, with a slash, and finds the file a:b.mov on disk.
  EXPECT_EQ(KMNewDataReferenceFromFSRefMRString(&parent, string("a/b.mov"), 0, ref.handle.out(), nullptr),
            noErr);
  EXPECT_EQ(describe(ref), "alis " + clip.string());
  EXPECT_EQ(KMNewDataReferenceFromFSRefUnicode(&parent, u"new", 3, 0, ref.handle.out(), nullptr), noErr);
  EXPECT_EQ(describe(ref), "alis " + (folder / "new").string());
  // The type may be left out, as above, but a place for the handle is required.
  EXPECT_EQ(KMNewDataReferenceFromFSRef(&file, 0, nullptr, nullptr), paramErr);
}

TEST_F(DataReferences, FromURLs) {
  const std::string file = "file://" + folder.string() + "/new.mov";
  const struct {
    std::string url;
    std::uint32_t flags;
    OSErr error;
    std::string result;
  } cases[] = {
      {file, 0, noErr, "alis " + folder.string() + "/new.mov"},
      {file, keepFileURL, noErr, withZero("url " + file)},
      {"FILE:///x", 0, noErr, withZero("url FILE:///x")},
      {"http://h/a.mov", 0, noErr, withZero("url http://h/a.mov")},
      {"http://h/\xC3\xA9.mov", 0, paramErr, "(none)"},
      {"not a url", 0, memFullErr, "(none)"},
  };
  // A file URL turns into an alias unless keepFileURL is given, even when the file does not exist
  // yet. Other URLs stay as they are and gain a closing zero. Bytes outside ASCII give paramErr, a
  // text with spaces memFullErr.
  for (const auto& c : cases) {
    // Made anew for each case, so that a refused call cannot show the reference of the case
    // before.
    DataRef made;
    EXPECT_EQ(KMNewDataReferenceFromURL(c.url.data(), static_cast<std::uint32_t>(c.url.size()), c.flags,
                                        made.handle.out(), &made.type),
              c.error)
        << c.url;
    EXPECT_EQ(describe(made), c.result);
  }
}

TEST_F(DataReferences, FromRelativeURLs) {
  const Owned<MRURLRef> base(MRURLCreateWithString(nullptr, string("http://h/dir/"), nullptr));
  const Owned<MRURLRef> relative(MRURLCreateWithString(nullptr, string("b.mov"), base));
  EXPECT_EQ(KMNewDataReferenceFromMRURL(relative, 0, ref.handle.out(), &ref.type), noErr);
  EXPECT_EQ(describe(ref), withZero("url http://h/dir/b.mov"));
}

TEST_F(DataReferences, FromFullPaths) {
  // The longest name that is accepted has 254 bytes. The limit is on the name alone, since the
  // whole path in that case is longer.
  const std::string path = folder.string() + "/", longest(254, 'x');
  const struct {
    std::string path;
    std::int32_t style;
    OSErr error;
    std::string result;
  } cases[] = {
      {clip, nativePathStyle, noErr, "alis " + clip.string()},
      {path + "c:d.mov", posixPathStyle, noErr, "alis " + path + "c:d.mov"},
      {path + longest, posixPathStyle, noErr, "alis " + path + longest},
      {path + longest + "x", posixPathStyle, errNameTooLong, "(none)"},
      {path + "no/new.mov", posixPathStyle, fnfErr, "(none)"},
      {"no slash", posixPathStyle, paramErr, "(none)"},
      {colonPath() + ":a/b.mov", colonPathStyle, noErr, "alis " + clip.string()},
      {"C:\\clip.mov", windowsPathStyle, paramErr, "(none)"},
      {clip, 3, paramErr, "(none)"},
  };
  // The last part of a path may be missing, as with c:d.mov, but not the folder above it:
  // no/new.mov gives fnfErr. A path that does not fit its style, or a style of 3, gives paramErr.
  for (const auto& c : cases) {
    DataRef made;
    EXPECT_EQ(KMNewDataReferenceFromFullPathMRString(string(c.path.c_str()), c.style, 0, made.handle.out(),
                                                     &made.type),
              c.error)
        << c.path;
    EXPECT_EQ(describe(made), c.result);
  }
}

TEST_F(DataReferences, FromRelativePaths) {
  const FSRef parent = refOf(folder);
  OwnedHandle anchor;
  ASSERT_EQ(KMNewDataReferenceFromFSRef(&parent, 0, anchor.out(), nullptr), noErr);
  // The folder c does not exist yet, so this fails. Once it does, the same call succeeds although
  // d.mov is still missing.
  EXPECT_EQ(KMNewDataReferenceFromRelativePath(anchor, 'alis', "c/d.mov", 7, posixPathStyle, 0,
                                               ref.handle.out(), &ref.type),
            fnfErr);
  fs::create_directory(folder / "c");
  // Both spellings have 7 characters, so one length serves for the two.
  for (const auto& [path, style] : {std::pair{"c/d.mov", posixPathStyle}, {"c:d.mov", colonPathStyle}}) {
    EXPECT_EQ(
        KMNewDataReferenceFromRelativePath(anchor, 'alis', path, 7, style, 0, ref.handle.out(), &ref.type),
        noErr);
    EXPECT_EQ(describe(ref), "alis " + folder.string() + "/c/d.mov");
  }

  // The top folder of a disk is one like any other.
  const FSRef top = refOf("/");
  ASSERT_EQ(KMNewDataReferenceFromFSRef(&top, 0, anchor.out(), nullptr), noErr);
  // Without its first slash the path of the clip is relative to the top folder.
  const std::string below = clip.string().substr(1);
  EXPECT_EQ(KMNewDataReferenceFromRelativePath(anchor, 'alis', below.data(),
                                               static_cast<std::uint32_t>(below.size()), posixPathStyle, 0,
                                               ref.handle.out(), &ref.type),
            noErr);
  EXPECT_EQ(describe(ref), "alis " + clip.string());
  Owned<MRStringRef> volume;
  EXPECT_EQ(KMGetDataReferenceFullPathMRString(anchor, 'alis', colonPathStyle, volume.out()), noErr);
  // The path of the top folder with colons is the bare volume name, with no colon after it.
  EXPECT_EQ(MRStringCompare(volume, string("Halden"), 0), 0);

  // The anchor names a folder, and says so afterwards.
  const OwnedHandle url = urlHandle("http://h/dir");
  // The space is escaped on the way into the URL, and the name goes below dir although the anchor
  // has no slash at its end.
  EXPECT_EQ(KMNewDataReferenceFromRelativePath(url, 'url ', "a b.mov", 7, posixPathStyle, 0, ref.handle.out(),
                                               &ref.type),
            noErr);
  EXPECT_EQ(describe(ref), withZero("url http://h/dir/a%20b.mov"));
  // The call has put the missing slash into the caller's own handle.
  EXPECT_EQ(bytesOf(url), withZero("http://h/dir/"));
  // The query is dropped, and the slash inside it is not taken for the end of the folder.
  const OwnedHandle asked = urlHandle("http://h/dir?of=a/b");
  EXPECT_EQ(KMNewDataReferenceFromRelativePath(asked, 'url ', "a.mov", 5, posixPathStyle, 0, ref.handle.out(),
                                               &ref.type),
            noErr);
  EXPECT_EQ(describe(ref), withZero("url http://h/dir/a.mov"));
  // An anchor has to be an alias or a URL here; the type 'hndl' is refused.
  EXPECT_EQ(KMNewDataReferenceFromRelativePath(url, 'hndl', "a", 1, 0, 0, ref.handle.out(), nullptr),
            paramErr);
}

TEST_F(DataReferences, FromFoldersAndNames) {
  const FSRef parent = refOf(folder);
  OwnedHandle alias;
  ASSERT_EQ(KMNewDataReferenceFromFSRef(&parent, 0, alias.out(), nullptr), noErr);
  const OwnedHandle good = urlHandle("http://h/dir"), bad = urlHandle("no url/"),
                    notASCII = urlHandle("\xE9");
  const struct {
    Handle folder;
    OSType type;
    OSErr error;
    std::string result;
  } cases[] = {
      {alias, 'alis', noErr, "alis " + folder.string() + "/x:y"},
      {good, 'url ', noErr, withZero("url http://h/dir/x%2Fy")},
      {bad, 'url ', memFullErr, "(none)"},
      {notASCII, 'url ', paramErr, "(none)"},
      {alias, 'hndl', noHandlerFound, "(none)"},
  };
  // A slash in the name x/y must not split it. On disk it becomes a colon, in a URL %2F, so either
  // way it remains one name below the folder.
  for (const auto& c : cases) {
    DataRef made;
    EXPECT_EQ(KMNewDataReferenceWithDirectory(c.folder, c.type, "x/y", 3, 0, made.handle.out(), &made.type),
              c.error);
    EXPECT_EQ(describe(made), c.result);
  }
}

TEST_F(DataReferences, AnswerNamePathAndFolder) {
  const FSRef file = refOf(clip);
  OwnedHandle alias;
  ASSERT_EQ(KMNewDataReferenceFromFSRef(&file, 0, alias.out(), nullptr), noErr);
  // The last two are no valid URLs. A name can still be read from them, being what follows the
  // last slash or else the whole text, but no path and no folder.
  const OwnedHandle url = urlHandle("http://h/a%20b/c.mov"), noURL = urlHandle("x y/z w"),
                    noSlash = urlHandle("x y");
  const struct {
    Handle ref;
    OSType type;
    std::string name, path, colonPath, folder;
  } cases[] = {
      {alias, 'alis', "a/b.mov", clip, colonPath() + ":a/b.mov", "alis " + folder.string()},
      {url, 'url ', "c.mov", "/a b/c.mov", "Halden:a b:c.mov", withZero("url http://h/a%20b/")},
      {noURL, 'url ', "z w", "(none)", "(none)", "(none)"},
      {noSlash, 'url ', "x y", "(none)", "(none)", "(none)"},
  };
  for (const auto& c : cases) {
    Owned<MRStringRef> text;
    EXPECT_EQ(KMGetDataReferenceTargetNameMRString(c.ref, c.type, text.out()), noErr);
    EXPECT_EQ(textOf(text), c.name);
    // The result is not checked because the last two rows have no path. Their text must then read
    // "(none)" and not the name from the call before.
    KMGetDataReferenceFullPathMRString(c.ref, c.type, nativePathStyle, text.out());
    EXPECT_EQ(textOf(text), c.path);
    KMGetDataReferenceFullPathMRString(c.ref, c.type, colonPathStyle, text.out());
    EXPECT_EQ(textOf(text), c.colonPath);
    DataRef parent;
    KMGetDataReferenceDirectoryDataReference(c.ref, c.type, 0, parent.handle.out(), &parent.type);
    EXPECT_EQ(describe(parent), c.folder);
  }
  OSType extension = 0;
  EXPECT_EQ(KMGetDataReferenceTargetNameExtension(alias, 'alis', 'TEXT', &extension), noErr);
  // The extension comes in capitals, filled up with a space to four characters.
  EXPECT_EQ(extension, OSType{'MOV '});

  OwnedHandle text;
  EXPECT_EQ(KMGetDataReferenceFullPath(alias, 'alis', posixPathStyle, text.out()), noErr);
  EXPECT_EQ(bytesOf(text), clip.string());
  EXPECT_EQ(KMGetDataReferenceFullPath(alias, 'alis', windowsPathStyle, text.out()), paramErr);
  EXPECT_EQ(KMGetDataReferenceTargetNameUnicode(alias, 'alis', text.out()), noErr);
  // The name a/b.mov has 7 characters of 2 bytes each, with no closing zero.
  EXPECT_EQ(QRMemGetHandleSize(text), 14);
  EXPECT_EQ(KMGetDataReferenceTargetName(alias, 'hndl', text.out()), paramErr);
}
