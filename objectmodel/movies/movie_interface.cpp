// What movies say of themselves: their properties, in the type that they are answered in, and the commands that
// they obey. What they tell is in kinemo/objects.h. The names are for people, and clients look entries up by
// them, so they stay as they are ("Minumim"); scripts use the codes.
#include "objectmodel/metadata/metadata_interface.h"
#include "objectmodel/movies/movie_object.h"

namespace {

using Entry = InterfaceEntry;
using Parameter = InterfaceParameter;
// Short names that keep the tables below to one line an entry. `both` marks a parameter that may
// be left out and through which the command may also answer.
constexpr auto optional = Parameter::optional, output = Parameter::output, both = Parameter::optionalOutput;
// These are bits that can be joined, as in `readOnly | withController`. The last two decide in
// hasProperty whether a movie has the property at all; the first two play no part there.
constexpr std::uint8_t readOnly = Entry::isReadOnly, writeOnly = Entry::isWriteOnly,
                       withController = Entry::needsController, ofPanoramas = Entry::needsPanorama;

// clang-format off

constexpr Parameter rootTime[] = {
    {"IsOfOutermostMovie", 'root', 'bool', optional},
};
// Taken by "Size" alone. Both ends are optional, so the size can be asked for without naming a
// part.
constexpr Parameter measuredPart[] = {
    {"Start", 'strt', 'trcd', optional},
    {"Duration", 'endt', 'trcd', optional},
};
// Shared by the nine angle properties of panoramas: pan, tilt and field of view, each with its two
// limits. A change here reaches all of them.
constexpr Parameter relative[] = {
    {"IsRelative", 'rel?', 'bool', optional},
};
// Belongs to "Exporters", the one property in the table that takes this parameter.
constexpr Parameter exporters[] = {
    {"IncludeComponent", 'comp', 'bool', optional},
};
// Not marked optional, because "HasCharacteristic" has no meaning without the code to test for.
// The other 'has?' properties take no parameter.
constexpr Parameter characteristic[] = {
    {"Characteristic", 'data', 'code'},
};
// Times are plain 'long' numbers here, unlike the 'trcd' values of the selection commands. The
// source is an object ('mobj'), not the 'hndl' that the "Movie" property answers with.
constexpr Parameter insertion[] = {
    {"SourceMovie", 'moov', 'mobj', optional},
    {"SelectionStart", 'sels', 'long', optional},
    {"SelectionDuration", 'seld', 'long', optional},
    {"InsertionTime", 'itim', 'long', optional},
};
// 'dura' is the length the segment is to get, while 'segs' and 'segd' say which stretch it is now.
// For example, 'segs' 100, 'segd' 50 and 'dura' 200 would name the stretch from 100 to 150 and a
// new length of 200.
constexpr Parameter scaling[] = {
    {"NewSegmentDuration", 'dura', 'long', optional},
    {"OldSegmentStart", 'segs', 'long', optional},
    {"OldSegmentDuration", 'segd', 'long', optional},
};
// Shared by Add, AddScaled, Replace and Paste, so a parameter added here would be offered by all
// four.
constexpr Parameter source[] = {
    {"SourceMovie", 'moov', 'mobj', optional},
};
// Either the number or the name can tell the chapter, so neither is required by itself. The codes
// are those under which a chapter object answers its own number and name.
constexpr Parameter chapter[] = {
    {"ChapterIndex", 'numb', 'long', optional},
    {"ChapterName", 'name', 'mrst', optional},
};
// Only the time is required. A cue point can be added without a text and without saying whether
// the movie pauses there.
constexpr Parameter newCuePoint[] = {
    {"Time", 'time', 'long'},
    {"PausesThere", 'paus', 'bool', optional},
    {"Info", 'user', 'mrst', optional},
};
// The same codes as for adding, but without 'paus', so removal goes by time and text only.
constexpr Parameter oldCuePoint[] = {
    {"Time", 'time', 'long'},
    {"Info", 'user', 'mrst', optional},
};
constexpr Parameter resource[] = {
    {"ResourceID", 'rsid', 'shor', optional},
};
// Shared by Play and PlayWhenReady. It has the same code and type as the "Rate" property, so a
// value read there can be passed on as it is.
constexpr Parameter rate[] = {
    {"Rate", 'rate', 'fixd', optional},
};
// For Step only; StepFwd and StepRev name their direction and take no count.
constexpr Parameter count[] = {
    {"Count", 'cont', 'long', optional},
};
constexpr Parameter movieTime[] = {
    {"MovieTime", 'time', 'trcd', optional},
};
// The four parameters marked `both` tell where to search and can carry an answer back, so the
// caller must give them room to be written to. The switches 'revr', 'wrap' and 'sens' belong to
// this one command and have other codes than the movie's lasting properties 'frev', 'fwrp' and
// 'fcse'.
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
// Shared by Rotate and Skew. The code 'data' also serves FindText and "HasCharacteristic" with
// other types, so a parameter's code means something only together with its command.
constexpr Parameter turning[] = {
    {"Data", 'data', 'fixd'},
    {"RegistrationPoint", 'regi', 'fpnt', optional},
};
// The path is required, as in SaveAs, but there is no offset and no deletion of the current file.
constexpr Parameter flattening[] = {
    {"FilePath", 'file', 'mrst'},
    {"CompressMovieResource", 'cmpr', 'bool', optional},
    {"FileCreator", 'ctor', 'code', optional},
};
// Differs from the list for SaveAs in one point: the path may be left out. A parameter added to
// one list most likely belongs in the other too.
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
// Required, and it is a token as the resolving commands give it, not an index.
// KMOMovieObject::DeleteChildObject compares it with the tokens of tracks and chapters.
constexpr Parameter child[] = {
    {"ChildRefToken", 'reft', 'mobj'},
};
// Shared by Clear, Delete and SetSelection. Start, end and duration overlap, as two of them settle
// the third: a start of 100 and an end of 250 make a duration of 150.
constexpr Parameter selection[] = {
    {"Start", 'sels', 'trcd', optional},
    {"End", 'sele', 'trcd', optional},
    {"Duration", 'seld', 'trcd', optional},
};
// The direction of Zoom is a 'sing', that of Nudge below a 'ui32'. The code 'wher' is the same,
// but the types differ, so the two cannot share a list.
constexpr Parameter direction[] = {
    {"Direction", 'wher', 'sing', optional},
};
constexpr Parameter directionBits[] = {
    {"Direction", 'wher', 'ui32', optional},
};
// Everything is optional, so NavigateTo can turn one angle and leave out the others. The codes for
// the angles and for 'rel?' match those of the panorama properties.
constexpr Parameter view[] = {
    {"FieldOfView", 'fov ', 'sing', optional},
    {"TiltAngle", 'tlt ', 'sing', optional},
    {"PanAngle", 'pan ', 'sing', optional},
    {"IsRelative", 'rel?', 'bool', optional},
    {"WithTransition", 'trn?', 'bool', optional},
    {"TransitionDirection", 'trdr', 'long', optional},
    {"TransitionSpeed", 'trsp', 'long', optional},
};
// Index and name travel under the same code 'valu' but in different types, a 'long' here and a
// 'pstr' below. That is why each has a list of its own.
constexpr Parameter childIndex[] = {
    {"ChildIdentifier", 'valu', 'long'},
    {"ChildTypeModifier", 'modi', 'code', optional},
};
constexpr Parameter childName[] = {
    {"ChildIdentifier", 'valu', 'pstr'},
    {"ChildTypeModifier", 'modi', 'code', optional},
};

// The columns are name, class, code, type of the answer, flags and parameters. Parameters come
// last, so an entry that has some but no flags needs a 0 in between, as "Time" does. Entries
// marked `withController` or `ofPanoramas` are left out for movies that lack the one or the other,
// while unmarked ones hold for every movie.
constexpr Entry properties[] = {
    {"AllowBalloonHelp", 'nrml', 'balo', 'bool', withController},
    {"AutoClose", 'nrml', 'aclo', 'bool'},
    {"AutoPlay", 'nrml', 'play', 'bool'},
    {"AutoQuit", 'nrml', 'aqui', 'bool'},
    {"Badge", 'nrml', 'badg', 'bool', withController},
    {"ChapterMode", 'nrml', 'chmd', 'int8', withController},
    {"DragEnabled", 'nrml', 'drag', 'bool', withController},
    {"FindTextCaseSensitive", 'nrml', 'fcse', 'bool'},
    {"FindTextReverse", 'nrml', 'frev', 'bool'},
    {"FindTextWrapAround", 'nrml', 'fwrp', 'bool'},
    {"HasChanged", 'nrml', 'drty', 'bool'},
    {"AllowDynamicResize", 'nrml', 'rsiz', 'bool', writeOnly},
    {"UniqueID", 'nrml', 'ID  ', 'ui32'},
    {"Language", 'nrml', 'lang', 'long'},
    {"LoadState", 'nrml', 'load', 'long', readOnly},
    {"Loop", 'nrml', 'loop', 'bool', withController},
    {"LoopIsPalindrome", 'nrml', 'paln', 'bool', withController},
    {"MIMEType", 'nrml', 'mime', 'pstr', readOnly},
    {"PlaySelectionOnly", 'nrml', 'psel', 'bool', withController},
    {"PreferredRate", 'nrml', 'prte', 'fixd'},
    {"StatusCode", 'nrml', 'scod', 'shor', readOnly},
    {"StatusString", 'nrml', 'stts', 'cstr', readOnly},
    {"Rate", 'nrml', 'rate', 'fixd'},
    {"SeeAllFrames", 'nrml', 'sall', 'bool', withController},
    {"Size", 'nrml', 'size', 'ui64', readOnly, measuredPart},
    {"DataRate", 'nrml', 'drat', 'long', readOnly},
    {"URL", 'nrml', 'url ', 'mrst', readOnly},
    {"UseCustomCLUT", 'nrml', 'clut', 'bool'},
    {"IsPlaying", 'nrml', '?ply', 'bool'},
    {"Active", 'nrml', 'actv', 'bool'},
    {"PosterImage", 'nrml', 'ppct', 'pict', readOnly},
    {"CurrentImage", 'nrml', 'cimg', 'pict', readOnly},
    {"Movie", 'nrml', 'moov', 'hndl', readOnly},
    {"ControllerType", 'nrml', 'ctyp', 'code'},

    {"Bottom", 'area', 'botm', 'long', withController},
    {"BottomRight", 'area', 'btrt', 'GVpt', withController},
    {"DefaultRect", 'area', 'drct', 'gvrt', readOnly},
    {"Height", 'area', 'hght', 'long'},
    {"Left", 'area', 'left', 'long'},
    {"Dimensions", 'area', 'dims', 'GVpt'},
    {"Location", 'area', 'loc ', 'GVpt'},
    {"Matrix", 'area', 'mtrx', 'matr'},
    {"PreferredLocation", 'area', 'ploc', 'GVpt'},
    {"Rectangle", 'area', 'rect', 'gvrt'},
    {"Right", 'area', 'rght', 'long'},
    {"Top", 'area', 'top ', 'long'},
    {"TopLeft", 'area', 'topl', 'GVpt'},
    {"Width", 'area', 'widt', 'long'},

    {"Duration", 'time', 'dura', 'trcd', readOnly},
    {"StartSelection", 'time', 'strs', 'trcd', withController, rootTime},
    {"EndSelection", 'time', 'ends', 'trcd', withController, rootTime},
    {"SelectionDuration", 'time', 'sdur', 'trcd', withController, rootTime},
    {"PosterTime", 'time', 'ptim', 'trcd', withController},
    {"StartTime", 'time', 'strt', 'trcd', readOnly | withController, rootTime},
    {"EndTime", 'time', 'endt', 'trcd', readOnly | withController, rootTime},
    {"MaxTimeLoaded", 'time', 'mtme', 'trcd', readOnly, rootTime},
    {"Time", 'time', 'time', 'trcd', 0, rootTime},
    {"TimeScale", 'time', 'tscl', 'long'},
    {"RunningFrameRate", 'time', 'rrte', 'fixd', readOnly},
    {"ExpectedFrameRate", 'time', 'frte', 'fixd', readOnly},
    {"CuePoints", 'time', 'tmcb', 'mrar'},

    {"Mute", 'audi', 'mute', 'bool'},
    {"PreferredVolume", 'audi', 'pvol', 'shor'},
    {"Volume", 'audi', 'volu', 'shor'},
    {"Gain", 'audi', 'gain', 'sing'},
    {"Balance", 'audi', 'bala', 'sing'},
    {"Treble", 'audi', 'trbl', 'sing'},
    {"Bass", 'audi', 'bass', 'sing'},

    {"Name", 'meta', 'nam1', 'mrst'},

    {"IsFastStart", 'has?', 'fst?', 'bool', readOnly},
    {"IsStreaming", 'has?', 'str?', 'bool', readOnly},
    {"IsLiveStream", 'has?', 'lst?', 'bool', readOnly},
    {"IsStoredStream", 'has?', 'sst?', 'bool', readOnly},
    {"IsLocal", 'has?', 'loc?', 'bool', readOnly},
    {"HasDuration", 'has?', 'dur?', 'bool', readOnly},
    {"HasFrameRate", 'has?', 'fps?', 'bool', readOnly},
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
    {"IsVRMovie", 'has?', 'isvr', 'bool', readOnly},

    {"KeysEnabled", 'edit', 'keys', 'bool', withController},
    {"AllowEditing", 'edit', 'edit', 'bool'},
    {"CanCopy", 'edit', 'cpy?', 'bool', readOnly},
    {"CanCut", 'edit', 'cut?', 'bool', readOnly},
    {"CanPaste", 'edit', 'pst?', 'bool', readOnly},
    {"CanClear", 'edit', 'clr?', 'bool', readOnly},
    {"CanUndo", 'edit', 'und?', 'bool', readOnly},

    {"Exporters", 'expt', 'exps', 'mrdr', readOnly, exporters},
    {"ChapterArray", 'chap', 'clst', 'mrar', readOnly | withController},
    {"CurrentChapter", 'chap', 'curc', 'ui32', withController},
    {"MessagesInterface", 'intf', 'imsg', 'mrdr', readOnly},
    {"NotificationsInterface", 'intf', 'inti', 'mrdr', readOnly},
    {"StatesAreAnnounced", 'doms', 'dome', 'bool'},
    {"NetworkState", 'doms', 'nsta', 'long', readOnly},
    {"ReadyState", 'doms', 'rsta', 'long', readOnly},

    {"PanAngle", 'kmvr', 'pan ', 'sing', ofPanoramas, relative},
    {"PanAngleMinumim", 'kmvr', 'pann', 'sing', ofPanoramas, relative},
    {"PanAngleMaximum", 'kmvr', 'panx', 'sing', ofPanoramas, relative},
    {"TiltAngle", 'kmvr', 'tlt ', 'sing', ofPanoramas, relative},
    {"TiltAngleMinumim", 'kmvr', 'tltn', 'sing', ofPanoramas, relative},
    {"TiltAngleMaximum", 'kmvr', 'tltx', 'sing', ofPanoramas, relative},
    {"FieldOfView", 'kmvr', 'fov ', 'sing', ofPanoramas, relative},
    {"FieldOfViewMinumim", 'kmvr', 'fovn', 'sing', ofPanoramas, relative},
    {"FieldOfViewMaximum", 'kmvr', 'fovx', 'sing', ofPanoramas, relative},
    {"HotspotsVisible", 'kmvr', 'vrhs', 'bool', ofPanoramas},
    {"PanTiltSpeed", 'kmvr', 'vrps', 'long', ofPanoramas},
    {"ZoomRate", 'kmvr', 'vrzr', 'long', ofPanoramas},
    {"CurrNodeID", 'kmvr', 'cnod', 'ui32', ofPanoramas},
    {"DefaultNodeID", 'kmvr', 'dnod', 'ui32', readOnly | ofPanoramas},
};

// Commands give no type, so those with parameters carry two zeros for type and flags, and the
// others stop after the code. Codes may be the same as those of properties: 'play' is both Play
// here and "AutoPlay" above, and 'sall' both SelectAll and "SeeAllFrames". In the class 'kids',
// the codes 'rele', 'ID  ', 'indx' and 'name' are the same values that the Resolve methods of the
// movie compare `key.form` with, so changing one here alone would part the two.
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
    {"Clear", 'cmd ', 'cler', 0, 0, selection},
    {"Delete", 'cmd ', 'delt', 0, 0, selection},
    {"Idle", 'cmd ', 'idle'},
    {"GoToChapter", 'cmd ', 'goch', 0, 0, chapter},
    {"Play", 'cmd ', 'play', 0, 0, rate},
    {"PlayWhenReady", 'cmd ', 'aply', 0, 0, rate},
    {"AddCuePoint", 'cmd ', 'acue', 0, 0, newCuePoint},
    {"RemoveCuePoint", 'cmd ', 'rcue', 0, 0, oldCuePoint},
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
    {"UpdateMovie", 'cmd ', 'umov', 0, 0, resource},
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

// clang-format on

}  // namespace

const InterfaceDescription& KMOMovieObject::description() const {
  // Built at the first call and shared by all movies, so nothing that depends on a single movie
  // may go in; hasProperty sees to that. It is never deleted, so it can still be used while the
  // program shuts down. The lists for metadata are joined to the movie's own here, and an entry
  // meant for metadata belongs in those.
  static const auto& description = *new InterfaceDescription(
      {properties, metaDataProperties}, movieNotifications, {messages, metaDataCommands});
  return description;
}

bool KMOMovieObject::hasProperty(const InterfaceEntry& property) const {
  // Each half lets an entry pass if it does not carry the flag or if the movie has what it needs.
  // Without a controller "Loop" is dropped while "Mute" stays; "PanAngle" needs a panorama but no
  // controller. An entry with both flags would need both. The answer follows the present state, so
  // it can change when the movie gains or loses its controller.
  return (controller_ || !(property.flags & Entry::needsController)) &&
         (panorama_ || !(property.flags & Entry::needsPanorama));
}
