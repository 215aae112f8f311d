// Importers of other formats. Each is found by the type of a file, and once more by its extension, because
// files of other programs have no type.
#include "importer.h"

namespace {

constexpr std::uint32_t byType = importsFiles | importsInPlace | importsDataRefs | validatesDataRefs,
                        byExtension = byType | subtypeIsExtension;
constexpr std::uint32_t byBrand = importsFirst | declaresBrands;

template <ImportFunction import, ValidateFunction validate>
constexpr ComponentOperation operations[] = {
    {MovieImportDataRefSelector, receiveCall<importDataRef<import>>},
    {MovieImportValidateDataRefSelector, receiveCall<validateDataRef<validate>>}};

// Takes nothing. That it is there tells that files with this extension are movies.
OSErr takeNothing(Word, Word, Word, std::uint8_t* sureness) {
  if (sureness) *sureness = 0;
  return noErr;
}
constexpr ComponentOperation movieOperations[] = {
    {MovieImportValidateDataRefSelector, receiveCall<takeNothing>}};
constexpr ComponentOperation imageOperations[] = {
    {MovieImportDataRefSelector, receiveCall<importDataRef<importImage>>}};

constexpr ComponentOperation text[] = {
    {MovieImportHandleSelector, receiveCall<importTextFromHandle>},
    {MovieImportDataRefSelector, receiveCall<importDataRef<importText>>},
    {MovieImportValidateDataRefSelector, receiveCall<validateDataRef<validateText>>}};
constexpr ComponentOperation movie[] = {{MovieImportHandleSelector, receiveCall<importMovieFromHandle>}};
constexpr auto& wave = operations<importWave, validateWave>;

const ComponentRegistration registrations[] = {
    fragmentImporter(),
    mp4Importer('mpg4', byBrand),
    mp4Importer('mpg4', importsFiles),
    mp4Importer('MP4 ', importsFiles | subtypeIsExtension),
    {{'eat ', 'moov', 'vlmr', importsHandles}, 1, "Movie", movie, {}},
    {{'eat ', 'TEXT', 'vlmr', byType | importsHandles}, 1, "Text", text, {}},
    {{'eat ', 'TXT ', 'vlmr', byExtension}, 1, "Text", text, {}},
    {{'eat ', 'WAVE', 'vlmr', byType}, 1, "Wave", wave, {}},
    {{'eat ', 'WAV ', 'vlmr', byExtension}, 1, "Wave", wave, {}},
    {{'eat ', 'grip', 'vlmr', importsFiles | importsInPlace | importsDataRefs},
     1,
     "Picture",
     imageOperations,
     {}},
    {{'eat ', 'MOV ', 'vlmr', importsFiles | importsOnlyWhenNamed | subtypeIsExtension | validatesDataRefs},
     1,
     "Kinemo Movie",
     movieOperations,
     {}},
};

}  // namespace

const ComponentRegistration* haldenComponents(std::size_t* count) {
  *count = std::size(registrations);
  return registrations;
}
