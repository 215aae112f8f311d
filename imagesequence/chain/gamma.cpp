/*
 * Walks the stages three times. The way down from the root notes the gamma that each stage reads,
 * beginning with that of the image. The way back up hands the wanted gamma towards the root and
 * asks each codec whether it converts. The last way labels descriptions, buffers and port. The
 * work is tied to the root's chainSeed, and with a session adjustSessionColors does the rest.
 */
#include "imagesequence/chain/gamma.h"

#include "imagesequence/chain/session_colors.h"
#include "imagesequence/sequence.h"
#include "kinemo/calls/image_codec.h"
#include "kinemo/offscreen_worlds.h"

namespace {

constexpr Fixed usualGamma = 0x1CCCC, sourcesGamma = -1;  // 1.8; as a wish: leave it as it is

Fixed gammaOfSource(ICMSequence root) {
  Fixed gamma = 0;
  if (GetImageDescriptionGammaLevel(root->description, &gamma) == noErr && gamma != 0) return gamma;
  if (CallComponentCanDo(root->codec, ImageCodecGetSourceDataGammaLevelSelector)) {
    ImageCodecGetSourceDataGammaLevel(root->codec, &gamma);
  }
  return gamma != 0 ? gamma : usualGamma;
}

bool converts(ICMSequence stage) {
  // A codec that cannot be asked counts as converting only when there is nothing to convert.
  if (!CallComponentCanDo(stage->codec, ImageCodecRequestGammaLevelSelector)) {
    return stage->gamma.source == stage->gamma.destination;
  }
  std::int32_t doesConvert = 0;
  return ImageCodecRequestGammaLevel(stage->codec, stage->gamma.source, stage->gamma.destination,
                                     &doesConvert) == noErr &&
         doesConvert != 0;
}

}  // namespace

void AdjustCodecChainGammaLevel(ICMSequence root) {
  if (root->gamma.chainSeed == root->chainSeed || !root->codec) return;
  Fixed gamma = gammaOfSource(root);
  root->gamma.chainSeed = root->chainSeed;
  if (root->session) return adjustSessionColors(root, gamma);
  ICMSequence last = root;
  for (ICMSequence stage = root; stage; stage = stage->nextStage) {
    stage->gamma.source = gamma;
    last = stage;
    if (stage->bufferKind == BufferKind::own) continue;
    if (const Fixed own = KMGetPixMapHandleGammaLevel(GetPortPixMap(stage->imageBuffer))) gamma = own;
  }
  const Fixed wanted = KMGetPixMapHandleRequestedGammaLevel(GetPortPixMap(root->port));
  if (wanted != sourcesGamma) gamma = wanted != 0 ? wanted : usualGamma;
  bool rootConverts = false;
  for (ICMSequence stage = last; stage; stage = stage->parent) {
    stage->gamma.destination = gamma;
    rootConverts = converts(stage);
    // Where a codec converts, the stage before it only has to deliver what this one reads;
    // otherwise the wish passes on unchanged.
    if (rootConverts) gamma = stage->gamma.source;
  }
  for (ICMSequence stage = root; stage; stage = stage->nextStage) {
    // The root is asked last, and its answer decides the labels of the whole chain.
    const Fixed written = rootConverts ? stage->gamma.destination : stage->gamma.source;
    if (stage->nextStage) SetImageDescriptionGammaLevel(stage->nextStage->description, written);
    if (stage->imageBuffer) KMSetPixMapHandleGammaLevel(GetPortPixMap(stage->imageBuffer), written);
    if (!stage->nextStage) KMSetPixMapHandleGammaLevel(GetPortPixMap(stage->port), written);
  }
}
