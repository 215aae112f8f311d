// The search for the cheapest chain of decompressors that brings an image to its destination: one that reads
// its type, then others that convert, scale, turn and clip what comes out.
//
// The search lives on after its answer. When a codec of the chain then fails, it is told so, and goes on with
// the next best chain.
#pragma once

#include <array>
#include <deque>
#include <map>
#include <memory>
#include <vector>

#include "host/grevel/owned_rgn.h"
#include "host/grevel/ports.h"
#include "host/memory.h"
#include "host/mirel/dictionary.h"
#include "host/mirel/owned.h"
#include "imagesequence/chain/abilities.h"
#include "imagesequence/chain/classes.h"
#include "imagesequence/chain/queue.h"
#include "kinemo/errors.h"
#include "kinemo/image_descriptions.h"
#include "kinemo/matrices.h"
#include "kinemo/types.h"

inline constexpr OSErr malformedCharacterization = -8993;
// Whether the error only says why one codec is not in a chain.
inline bool isOfOneCodec(OSErr error) {
  return error == componentNotThreadSafeErr || error == malformedCharacterization;
}

enum ChainSearchFlags : std::uint32_t {
  chainHasOneStep = 0x1,
  chainHasTwoSteps = 0x2,  // at least
  chainShowsNoOverlay = 0x4,
  chainDrawsOneField = 0x8,
  chainMayMask = 0x10,
  chainIsIndirect = 0x20,
  chainFillsBuffers = 0xC0,     // of a session, which converts and scales what comes out
  chainEndsInBuffer = 0x10000,  // in any of Grevel's depths, from where Grevel copies the image on
};

struct ChainWish {
  ICMSequence sequence;  // whose preferred codecs count
  ImageDescriptionHandle description;
  CGrafPtr port;
  const PixMap* pixels;  // of the destination
  Rect source;
  MatrixRecord matrix;
  std::int16_t mode;
  RgnHandle clip;  // NULL for none
  std::uint32_t accuracy;
  Component codec;  // a special value: any
  std::uint32_t flags;
  MRDictionaryRef attributes = nullptr;  // of the buffers that a session wants; NULL for any
};

// Whose colour table an indexed image has between two codecs.
enum class ColorRelation : std::uint8_t { standard, source, destination };
enum class ClipMode : std::uint8_t { none, open, search, own };

// The last step of a chain stands for the chain; the steps before it may belong to others too.
struct ChainStep {
  ChainStep* previous = nullptr;
  std::vector<ChainStep*> extensions, redundantRoutes;
  int count = 1;

  Component codec = nullptr;
  OSType sourceType = 0, format = 0;
  std::int16_t mode = 0;
  ClipMode clipMode = ClipMode::none;
  ColorRelation colors = ColorRelation::standard;
  MatrixRecord matrix = identityMatrix;       // what this step does of it
  MatrixRecord accumulated = identityMatrix;  // ... with those before it
  MatrixRecord remaining = identityMatrix;    // what is left to do

  Rect destination{}, source{};  // where it draws, and the part of that which belongs to the wanted source
  OwnedRgn ownClip;
  std::int32_t clip = 0, extractionClip = 0;  // ClipClass
  bool extracts = false, hasExtracted = false;
  bool masks = false, isTerminal = false, isComplete = false;

  std::int64_t codecCost = 0, baseCost = 0, total = 0;
  bool hasFailed = false, isReported = false;
  Owned<MRDictionaryRef> attributes;  // of the buffers that the step can fill, for a session

  OSType outputType() const { return format < 0x10000 ? OSType{'raw '} : format; }
};

// One step as its codec needs it.
struct ChainStage {
  Component codec = nullptr;
  Rect source{}, destination{};
  MatrixRecord matrix = identityMatrix;
  OwnedRgn clip;  // NULL for none
  std::int16_t mode = 0;
  OSType format = 0;
  OwnedHandle colors;  // CTabHandle; NULL when the format has none
};

class ChainSearch {
 public:
  explicit ChainSearch(const ChainWish& wish);
  ChainSearch(const ChainSearch&) = delete;
  ChainSearch& operator=(const ChainSearch&) = delete;

