// What movies and tracks say of their metadata.
#include "objectmodel/metadata/metadata_interface.h"

namespace {

using Entry = InterfaceEntry;
using Parameter = InterfaceParameter;
// Local names for the two marks used in the tables below; a row such as Key carries neither.
constexpr auto optional = Parameter::optional, output = Parameter::output;
constexpr std::uint8_t readOnly = Entry::isReadOnly;

// clang-format off

constexpr Parameter storageFormat[] = {
    {"StorageFormat", 'mdsf', 'code', optional},
};
// 'dtyp' and 'loc ' stand here twice under different names, as optional input and as output,
// because the same codes are read from the message and set again in its reply.
constexpr Parameter storedMetaData[] = {
    {"StorageFormat", 'mdsf', 'code', optional},
    {"DataType", 'dtyp', 'ui32', optional},
    {"OutDataType", 'dtyp', 'ui32', output},
    {"Locale", 'loc ', 'cstr', optional},
    {"OutLocale", 'loc ', 'cstr', output},
    {"ItemIndex", 'indx', 'ui32', optional},
};
// Here the message brings the key, and the property code picks the storage format: 'udat' leads to
// 'udta', while 'mdta' and 'tnrs' are formats themselves.
constexpr Parameter keyedMetaData[] = {
    {"KeyFormat", 'keyf', 'code'},
    {"Key", 'key ', '****'},
    {"DataType", 'dtyp', 'ui32', optional},
    {"OutDataType", 'dtyp', 'ui32', output},
    {"Locale", 'loc ', 'cstr', optional},
    {"OutLocale", 'loc ', 'cstr', output},
    {"ItemIndex", 'indx', 'ui32', optional},
};
// A StorageFormat that is left out becomes 'mdta' in KMDoMetaDataCommandWithMessage.
constexpr Parameter newItem[] = {
    {"Key", 'key ', '****'},
    {"Data", 'data', '****'},
    {"KeyFormat", 'keyf', 'code', optional},
    {"StorageFormat", 'mdsf', 'code', optional},
    {"DataType", 'dtyp', 'ui32', optional},
    {"Locale", 'loc ', 'cstr', optional},
};
// Has no Locale, since a removal goes by key and index; a missing ItemIndex means 1.
constexpr Parameter oldItem[] = {
    {"Key", 'key ', '****'},
    {"KeyFormat", 'keyf', 'code', optional},
    {"StorageFormat", 'mdsf', 'code', optional},
    {"ItemIndex", 'indx', 'ui32', optional},
};

// A code listed with storedMetaData must also stand in commonKeys or userDataKeys of requests.cpp,
// or readMetaDataRequest answers noSuchProperty. 'albm', for instance, is a common key, while
// 'href' and 'next' are user data keys.
constexpr Entry properties[] = {
    {"Album", 'meta', 'albm', 'mrty', 0, storedMetaData},
    {"Annotations", 'meta', 'meta', 'mrdr', readOnly, storageFormat},
    {"AnnotationsExtended", 'meta', 'metx', 'mrdr', readOnly, storageFormat},
    {"Artist", 'meta', 'arts', 'mrty', 0, storedMetaData},
    {"Author", 'meta', 'auth', 'mrty', 0, storedMetaData},
    {"Comments", 'meta', 'cmmt', 'mrty', 0, storedMetaData},
    {"Composer", 'meta', 'comp', 'mrty', 0, storedMetaData},
    {"Copyright", 'meta', 'cprt', 'mrty', 0, storedMetaData},
    {"Description", 'meta', 'desc', 'mrty', 0, storedMetaData},
    {"Director", 'meta', 'dtor', 'mrty', 0, storedMetaData},
    {"FullName", 'meta', 'name', 'mrty', 0, storedMetaData},
    {"Genre", 'meta', 'genr', 'mrty', 0, storedMetaData},
    {"HREF", 'meta', 'href', 'mrty', 0, storedMetaData},
    {"Information", 'meta', 'info', 'mrty', 0, storedMetaData},
    {"NextMovie", 'meta', 'next', 'mrty', 0, storedMetaData},
    {"OriginalFormat", 'meta', 'orif', 'mrty', 0, storedMetaData},
    {"OriginalSource", 'meta', 'oris', 'mrty', 0, storedMetaData},
    {"Performers", 'meta', 'perf', 'mrty', 0, storedMetaData},
    {"Producer", 'meta', 'prod', 'mrty', 0, storedMetaData},
    {"Software", 'meta', 'soft', 'mrty', 0, storedMetaData},
    {"Writer", 'meta', 'wrtr', 'mrty', 0, storedMetaData},
    {"UserDataValue", 'meta', 'udat', 'mrty', 0, keyedMetaData},
    {"KinemoMetaDataValue", 'meta', 'mdta', 'mrty', 0, keyedMetaData},
    {"TunaraMetaDataValue", 'meta', 'tnrs', 'mrty', 0, keyedMetaData},
};
// The codes must match those that KMDoMetaDataCommandWithMessage tests for; it answers others with
// unknownCommand.
constexpr Entry commands[] = {
    {"AddMetaData", 'cmd ', 'amta', 0, 0, newItem},
    {"RemoveMetaData", 'cmd ', 'rmta', 0, 0, oldItem},
};

// clang-format on

}  // namespace

// The tables have internal linkage and are reached from outside through these spans, which the
// header declares extern. With constinit they are ready before dynamic initialization, so static
// objects elsewhere may use them.
constinit const std::span<const InterfaceEntry> metaDataProperties(properties);
constinit const std::span<const InterfaceEntry> metaDataCommands(commands);
