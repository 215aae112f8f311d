/*
 * Finds out once whether a package's signature holds, and keeps the answer together with the open
 * file. The file is walked atom by atom: what precedes the signature atom goes into an MD5 digest,
 * then the two atoms inside the signature are read whole. The computed digest must equal the
 * stored one before the stored one is verified with the library's public key. These reads name
 * their position from the start, so the mark that copying leaves at the end does not matter.
 */
#include "update/packages/signature.h"

#include <algorithm>
#include <cstring>
#include <vector>

#include "host/gardis.h"
#include "update/packages/package_file.h"
#include "update/texts.h"

namespace {

constexpr std::int16_t publicKeyResource = -19100, digestPrefixResource = -19099;
// Places in a whole atom: the header takes bytes 0 to 7, the kind 8 to 11, and the value starts at
// 12.
constexpr std::size_t kindPlace = FileAtom::headerSize, valuePlace = kindPlace + 4;

OSType kindOf(std::string_view atom) {
  // The view may begin at any address, so the bytes are copied and not read through a cast
  // pointer. The atom must have at least 12 bytes.
  Big<OSType> kind;
  std::memcpy(&kind, atom.data() + kindPlace, sizeof kind);
  return kind;
}

OSErr copyFile(std::int16_t from, std::int16_t to) {
  std::vector<char> piece(1 << 16);
  for (OSErr error = noErr; error == noErr;) {
    Size count = 0;
    error = FSReadFork(from, atMark, 0, static_cast<Size>(piece.size()), piece.data(), &count);
    // The last bytes arrive together with eofErr. Of 70000 bytes the second read brings 4464 and
    // eofErr: they are still written, then the loop ends.
    if (error != noErr && error != eofErr) return error;
    if (const OSErr failed = FSWriteFork(to, atMark, 0, count, piece.data(), nullptr); failed != noErr)
      return failed;
  }
  return noErr;
}

// Others may write to a package that lies on this machine. So it is copied, and the copy has no name.
OSErr openLocalPackage(const FSSpec& file, std::int16_t* fork) {
  std::int16_t from = 0, to = 0;
  FSSpec copy;
  OSErr error = FSpOpenDF(&file, openForReading, &from);
  if (error != noErr) return error;
  error = makeTemporaryFile(&copy);
  if (error == noErr) {
    error = FSpOpenDF(&copy, openForReadingAndWriting, &to);
    if (error == noErr) error = copyFile(from, to);
    // This runs after a failed open or copy as well, not only on success.
    FSpDelete(&copy);
  }
  FSClose(from);
  if (error != noErr && to) {
    FSClose(to);
  } else {
    *fork = to;
  }
  return error;
}

OSErr digestBytes(std::int16_t file, std::int64_t from, std::int64_t to, MD5Context* digest) {
  std::vector<char> piece(1 << 16);
  while (from < to) {
    const auto count =
        static_cast<Size>(std::min<std::int64_t>(to - from, static_cast<std::int64_t>(piece.size())));
    // The count never passes the limit, so eofErr here is a real failure, unlike in copyFile.
    const OSErr error = FSReadFork(file, fromStart, from, count, piece.data(), nullptr);
    if (error != noErr) return error;
    MD5Update_priv(digest, piece.data(), static_cast<std::size_t>(count));
    from += count;
  }
  return noErr;
}

// Digests what stands before 'dsig' and answers where that is.
OSErr findSignature(std::int16_t file, std::string* digest, FileAtom* signature) {
  std::int64_t size = 0;
  OSErr error = GetEOF(file, &size);
  const std::string prefix = libraryText('TEXT', digestPrefixResource).substr(0, 16);
  MD5Context context;
  MD5Init_priv(&context);
  MD5Update_priv(&context, prefix.data(), prefix.size());
  // Headers are digested too, hence offset and not contents(). With atoms at 0 and 100 and the
  // signature at 300, bytes 0 to 299 count. The break leaves the signature's atom for the caller.
  for (std::int64_t place = 0; error == noErr; place = signature->end) {
    error = readFileAtom(file, place, size, signature);
    // Only a walk that reaches the end without a signature comes here; eofErr from digestBytes
    // ends the loop and is returned unchanged.
    if (error == eofErr) return packageNotSigned;
    if (error == noErr && signature->type == 'dsig') break;
    if (error == noErr) error = digestBytes(file, signature->offset, signature->end, &context);
  }
  if (error != noErr) return error;
  MD5Digest value;
  MD5Final_priv(&value, &context);
  digest->assign(value.begin(), value.end());
  return noErr;
}

OSErr check(std::int16_t file) {
  std::string digest, hashAtom, signAtom;
  FileAtom signature;
  OSErr error = findSignature(file, &digest, &signature);
  if (error != noErr) return error;
  error = visitFileAtoms(file, signature, [&](const FileAtom& atom) {
    // Sizes without the header: 4 bytes of kind and 16 of MD5, or 4 of kind and 256 of signature.
    constexpr std::int64_t hashSize = 20, signSize = 260;
    const bool isHash = atom.type == 'hash';
    if (!isHash && atom.type != 'sign') return OSErr{noErr};
    std::string& kept = isHash ? hashAtom : signAtom;
    // A second atom of the same type is refused like one of the wrong size.
    if (!kept.empty() || atom.contentsSize() != (isHash ? hashSize : signSize))
      return isHash ? badDigest : badSignature;
    // The header is kept, which makes 28 or 268 bytes, because VerifySignedDigest counts from the
    // start of the atom.
    kept.resize(static_cast<std::size_t>(atom.end - atom.offset));
    return FSReadFork(file, fromStart, atom.offset, static_cast<Size>(kept.size()), kept.data(), nullptr);
  });
  // Passed on unchanged, this error would read as packageNotSigned, which has the same number.
  if (error == damagedPackage) return noDigest;
  if (error != noErr) return error;
  if (hashAtom.empty()) return noDigest;
  return signAtom.empty() ? noSignature : VerifySignedDigest('md5 ', digest, hashAtom, signAtom);
}

}  // namespace

OSErr VerifySignedDigest(OSType kind, std::string_view digest, std::string_view hashAtom,
                         std::string_view signAtom) {
  if (kind != 'md5 ' || kindOf(hashAtom) != kind) return unknownDigest;
  if (kindOf(signAtom) != 'rsa ') return unknownSignature;
  const std::string_view stored = hashAtom.substr(valuePlace);
  // This ties the signature to the file: the verification below sees only the stored digest.
  if (stored != digest) return digestDiffers;
  return GardisVerifyDigest(libraryText('pkey', publicKeyResource), stored, signAtom.substr(valuePlace));
}

OSErr KMInstallCheckSignature(KMInstallPackage* package) {
  // A failed check is remembered too. A failed opening is not, so a later call tries again.
  if (package->wasChecked) return package->checkResult;
  return withoutExceptions([&] {
    OSErr error = noErr;
    if (!package->checkedFile) {
      error = package->kind == 'spec' ? openLocalPackage(package->file, &package->checkedFile)
                                      : FSpOpenDF(&package->file, openForReading, &package->checkedFile);
    }
    if (error != noErr) return error;
    package->checkResult = check(package->checkedFile);
    package->wasChecked = true;
    return package->checkResult;
  });
}