  [[nodiscard]] OSErr error() const { return error_; }

  // The cheapest chain that was not answered before; NULL when there is none any more, with the reason if one
  // is known.
  [[nodiscard]] OSErr findBest(const ChainStep** chain);
  // All chains are to begin like this one of another search for the same image. Before the first findBest.
  void require(const ChainStep* chain);

  // The step, counted from 1, cannot do what it says.
  void chainFailed(const ChainStep* chain, int step);
  void blackList(Component codec) { blackList_.push_back(codec); }
  bool isBlackListed(Component codec) const;
  const std::vector<Component>& blackList() const { return blackList_; }

  std::uint32_t flags() const { return wish_.flags; }
  // Whether what was found will do for these pixels too.
  bool suits(const PixMap& pixels) const;

  // Whether a chain stays as it is with another matrix, and its last step only draws somewhere else.
  bool canReplaceMatrix(const MatrixRecord& matrix) const;
  [[nodiscard]] OSErr replaceMatrix(const MatrixRecord& matrix);

  // Of the buffers that the chain's first codec can fill; NULL unless it was looked for with
  // chainFillsBuffers.
  static MRDictionaryRef getPixelBufferAttributes(const ChainStep* chain);
  [[nodiscard]] OSErr getStep(const ChainStep* chain, int step, ChainStage* stage) const;

 private:
  friend class StepMaker;
  // Format, colours, rectangles and what is left of the matrix: two chains that agree in these go on alike.
  using State = std::array<std::int32_t, 19>;

  [[nodiscard]] OSErr prepare();
  bool isUsable(const ChainStep* chain) const;
  bool isRedundant(ChainStep* chain);
  void forgetRoutes(ChainStep* chain);
  void reviveRoutes(ChainStep* chain);
  [[nodiscard]] OSErr copyClip(const ChainStep& step, OwnedRgn* copy) const;
  [[nodiscard]] OSErr copyColors(const ChainStep& step, OwnedHandle* copy) const;

  ChainWish wish_;
  PixMap pixels_;
  Owned<MRDictionaryRef> attributes_;
  OwnedHandle description_, destinationColors_;
  OwnedRgn clip_, destinationRgn_;
  OSErr error_ = noErr;

  OSType codecType_ = 0, destinationFormat_ = 0;
  std::int16_t depth_ = 0;
  Rect bounds_{};
  std::int32_t clipClass_ = 0, extractionClipClass_ = 0, overallClipClass_ = 0;
  bool isOnScreen_ = false, extracts_ = false, isUnaligned_ = false, hasEqualColors_ = false;
  std::uint32_t processor_ = 0;
  Fixed movedX_ = 0, movedY_ = 0;

  std::shared_ptr<const CodecCharacterizations> abilities_;
  std::deque<ChainStep> steps_;
  ChainPriorityQueue queue_;
  std::map<State, ChainStep*> routes_;
  std::vector<Component> blackList_;
  bool hasBegun_ = false;
  bool hasLeftOutPreferred_ = false;  // with chainHasOneStep: longer chains have a codec that is preferred
};

// Whether the sequence has a list of codecs that it prefers, and whether this one is in it.
bool hasPreferredCodecs(ICMSequence sequence);
bool isPreferredCodec(ICMSequence sequence, Component codec);
bool hasPreferredCodec(ICMSequence sequence, const ChainStep* chain);

// Where a rectangle lands.
inline Rect mapped(Rect rect, const MatrixRecord& matrix) {
  TransformRect(&matrix, &rect, nullptr);
  return rect;
}
// First the one, then the other.
inline MatrixRecord chained(MatrixRecord first, const MatrixRecord& second) {
  ConcatMatrix(&second, &first);
  return first;
}
// What has to follow the part so that all of it is done.
inline MatrixRecord rest(const MatrixRecord& part, const MatrixRecord& all) {
  MatrixRecord inverse;
  InverseMatrix(&part, &inverse);
  return chained(inverse, all);
}
