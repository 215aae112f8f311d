// The further inputs of a sequence, and the memory that its codec lends.
#pragma once

#include "host/grevel/ports.h"
#include "host/kept.h"
#include "kinemo/codec_parameters.h"
#include "kinemo/sequence_sources.h"
#include "kinemo/types.h"

// What a source keeps beside the record that codecs read.
struct DataSource : ImageSequenceDataSource, RetiredLate {
  ICMConvertDataFormatUPP clientConvert;
  Word clientRefCon;

  // The client's data in the form that a codec asked for. All NULL while it reads the data as it is.
  ICMSequence decompression;
  GWorldPtr world;
  ICMSequence compression;
  Ptr buffer;
  std::int32_t compressedSize;
  ImageDescriptionHandle converted, compressedDescription;
  ImageDescriptionHandle copy;  // of the client's description, as the conversion knows it
  bool needsTranslation;
};

struct DataSources {
  DataSource* first;
  bool haveChanged;  // and their data has to be translated
  std::int16_t majorSeed, minorSeed;
};

// NULL when there are none.
ImageSequenceDataSource* firstSource(ICMSequence sequence);
void disposeSources(ICMSequence sequence);
void setSourceAccuracy(ICMSequence sequence, std::uint32_t accuracy);

// Converts the data of a source, or of all that have changed.
[[nodiscard]] OSErr CDSequenceTranslateSource(DataSource* source);
[[nodiscard]] OSErr translateChangedSources(ICMSequence sequence);
void emptySourceConversionFields(DataSource* source);

// Gives a codec a source's data in another form: the procedure in each source's record, which is also the
// reference constant. The results may be NULL, and are in the record as well.
ComponentResult ICMConvertDataFormat(Word source, Word flags, Word wanted, Word format, Word data, Word size,
                                     Word newData, Word newSize);

// Lets the codec of the next stage make the pixels of the image buffer that it reads. When it takes them
// back, the stage loses the buffer, and the codecs are chosen anew.
[[nodiscard]] OSErr newBufferMemory(ICMSequence stage, CodecDecompressParams* parameters);

// Gives back all memory that the codec has lent. A client who goes on with the sequence has to be told.
void disposeCodecMemory(ICMSequence sequence, bool tellsClient);
