// The texts of all keys and values.
#include "host/mirel/string.h"
#include "kinemo/visual_contexts.h"

const MRStringRef kKMVisualContextTypeKey = MRLiteral("Type");
const MRStringRef kKMVisualContextType_PixelBuffer = MRLiteral("PixelBuffer");
const MRStringRef kKMVisualContextType_OpenGLTexture = MRLiteral("OpenGLTexture");
const MRStringRef kKMVisualContextExpectedReadAheadKey = MRLiteral("ExpectedReadAhead");
const MRStringRef kKMVisualContextPixelBufferAttributesKey = MRLiteral("PixelBufferAttributes");
const MRStringRef kKMVisualContextTargetDimensionsKey = MRLiteral("TargetDimensions");
const MRStringRef kKMVisualContextTargetDimensions_WidthKey = MRLiteral("Width");
const MRStringRef kKMVisualContextTargetDimensions_HeightKey = MRLiteral("Height");
const MRStringRef kKMVisualContextWorkingColorSpaceKey = MRLiteral("WorkingColorSpace");
const MRStringRef kKMVisualContextOutputColorSpaceKey = MRLiteral("OutputColorSpace");
// Read in binding.cpp as a 32-bit number; a value that is missing or of another type means no
// limit there.
const MRStringRef kKMVisualContextMaximumTextureSizeKey = MRLiteral("MaximumTextureSize");
const MRStringRef kKMVisualContextInternalTargetDimensionsKey = MRLiteral("InternalTargetDimensions");
const MRStringRef kKMVisualContextLastImageBufferMovieTimeKey = MRLiteral("LastImageBufferMovieTime");
const MRStringRef kKMVisualContextDebuggingNameKey = MRLiteral("DebuggingName");
// Written by binding.cpp, not read: a changed copy of the PixelBufferAttributes dictionary, or
// null if there is none.
const MRStringRef kKMVisualContextDecompressionSessionPixelBufferAttributesKey =
    MRLiteral("DecompressionSessionPixelBufferAttributes");
// If this is a Boolean, binding.cpp copies it into the dictionary for the decompression sessions
// under the same key.
const MRStringRef kKMVisualContextFixColorMatrixInCodecKey = MRLiteral("FixColorMatrixInCodec");
const MRStringRef kKMVisualContextBackgroundColorKey = MRLiteral("BackgroundColor");
const MRStringRef kKMVisualContextBackgroundColor_RedKey = MRLiteral("Red");
const MRStringRef kKMVisualContextBackgroundColor_GreenKey = MRLiteral("Green");
const MRStringRef kKMVisualContextBackgroundColor_BlueKey = MRLiteral("Blue");
const MRStringRef kKMVisualContextBackgroundColor_AlphaKey = MRLiteral("Alpha");
const MRStringRef kKMVisualContextReturnBackgroundForEmptyImagesKey =
    MRLiteral("ReturnBackgroundForEmptyImages");
const MRStringRef kKMVisualContextKeepTarnelFromGoingToSleepKey = MRLiteral("KeepTarnelFromGoingToSleep");
// Takes one of the three texts that follow. They are compared by content with MREqual, so an equal
// string made elsewhere matches too.
const MRStringRef kKMVisualContextRenderPathKey = MRLiteral("RenderPath");
const MRStringRef kKMVisualContextRenderPath_ForceAccelerated = MRLiteral("ForceAccelerated");
const MRStringRef kKMVisualContextRenderPath_ForceConsistency = MRLiteral("ForceConsistency");
const MRStringRef kKMVisualContextRenderPath_PreferAccelerated = MRLiteral("PreferAccelerated");
const MRStringRef kKMVisualContextOpenGLDisplayMaskKey = MRLiteral("OpenGLDisplayMask");
// The text is shorter than the name of the constant, so it cannot be derived from it.
const MRStringRef kKMVisualContextAvoidUnneededUploadKey = MRLiteral("AvoidUpload");
const MRStringRef kKMVisualContextAllowHardwareDecode = MRLiteral("AllowHWDecode");
const MRStringRef kKMVisualContextPVMainDisplay = MRLiteral("PVMainDisplay");
const MRStringRef kKMVisualContextPixelBufferForceSharesurfBackingKey = MRLiteral("ForceSharesurfBacking");
const MRStringRef kKMImageBufferUseHighQualityGammaCorrectionKey = MRLiteral("UseHighQualityGammaCorrection");
const MRStringRef kKMVIBufferWasConvertedWith601MatrixKey = MRLiteral("VIBufferWasConvertedWith601Matrix");
