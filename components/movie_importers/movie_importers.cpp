// Importers of other formats. Each is found by the type of a file, and once more by its extension, because
// files of other programs have no type.
#include "importer.h"
#include "shared/storage.h"

namespace {

constexpr std::uint32_t always = componentIsThreadSafe;
constexpr std::uint32_t byType = importsFiles | importsInPlace | importsDataRefs | validatesDataRefs |
                                 importsWithoutBlocking | always,
                        byExtension = byType | subtypeIsExtension;

// What servers name, whatever the address looks like.
constexpr DeclaredType waveTypes[] = {
    {'mime', "audio/wav"}, {'mime', "audio/x-wav"}, {'mime', "audio/wave"}, {'mime', "audio/vnd.wave"}};
constexpr DeclaredType textTypes[] = {{'mime', "text/plain"}};

constexpr ComponentOperation wave[] = {
    {openComponentSelector, receiveCall<makeStorage<ImporterState>>},
    {closeComponentSelector, receiveCall<deleteStorage<ImporterState>>},
    {MovieImportSetDontBlockSelector, receiveCall<setDontBlock>},
    {MovieImportDataRefSelector, receiveCall<importDataRef<importWave>>},
    {MovieImportValidateDataRefSelector, receiveCall<validateDataRef<validateWave>>},
    {MovieImportGetMIMETypeListSelector, receiveCall<getMIMETypes<waveTypes>>}};

constexpr ComponentOperation imageOperations[] = {
    {openComponentSelector, receiveCall<makeStorage<ImporterState>>},
    {closeComponentSelector, receiveCall<deleteStorage<ImporterState>>},
    {MovieImportSetDontBlockSelector, receiveCall<setDontBlock>},
    {MovieImportDataRefSelector, receiveCall<importDataRef<importImage>>}};

constexpr ComponentOperation text[] = {
    {openComponentSelector, receiveCall<makeStorage<ImporterState>>},
    {closeComponentSelector, receiveCall<deleteStorage<ImporterState>>},
    {MovieImportSetDontBlockSelector, receiveCall<setDontBlock>},
    {MovieImportHandleSelector, receiveCall<importTextFromHandle>},
    {MovieImportDataRefSelector, receiveCall<importDataRef<importText>>},
    {MovieImportValidateDataRefSelector, receiveCall<validateDataRef<validateText>>},
    {MovieImportGetMIMETypeListSelector, receiveCall<getMIMETypes<textTypes>>}};
constexpr ComponentOperation picture[] = {{MovieImportHandleSelector, receiveCall<importPictureFromHandle>}};
constexpr ComponentOperation movie[] = {{MovieImportHandleSelector, receiveCall<importMovieFromHandle>}};

// What an atom 'ftyp' may say. Files of other programs name one of these too, beside brands of their own.
using namespace std::string_view_literals;
constexpr ComponentResource brands[] = {
    {'ftyp', 1, "isomiso2iso3iso4iso5iso6iso7iso8iso9mp41mp42avc1dash3gp43gp53gp6"sv}};

constexpr std::uint32_t whileItPlays = importsDataRefs | importsWhileIdled | importsAlwaysIdled;

// Movies that may go on in fragments.
ComponentRegistration ofMovies(OSType subtype, std::uint32_t flags,
                               std::span<const ComponentOperation> operations) {
  return {{'eat ', subtype, 'vlmr',
           flags | importsInPlace | validatesDataRefs | importsWithoutBlocking | whileItPlays | always},
          1,
          "MP4",
          operations,
          brands};
}
ComponentRegistration byMovieExtension(OSType extension) {
  return ofMovies(extension, importsFiles | subtypeIsExtension, mp4Operations());
}

const ComponentRegistration registrations[] = {
    {{'idlr', 'moof', 'vlmr', whileItPlays | importsWithoutBlocking | always},
     1,
     "Movie Fragments",
     fragmentOperations(),
     {}},
    ofMovies('mpg4', importsFirst | declaresBrands, mp4Operations()),
    ofMovies('mpg4', importsFiles | declaresMIMETypes, mp4Operations()),
    byMovieExtension('MP4 '),
    byMovieExtension('M4V '),
    byMovieExtension('M4A '),
    byMovieExtension('3GP '),
    ofMovies('MOV ', importsFiles | subtypeIsExtension, namedMP4Operations()),
    ofMovies('MooV', importsFiles, namedMP4Operations()),
    ofMovies('????', importsFiles, namedMP4Operations()),
    {{'eat ', 'moov', 'vlmr', importsHandles | always}, 1, "Movie", movie, {}},
    {{'eat ', 'PICT', 'vlmr', importsHandles | always}, 1, "Picture", picture, {}},
    {{'eat ', 'TEXT', 'vlmr', byType | importsHandles | declaresMIMETypes}, 1, "Text", text, {}},
    {{'eat ', 'TXT ', 'vlmr', byExtension}, 1, "Text", text, {}},
    {{'eat ', 'WAVE', 'vlmr', byType | declaresMIMETypes}, 1, "Wave", wave, {}},
    {{'eat ', 'WAV ', 'vlmr', byExtension}, 1, "Wave", wave, {}},
    {{'eat ', '????', 'vlmr', byType}, 1, "Wave", wave, {}},
    {{'eat ', 'grip', 'vlmr', importsFiles | importsInPlace | importsDataRefs | always},
     1,
     "Picture",
     imageOperations,
     {}},
};

}  // namespace

const ComponentRegistration* haldenComponents(std::size_t* count) {
  *count = std::size(registrations);
  return registrations;
}
