/*
 * Prints the image sequences that exist, in two independent ways. printCodecChains uses the calls
 * that clients have, and gives up at the first one that fails. codecseq reads the records directly
 * under the manager's sequence lock, writes them in columns through the shared line, and then
 * checks the links between neighbours. In both, a chain is printed from its first member onwards,
 * and members further along are passed over when the list of sequences reaches them.
 */
#include "imagesequence/dumps/dumps.h"

#include <cstdio>
#include <iterator>
#include <string>

#include "foundation/mutexes.h"
#include "imagecodec/pixel_transfer.h"
#include "imagesequence/dumps/columns.h"
#include "imagesequence/sequence.h"
#include "kinemo/calls/image_codec.h"

namespace {

// The highest byte comes first, so 0x696D636F reads imco. Unlike PutOSType this leaves control
// characters as they are.
std::string textOf(OSType code) {
  std::string text;
  for (int shift = 24; shift >= 0; shift -= 8) text += static_cast<char>(code >> shift);
  return text;
}

const char* nameOfKind(const MatrixRecord& matrix) {
  constexpr const char* names[] = {
      "identityMatrixType", "translateMatrixType",       "scaleMatrixType",      "scaleTranslateMatrixType",
      "linearMatrixType",   "linearTranslateMatrixType", "perspectiveMatrixType"};
  // As an unsigned number a negative kind becomes very large, so the one comparison below catches
  // it as well. The names must stay in the order of the matrix types.
  const auto kind = static_cast<std::size_t>(GetMatrixType(&matrix));
  return kind < std::size(names) ? names[kind] : "\302\241bogusMatrixType!";
}

// The selector decides what is written to value, and the template cannot check that the type
// matches. With a NULL sequence, 'next' asks for the first one.
template <typename Value>
bool ask(ICMSequence sequence, OSType selector, Value* value) {
  return ICMSequenceGetInfo(sequence, selector, value) == noErr;
}

// Prints a member of a chain, or returns false. The five answers are collected before anything is
// printed, so a member that fails does not leave half an entry.
bool printMember(ICMSequence member) {
  ComponentInstance codec = nullptr;
  ImageDescriptionHandle description = nullptr;
  Rect source{};
  MatrixRecord matrix{};
  PixMapHandle pixels = nullptr;
  if (!ask(member, 'codc', &codec) || !ask(member, 'desc', &description) || !ask(member, 'srct', &source) ||
      !ask(member, 'mtrx', &matrix) || !ask(member, 'pixm', &pixels)) {
    return false;
  }
  // Stays zero for a member without a codec, which is then printed like one that is not a
  // compressor.
  ComponentDescription component{};
  if (codec) GetComponentInfo(codec, &component, nullptr);
  const ImageDescription& image = **description;
  const std::string type = textOf(image.codec);
  // 'imco' is the type of compressors. For the others the description is what they read, so it
  // comes before the line of the codec.
  if (component.type != 'imco') {
    std::printf("\t IDH '%s'\t[0,0,%d,%d]\t(%d bpp)\n", type.c_str(), +image.width, +image.height,
                +image.depth);
  }
  std::printf("[%s/%s/%s]\t\t%s\t\tsrcRect: [%d,%d,%d,%d]\n", textOf(component.type).c_str(),
              textOf(component.subtype).c_str(), textOf(component.manufacturer).c_str(), nameOfKind(matrix),
              source.left, source.top, source.right, source.bottom);
  // With no pixel map to show, the description stands in its place, with the source rectangle
  // instead of the image's own size.
  if (!pixels) {
    std::printf("\t IDH '%s'\t[%d,%d,%d,%d]\t(%d bpp)\n", type.c_str(), source.left, source.top, source.right,
                source.bottom, +image.depth);
    return true;
  }
  const PixMap& map = **pixels;
  const Rect& bounds = map.bounds;
  std::printf("\t PixMap '%s'\t[%d,%d,%d,%d]\t(%d bpp) dst: 0x%llX, base: %llX\n",
              textOf(formatOf(map)).c_str(), bounds.left, bounds.top, bounds.right, bounds.bottom,
              map.pixelSize, static_cast<unsigned long long>(reinterpret_cast<std::uintptr_t>(pixels)),
              static_cast<unsigned long long>(reinterpret_cast<std::uintptr_t>(map.baseAddr)));
  return true;
}

// --- The records

void putAddress(const void* address) { PutUHexZ(reinterpret_cast<std::uintptr_t>(address), 8); }

// At least a blank stands between two columns, also when the first one is wider than usual.
void nextColumn(int column) {
  PutSpace();
  // An address of 8 digits in the first column is followed by text at 10. One of 12 digits pushes
  // it to 13, and later columns line up again where there is room.
  PutSpacesTo(column);
}

// Writes one record as rows that match the three headings in codecseq; whoever moves a column here
// has to move its heading too. The fields are read without a lock of its own, so the caller must
// hold the sequence lock.
void putRecord(const ICMSequenceRecord& record) {
  PutCStr("Channel Descriptor at ");
  putAddress(&record);
  PutLine();
  putAddress(&record);
  nextColumn(10);
  PutOSType(record.codecType);
  nextColumn(20);
  PutUHexZ(stateOf(record), 8);
  nextColumn(30);
  PutUHexWord(record.flags);
  nextColumn(35);
  PutUHexZ(static_cast<std::uintptr_t>(record.bufferKind), 2);
  nextColumn(40);
  PutDec(record.frameNumber);
  nextColumn(50);
  PutDec(record.kind);
  nextColumn(60);
  putAddress(record.imageBuffer);
  nextColumn(70);
  putAddress(record.destination);
  nextColumn(80);
  putAddress(record.codec);
  PutLine();

  // A handle too small for the fixed part of a description is not read, and its row is left out.
  if (record.description &&
      QRMemGetHandleSize(reinterpret_cast<Handle>(record.description)) >= Size{sizeof(ImageDescription)}) {
    const ImageDescription& image = **record.description;
    PutCStr("ImDesc:");
    nextColumn(9);
    PutOSType(image.codec);
    nextColumn(19);
    PutOSType(image.vendor);
    int column = 29;
    // Six numbers, which start at columns 29, 39 and so on up to 79.
    for (const std::int32_t value :
         {static_cast<std::int32_t>(image.spatialQuality), static_cast<std::int32_t>(image.temporalQuality),
          std::int32_t{image.width}, std::int32_t{image.height}, std::int32_t{image.depth},
          +image.dataSize}) {
      nextColumn(column);
      PutDec(value);
      column += 10;
    }
    PutLine();
  }
  const CodecCapabilities& can = record.capabilities;
  PutCStr("cdCap:");
  nextColumn(9);
  PutUHexZ(can.flags, 8);
  int column = 19;
  // Six numbers again, from column 19 to 69. That leaves column at 79 for the next stage, which
  // the heading calls copyBits.
  for (const std::int32_t value : {std::int32_t{can.wantedPixelSize}, std::int32_t{can.extendWidth},
                                   std::int32_t{can.extendHeight}, std::int32_t{can.bandMinimum},
                                   std::int32_t{can.bandIncrement}, static_cast<std::int32_t>(can.time)}) {
    nextColumn(column);
    PutDec(value);
    column += 10;
  }
  nextColumn(column);
  putAddress(record.nextStage);
  PutLine();
}

// Compares addresses and follows only the list itself. So it can be asked about a sequence that is
// gone, whose memory must not be read.
bool isListed(const CodecManager& manager, ICMSequence sequence) {
  ICMSequence each = manager.firstSequence;
  while (each && each != sequence) each = each->next;
  return each != nullptr;
}

// Whether a neighbour in the chain is there, and knows this one as its own.
void checkLink(const CodecManager& manager, ICMSequence from, ICMSequence to, const char* name,
               ICMSequence ICMSequenceRecord::*back, const char* backName) {
  // The end of a chain has no neighbour, which is in order.
  if (!to) return;
  const bool isThere = isListed(manager, to);
  // The order matters: the link back may only be read once the neighbour is known to be in the
  // list.
  if (isThere && to->*back == from) return;
  PutCStr("Warning: Channel Descriptor at ");
  putAddress(from);
  PutCStr(isThere ? " has " : " has dangling ");
  PutCStr(name);
  PutCStr(isThere ? " at " : ": ");
  putAddress(to);
  // Of a dangling neighbour just the address is printed, as its fields cannot be read.
  if (isThere) {
    PutCStr(" whose ");
    PutCStr(backName);
    PutCStr(" is ");
    putAddress(to->*back);
    PutCStr(" (doubly-linked-list failure).");
  }
  PutLine();
}

}  // namespace

