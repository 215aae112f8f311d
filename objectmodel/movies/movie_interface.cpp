// What movies say of themselves: their properties, the commands that they obey, and what they tell. The names
// are for people; scripts use the codes.
//
// Clients know this description as it is, so it stays: also "Minumim", "HasFrameRate" with the code of another
// property, the tilt angles with each other's, and types that the answers do not have.
#include "objectmodel/movies/movie_object.h"

namespace {

using Entry = InterfaceEntry;
using Parameter = InterfaceParameter;
constexpr auto optional = Parameter::optional, output = Parameter::output, both = Parameter::optionalOutput;
constexpr std::uint8_t readOnly = Entry::isReadOnly, writeOnly = Entry::isWriteOnly, object = Entry::isObject,
                       released = Entry::isReleased, bubbles = Entry::bubbles,
                       cancelable = Entry::isCancelable;

// clang-format off

constexpr Parameter metaData[] = {
    {"DataType", 'dtyp', 'ui32', optional},
    {"OutDataType", 'dtyp', 'ui32', output},
    {"Locale", 'loc ', 'cstr', optional},
    {"OutLocale", 'loc ', 'cstr', output},
    {"ItemIndex", 'indx', 'ui32', optional},
};
constexpr Parameter storageFormat[] = {
    {"StorageFormat", 'mdsf', 'code', optional},
};
constexpr Parameter storedMetaData[] = {
    {"StorageFormat", 'mdsf', 'code', optional},
    {"DataType", 'dtyp', 'ui32', optional},
    {"OutDataType", 'dtyp', 'ui32', output},
    {"Locale", 'loc ', 'cstr', optional},
    {"OutLocale", 'loc ', 'cstr', output},
    {"ItemIndex", 'indx', 'ui32', optional},
};
constexpr Parameter exporters[] = {
    {"IncludeComponent", 'comp', 'bool', optional},
};
constexpr Parameter keyedMetaData[] = {
    {"KeyFormat", 'keyf', 'code'},
    {"Key", 'key ', '****'},
    {"DataType", 'dtyp', 'ui32', optional},
    {"OutDataType", 'dtyp', 'ui32', output},
    {"Locale", 'loc ', 'cstr', optional},
    {"OutLocale", 'loc ', 'cstr', output},
    {"ItemIndex", 'indx', 'ui32', optional},
};
constexpr Parameter characteristic[] = {
    {"Characteristic", 'data', 'code'},
};
constexpr Parameter insertion[] = {
    {"SourceMovie", 'moov', 'mobj', optional},
    {"SelectionStart", 'sels', 'long', optional},
    {"SelectionDuration", 'seld', 'long', optional},
    {"InsertionTime", 'itim', 'long', optional},
};
constexpr Parameter scaling[] = {
    {"NewSegmentDuration", 'dura', 'long', optional},
    {"OldSegmentStart", 'segs', 'long', optional},
    {"OldSegmentDuration", 'segd', 'long', optional},
};
constexpr Parameter source[] = {
    {"SourceMovie", 'moov', 'mobj', optional},
};
constexpr Parameter chapter[] = {
    {"ChapterIndex", 'numb', 'long', optional},
    {"ChapterName", 'name', 'mrst', optional},
};
constexpr Parameter rate[] = {
    {"Rate", 'rate', 'fixd', optional},
};
constexpr Parameter count[] = {
    {"Count", 'cont', 'long', optional},
};
constexpr Parameter movieTime[] = {
    {"MovieTime", 'time', 'trcd', optional},
};
constexpr Parameter textSearch[] = {
    {"Data", 'data', 'mrst'},
    {"SourceTrack", 'trak', 'mobj', both},
    {"TrackIndex", 'indx', 'ui32', both},
    {"Flags", 'flag', 'ui32', optional},
    {"ReverseSearch", 'revr', 'bool', optional},
    {"WrapAround", 'wrap', 'bool', optional},
    {"CaseSensitive", 'sens', 'bool', optional},
    {"StartTime", 'strt', 'ui32', both},
    {"Offset", 'offs', 'ui32', both},
};
constexpr Parameter turning[] = {
    {"Data", 'data', 'fixd'},
    {"RegistrationPoint", 'regi', 'fpnt', optional},
};
constexpr Parameter flattening[] = {
    {"FilePath", 'file', 'mrst'},
    {"CompressMovieResource", 'cmpr', 'bool', optional},
    {"FileCreator", 'ctor', 'code', optional},
};
constexpr Parameter saving[] = {
    {"FilePath", 'file', 'mrst', optional},
    {"Offset", 'offs', 'comp', optional},
    {"FileCreator", 'ctor', 'code', optional},
    {"DeleteCurrentFile", 'dele', 'bool', optional},
};
constexpr Parameter savingAs[] = {
    {"FilePath", 'file', 'mrst'},
    {"Offset", 'offs', 'comp', optional},
    {"FileCreator", 'ctor', 'code', optional},
    {"DeleteCurrentFile", 'dele', 'bool', optional},
};
constexpr Parameter child[] = {
    {"ChildRefToken", 'reft', 'mobj'},
};
constexpr Parameter selection[] = {
    {"Start", 'sels', 'trcd', optional},
    {"End", 'sele', 'trcd', optional},
    {"Duration", 'seld', 'trcd', optional},
};
constexpr Parameter direction[] = {
    {"Direction", 'wher', 'long', optional},
};
constexpr Parameter directionBits[] = {
    {"Direction", 'wher', 'ui32', optional},
};
constexpr Parameter view[] = {
    {"FieldOfView", 'fov ', 'sing', optional},
    {"TiltAngle", 'tlt ', 'sing', optional},
    {"PanAngle", 'pan ', 'sing', optional},
    {"IsRelative", 'rel?', 'bool', optional},
    {"WithTransition", 'trn?', 'bool', optional},
    {"TransitionDirection", 'trdr', 'long', optional},
    {"TransitionSpeed", 'trsp', 'long', optional},
};
constexpr Parameter childIndex[] = {
    {"ChildIdentifier", 'valu', 'long'},
    {"ChildTypeModifier", 'modi', 'code', optional},
};
constexpr Parameter childName[] = {
    {"ChildIdentifier", 'valu', 'pstr'},
    {"ChildTypeModifier", 'modi', 'code', optional},
};
constexpr Parameter volume[] = {
    {"Volume", 'volm', 'shor'},
};
constexpr Parameter time[] = {
    {"MovieTime", 'time', 'trcd'},
};
constexpr Parameter newRate[] = {
    {"Rate", 'rate', 'fixd'},
};
constexpr Parameter message[] = {
    {"MessageString", 'mstr', 'pstr'},
};
constexpr Parameter messageID[] = {
    {"AppMessageID", 'msgi', 'ui32'},
};
constexpr Parameter url[] = {
    {"Url", 'url_', 'hndl'},
};
constexpr Parameter size[] = {
    {"MovieSize", 'size', 'gvrt'},
};
constexpr Parameter loadState[] = {
    {"LoadState", 'stat', 'long'},
};
constexpr Parameter editState[] = {
    {"LoadState", 'stat', 'bool'},
};
constexpr Parameter newSelection[] = {
    {"SelectionStart", 'sels', 'trcd'},
    {"SelectionEnd", 'sele', 'trcd'},
};
constexpr Parameter status[] = {
    {"StatusString", 'stus', 'text'},
    {"StatusCode", 'scod', 'shor'},
};

constexpr Entry properties[] = {
    {"Album", 'meta', '@alb', 'mrty', object, metaData},
    {"AllowBalloonHelp", 'nrml', 'balo', 'bool'},
    {"Annotations", 'meta', 'meta', 'mrdr', object, storageFormat},
    {"AnnotationsExtended", 'meta', 'mete', 'mrdr', object, storageFormat},
    {"Artist", 'meta', '@ART', 'mrty', object, metaData},
    {"Author", 'meta', 'auth', 'mrty', object, storedMetaData},
    {"AutoClose", 'nrml', 'aclo', 'bool'},
    {"AutoPlay", 'nrml', 'play', 'bool'},
    {"AutoQuit", 'nrml', 'aqui', 'bool'},
    {"Badge", 'nrml', 'badg', 'bool'},
    {"Bottom", 'area', 'botm', 'long'},
    {"BottomRight", 'area', 'btrt', 'GVpt'},
    {"ChapterMode", 'nrml', 'chmd', 'int8'},
    {"Comments", 'meta', 'cmmt', 'mrty', object, storedMetaData},
    {"Composer", 'meta', '@com', 'mrty', object, metaData},
    {"Copyright", 'meta', 'cprt', 'mrty', object, storedMetaData},
    {"Description", 'meta', '@des', 'mrty', object, metaData},
    {"DefaultRect", 'area', 'drct', 'gvrt', readOnly},
    {"DragEnabled", 'nrml', 'drag', 'bool'},
    {"Duration", 'time', 'dura', 'trcd', readOnly},
    {"EndSelection", 'time', 'ends', 'trcd'},
    {"PosterTime", 'time', 'ptim', 'trcd'},
    {"EndTime", 'time', 'endt', 'trcd', readOnly},
    {"Exporters", 'expt', 'exps', 'mrdr', readOnly | released | object, exporters},
    {"UserDataValue", 'meta', 'udat', 'mrty', object, keyedMetaData},
    {"KinemoMetaDataValue", 'meta', 'mdta', 'mrty', object, keyedMetaData},
    {"TunaraMetaDataValue", 'meta', 'tnrs', 'mrty', object, keyedMetaData},
    {"FindTextCaseSensitive", 'nrml', 'fcse', 'bool'},
    {"FindTextReverse", 'nrml', 'frev', 'bool'},
    {"FindTextWrapAround", 'nrml', 'fwrp', 'bool'},
    {"FullName", 'meta', 'name', 'mrty', object, storedMetaData},
    {"Genre", 'meta', '@gen', 'mrty', object, metaData},
    {"HasChanged", 'nrml', 'drty', 'bool'},
    {"AllowDynamicResize", 'nrml', 'rsiz', 'bool', writeOnly},
    {"Height", 'area', 'hght', 'long'},
    {"HREF", 'meta', 'href', 'mrty', object, metaData},
    {"UniqueID", 'nrml', 'ID  ', 'ui32', readOnly},
    {"Information", 'meta', 'info', 'mrty', object, storedMetaData},
    {"Language", 'nrml', 'lang', 'long'},
    {"Left", 'area', 'left', 'long'},
    {"LoadState", 'nrml', 'load', 'long', readOnly},
    {"Dimensions", 'area', 'dims', 'GVpt'},
    {"Location", 'area', 'loc ', 'GVpt'},
    {"Loop", 'nrml', 'loop', 'bool'},
    {"LoopIsPalindrome", 'nrml', 'paln', 'bool'},
    {"Matrix", 'area', 'mtrx', 'matr'},
    {"MaxTimeLoaded", 'time', 'mtme', 'trcd', readOnly},
    {"MIMEType", 'nrml', 'mime', 'pstr', readOnly},
    {"Mute", 'soun', 'mute', 'bool'},
    {"Name", 'meta', 'nam1', 'mrst', released | object},
    {"NextMovie", 'meta', 'next', 'mrty', object, metaData},
    {"OriginalFormat", 'meta', '@fmt', 'mrty', object, metaData},
    {"OriginalSource", 'meta', '@src', 'mrty', object, metaData},
    {"PlaySelectionOnly", 'nrml', 'psel', 'bool'},
    {"PreferredLocation", 'area', 'ploc', 'GVpt'},
    {"PreferredRate", 'nrml', 'prte', 'fixd'},
    {"PreferredVolume", 'audi', 'pvol', 'shor'},
    {"Gain", 'audi', 'gain', 'sing'},
    {"Treble", 'audi', 'trbl', 'sing'},
    {"Bass", 'audi', 'bass', 'sing'},
    {"Balance", 'audi', 'sbal', 'sing'},
    {"StatusCode", 'nrml', 'scod', 'shor', readOnly},
    {"StatusString", 'nrml', 'stts', 'text', readOnly | released},
    {"Rate", 'nrml', 'rate', 'fixd'},
    {"Rectangle", 'area', 'rect', 'gvrt'},
    {"Right", 'area', 'rght', 'long'},
    {"SeeAllFrames", 'nrml', 'sall', 'bool'},
    {"SelectionDuration", 'time', 'sdur', 'trcd'},
    {"Size", 'nrml', 'size', 'comp', readOnly},
    {"Software", 'meta', '@swr', 'mrty', object, metaData},
    {"Director", 'meta', 'dtor', 'mrty', object, storedMetaData},
    {"Performers", 'meta', '@prf', 'mrty', object, metaData},
    {"Producer", 'meta', 'prod', 'mrty', object, storedMetaData},
    {"Writer", 'meta', '@wrt', 'mrty', object, metaData},
    {"Volume", 'audi', 'volu', 'shor'},
    {"StartSelection", 'time', 'strs', 'trcd'},
    {"StartTime", 'time', 'strt', 'trcd'},
    {"Time", 'time', 'time', 'trcd'},
    {"TimeScale", 'time', 'tscl', 'long'},
    {"DataRate", 'nrlm', 'drat', 'long'},
    {"Top", 'area', 'top ', 'long'},
    {"TopLeft", 'area', 'topl', 'GVpt'},
    {"URL", 'nrml', 'url ', 'cbuf', readOnly | released},
    {"UseCustomCLUT", 'nrml', 'clut', 'bool'},
    {"Width", 'area', 'widt', 'long'},
    {"IsFastStart", 'has?', 'fst?', 'bool', writeOnly},
    {"IsStreaming", 'has?', 'str?', 'bool', writeOnly},
    {"IsLiveStream", 'has?', 'lst?', 'bool', writeOnly},
    {"IsStoredStream", 'has?', 'sst?', 'bool', writeOnly},
    {"IsLocal", 'has?', 'loc?', 'bool', writeOnly},
    {"HasDuration", 'has?', 'dur?', 'bool', writeOnly},
    {"HasFrameRate", 'has?', 'dur?', 'bool', writeOnly},
    {"HasAlternateLanguages", 'has?', 'lan?', 'bool', readOnly},
    {"HasAudio", 'has?', 'ears', 'bool', readOnly},
    {"HasCharacteristic", 'has?', 'can?', 'bool', readOnly, characteristic},
    {"HasChapters", 'has?', 'chp?', 'bool', readOnly},
    {"HasMPEG", 'has?', 'mgp?', 'bool', readOnly},
    {"HasVideoFrameRate", 'has?', 'vfr?', 'bool', readOnly},
    {"ProvidesKeyFocus", 'has?', 'key?', 'bool', readOnly},
    {"HasSkinData", 'has?', 'skn?', 'bool', readOnly},
    {"CanStep", 'has?', 'stp?', 'bool', readOnly},
    {"NonLinear", 'has?', 'nli?', 'bool', readOnly},
    {"CanSendVideo", 'has?', 'svd?', 'bool', readOnly},
    {"HasText", 'has?', 'txt?', 'bool', readOnly},
    {"IsVisual", 'has?', 'eyes', 'bool', readOnly},
    {"IsInteractive", 'has?', '?toy', 'bool', readOnly},
    {"IsPlaying", 'nrml', '?ply', 'bool'},
    {"KeysEnabled", 'edit', 'keys', 'bool'},
    {"Active", 'nrml', 'actv', 'bool'},
    {"PosterImage", 'nrml', 'ppct', 'hndl', readOnly | released},
    {"CurrentImage", 'nrml', 'cimg', 'pict', readOnly | released},
    {"Movie", 'nrml', 'moov', 'hndl', readOnly | released},
    {"ChapterArray", 'chap', 'clst', 'mrar', readOnly | released | object},
    {"CurrentChapter", 'chap', 'curc', 'ui32'},
    {"AllowEditing", 'edit', 'edit', 'bool'},
    {"MessagesInterface", 'intf', 'imsg', 'mrdr', readOnly | released | object},
    {"NotificationsInterface", 'intf', 'inti', 'mrdr', readOnly | released | object},
    {"PanAngle", 'kmvr', 'pan ', 'sing'},
    {"PanAngleMinumim", 'kmvr', 'pann', 'sing'},
    {"PanAngleMaximum", 'kmvr', 'panx', 'sing'},
    {"TiltAngle", 'kmvr', 'tltn', 'sing'},
    {"TiltAngleMinumim", 'kmvr', 'tltx', 'sing'},
    {"TiltAngleMaximum", 'kmvr', 'tlt ', 'sing'},
    {"FieldOfView", 'kmvr', 'fov ', 'sing'},
    {"FieldOfViewMinumim", 'kmvr', 'fovn', 'sing'},
    {"FieldOfViewMaximum", 'kmvr', 'fovx', 'sing'},
    {"HotspotsVisible", 'kmvr', 'vrhs', 'bool'},
    {"PanTiltSpeed", 'kmvr', 'vrps', 'long'},
    {"ZoomRate", 'kmvr', 'vrzr', 'long'},
    {"CurrNodeID", 'kmvr', 'cnod', 'ui32'},
    {"DefaultNodeID", 'kmvr', 'dnod', 'ui32', readOnly},
    {"IsVRMovie", 'has?', 'isvr', 'bool', readOnly},
    {"RunningFrameRate", 'time', 'rrte', 'fixd', readOnly},
    {"ExpectedFrameRate", 'time', 'frte', 'fixd', readOnly},
};

constexpr Entry messages[] = {
    {"SelectAll", 'cmd ', 'sall'},
    {"SelectNone", 'cmd ', 'snon'},
    {"Copy", 'cmd ', 'copy'},
    {"Cut", 'cmd ', 'cut_'},
    {"InsertSegment", 'cmd ', 'iseg', 0, 0, insertion},
    {"ScaleSegment", 'cmd ', 'sseg', 0, 0, scaling},
    {"AddScaled", 'cmd ', 'adsc', 0, 0, source},
    {"Add", 'cmd ', 'add_', 0, 0, source},
    {"Replace", 'cmd ', 'rplc', 0, 0, source},
    {"Paste", 'cmd ', 'pste', 0, 0, source},
    {"Undo", 'cmd ', 'undo'},
    {"Trim", 'cmd ', 'trim'},
    {"Clear", 'cmd ', 'cler'},
    {"Delete", 'cmd ', 'delt'},
    {"Idle", 'cmd ', 'idle'},
    {"GoToChapter", 'cmd ', 'goch', 0, 0, chapter},
    {"Play", 'cmd ', 'play', 0, 0, rate},
    {"Pause", 'cmd ', 'paus'},
    {"Stop", 'cmd ', 'stop'},
    {"Step", 'cmd ', 'step', 0, 0, count},
    {"StepFwd", 'cmd ', 'stpf'},
    {"StepRev", 'cmd ', 'stpr'},
    {"GotoEnd", 'cmd ', 'gend'},
    {"GoToNextSelectionPoint", 'cmd ', 'gnsp'},
    {"GoToPreviousSelectionPoint", 'cmd ', 'gpsp'},
    {"Rewind", 'cmd ', 'rwnd'},
    {"Reverse", 'cmd ', 'rvrs'},
    {"Preroll", 'cmd ', 'prol'},
    {"ShowPoster", 'cmd ', 'spos'},
    {"CopyFrame", 'cmd ', 'cfrm', 0, 0, movieTime},
    {"FindText", 'cmd ', 'find', 0, 0, textSearch},
    {"Rotate", 'cmd ', 'rota', 0, 0, turning},
    {"Skew", 'cmd ', 'skew', 0, 0, turning},
    {"Flatten", 'cmd ', 'flat', 0, 0, flattening},
    {"Save", 'cmd ', 'save', 0, 0, saving},
    {"SaveAs", 'cmd ', 'svas', 0, 0, savingAs},
    {"UpdateMovie", 'cmd ', 'umov'},
    {"Draw", 'cmd ', 'draw'},
    {"DeleteChild", 'kids', 'deth', 0, 0, child},
    {"SetSelection", 'cmd ', 'sets', 0, 0, selection},
    {"GoBack", 'cmd ', 'gobk'},
    {"Zoom", 'cmd ', 'zoom', 0, 0, direction},
    {"Nudge", 'cmd ', 'nudg', 0, 0, directionBits},
    {"NavigateTo", 'cmd ', 'goto', 0, 0, view},
    {"ResolveChildByPosition", 'kids', 'rele', 0, 0, childByNumber},
    {"ResolveChildByID", 'kids', 'ID  ', 0, 0, childByID},
    {"ResolveChildByIndex", 'kids', 'indx', 0, 0, childIndex},
    {"ResolveChildByName", 'kids', 'name', 0, 0, childName},
    {"CountChildrenOfType", 'kids', 'cont', 0, 0, childrenOfKind},
};

constexpr Entry notifications[] = {
    {"VolumeChanged", 'hlvl', 'cvol', 0, bubbles | cancelable, volume},
    {"TimeChanged", 'hlvl', 'ctim', 0, bubbles | cancelable, time},
    {"RateChanged", 'hlvl', 'rate', 0, bubbles | cancelable, newRate},
    {"ShowMessageString", 'hlvl', 'smsg', 0, bubbles, message},
    {"AppMessageReceived", 'hlvl', 'amsg', 0, bubbles | cancelable, messageID},
    {"LinkToURL", 'hlvl', 'lurl', 0, bubbles | cancelable, url},
    {"GetNextURL", 'hlvl', 'next', 0, bubbles | cancelable, url},
    {"MovieEdited", 'hlvl', 'edit', 0, bubbles},
    {"MovieSizeChanged", 'hlvl', 'size', 0, bubbles, size},
    {"ChapterListChanged", 'hlvl', 'chap', 0, bubbles},
    {"LoadStateChanged", 'hlvl', 'load', 0, bubbles, loadState},
    {"MovieEnded", 'hlvl', 'mend', 0, bubbles},
    {"MovieEditStateChanged", 'hlvl', 'edch', 0, bubbles, editState},
    {"MovieSelectionChanged", 'hlvl', 'sech', 0, bubbles, newSelection},
    {"ShowStatusString", 'hlvl', 'stts', 0, bubbles, status},
};
// clang-format on

}  // namespace

Owned<ComponentInterfaceDictionary> KMOMovieObject::GetInterfacePListDict() const {
  static const auto& interface = *new auto(createInterfaceDictionary({properties, notifications, messages}));
  return interface;
}
