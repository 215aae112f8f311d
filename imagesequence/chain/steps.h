// The steps with which a chain of codecs can go on, and what they cost.
#pragma once

#include "imagesequence/chain/classes.h"
#include "imagesequence/chain/search.h"
#include "kinemo/codec_parameters.h"

class StepMaker {
 public:
  // Without a chain, for its first step.
  StepMaker(ChainSearch& search, ChainStep* chain);

  // Queues them all, but for codecs that describe themselves against the rules.
  [[nodiscard]] OSErr insertPossibleChains();

 private:
  // A part of the matrix for this step, and what it leaves to others.
  struct Share {
    MatrixRecord matrix, remaining;
    bool isTerminal = false;
  };
  // What one codec can do here, wherever that is known from.
  struct Offer {
    Component codec;
    OSType type;
    std::vector<OSType> formats;
    std::vector<Share> shares;
    bool clips = false, clipsForExtraction = false, extracts = false, masks = false;
    bool copies = true, hasWantedMode = false, writesDestinationColors = false;
    bool isTerminal = false, cannotComplete = false, costsNothingOnScreen = false;
    std::int32_t extraWidth = 0, extraHeight = 0;
    CostModel costs;
  };

  [[nodiscard]] OSErr insertOfType(OSType type);
  [[nodiscard]] OSErr insertPossibleChainsUsingCodec(Component codec, OSType type);
  [[nodiscard]] OSErr insertPossibleChainsUsingPreDecompress(Component codec, OSType type);
  bool reads(const CodecAbilities& way) const;
  bool fits(const CodecAbilities& way, Component codec) const;
  bool chooseCosts(const CodecAbilities& way, CostModel* costs) const;
  void describe(const CodecAbilities& way, Offer* offer) const;
  void describe(const CodecDecompressParams& answer, const CodecCapabilities& capabilities,
                Offer* offer) const;
  [[nodiscard]] OSErr ask(ComponentInstance codec, CodecDecompressParams* answer,
                          CodecCapabilities* capabilities, OwnedHandle* description) const;
  void addShares(const std::optional<std::uint32_t>& matrices, std::vector<Share>* shares) const;
  void addWhole(std::vector<Share>* shares) const;
  void addSharesOf(const CodecDecompressParams& answer, std::vector<Share>* shares) const;

  Owned<MRDictionaryRef> attributesOf(const Offer& offer, const Share& share) const;
  void insert(const Offer& offer);
  bool insertSteps(const Offer& offer);
  bool insertStep(const Offer& offer, OSType format, bool clips, const Share& share, std::int16_t mode);
  void configureChain(const Offer& offer, const Share& share, bool clips, ChainStep* step);
  bool chooseColors(const Offer& offer, ChainStep* step) const;
  void chooseRects(const Offer& offer, ChainStep* step) const;
  void chooseClip(const Offer& offer, ChainStep* step) const;

  // What a step draws.
  struct Drawn {
    DepthClass pixels;
    std::int64_t from = 0, to = 0;  // how many it reads and draws; a clip leaves some out
    bool isSmaller = false;         // the picture, whatever the clip
  };
  void finishChainCosts(const Offer& offer, bool clips, ChainStep* step) const;
  std::int64_t timeOfCodec(const Offer& offer, const ChainStep& step, const Drawn& drawn) const;
  std::int64_t lossOfColors(const Offer& offer, const ChainStep& step, const Drawn& drawn) const;
  OSType inputFormat() const;

  ChainSearch& search_;
  const ChainWish& wish_;
  ChainStep* const chain_;

  // What the step begins with.
  OSType type_, format_;
  std::int16_t depth_;
  MatrixRecord accumulated_ = identityMatrix, wanted_;
  Rect source_, destination_;
  std::int32_t clip_, extractionClip_;
  bool mustExtract_, canExtract_;
};