void printCodecChains() {
  ICMSequence sequence = nullptr;
  // If this fails, sequence stays NULL, and only the heading with an empty version is printed.
  ask(nullptr, 'next', &sequence);
  OSType version = 0;
  if (sequence) ask(sequence, 'icm?', &version);
  std::printf("%s: dumping codec chains:\n", sequence ? textOf(version).c_str() : "");
  for (; sequence;) {
    ICMSequence before = nullptr;
    if (ICMSequenceGetChainMember(sequence, &before, memberBefore) != noErr) return;
    // Sequences with one before them are skipped here, because they are printed with the first of
    // their chain.
    if (!before) {
      for (ICMSequence member = sequence; member;) {
        // The call replaces member by the one after it, and NULL ends the loop.
        if (!printMember(member) || ICMSequenceGetChainMember(member, &member, nextMember) != noErr) return;
      }
      std::puts("===========================");
    }
    if (!ask(sequence, 'next', &sequence)) return;
  }
}

void codecseq() {
  const CodecManager& manager = *InitCodecManager();
  // Held to the end of the dump, so that the rows and the link check see the same list.
  const MutexHold hold(manager.sequenceLock);
  PutCStr("Codec Manager Globals: ");
  putAddress(&manager);
  PutLine();
  PutCStr("Remap Tables:         ");
  putAddress(addressOfRemapTables());
  PutLine();
  if (!manager.firstSequence) return;
  PutCStr("Codec Sequence Channels");
  PutLine();
  PutLine();
  for (const char* header :
       {"seqID    type      status    flags  bt frameNum  function  bandWorld dst       lastInstan",
        "(ImDesc) type      vendor    spatialQ  temporalQ width     height    depth     dataSize",
        "(cdcCap) flags     wantedPS  extW      extH      bandMin   bandInc   time      copyBits"}) {
    PutCStr(header);
    PutLine();
  }
  for (ICMSequence root = manager.firstSequence; root; root = root->next) {
    // Stages are in the list as well. They are reached through their root, and would otherwise
    // appear twice.
    if (root->parent) continue;
    PutCStr("============================================");
    PutLine();
    for (ICMSequence stage = root; stage; stage = stage->nextStage) {
      if (stage != root) {
        PutCStr("---------------");
        PutLine();
      }
      putRecord(*stage);
    }
  }
  // Goes through the whole list, not just the roots, and so also finds stages that no root leads
  // to. Both directions are checked: if A has B as its next stage but B has no parent, the warning
  // comes from A.
  for (ICMSequence each = manager.firstSequence; each; each = each->next) {
    checkLink(manager, each, each->parent, "parentChannel", &ICMSequenceRecord::nextStage,
              "doCopyBitsChannel");
    checkLink(manager, each, each->nextStage, "doCopyBitsChannel", &ICMSequenceRecord::parent,
              "parentChannel");
  }
}
