/*
 * Lets scripts export a movie or one of its tracks through a chosen component. Requests arrive in
 * getOwnProperty, setOwnProperty and carryOut, and they share the source, the chosen exporter and
 * its opened instance, which holds the settings. ChooseExporter and SetDataSource test a new value
 * against the other one, and open() opens the component when it is first needed. An export finds
 * its target, checks that the source still exists, opens the component and runs; meanwhile the
 * component calls back into reportProgress, which tells clients and passes on their wish to stop.
 */
#include "objectmodel/exporters/exporter_object.h"

#include <ctime>

#include "dataobjects/text_output.h"
#include "editing/conversion.h"
#include "editing/conversion/movie_export.h"
#include "editing/copy_as_it_is.h"
#include "editing/progress.h"
#include "foundation/atoms.h"
#include "foundation/data_references.h"
#include "foundation/movies_error.h"
#include "host/clock.h"
#include "host/grevel/pictures.h"
#include "host/memory.h"
#include "host/mirel/mirel.h"
#include "host/pascal_text.h"
#include "host/text.h"
#include "kinemo/calls/graphics_exporter.h"
#include "kinemo/calls/graphics_importer.h"
#include "kinemo/calls/movie_exporter.h"
#include "kinemo/calls/progress.h"
#include "kinemo/calls/standard.h"
#include "kinemo/codecs.h"
#include "kinemo/data_references.h"
#include "kinemo/error_numbers.h"
#include "kinemo/own_plug_ins/export_source.h"
#include "kinemo/times.h"
#include "movie/movie.h"
#include "movie/movie_pictures.h"
#include "movie/movie_properties.h"
#include "movie/movie_time.h"
#include "movie/records.h"
#include "movie/time_scale.h"
#include "objectmodel/core_values.h"
#include "objectmodel/kinemo_object.h"
#include "objectmodel/movies/movie_lookups.h"
#include "objectmodel/movies/movie_object.h"
#include "objectmodel/paths.h"

namespace {

using Entry = InterfaceEntry;
// The names that scripts use, with class, code and type of the value. The read-only identifier has
// no case in setOwnProperty, which would answer noSuchProperty.
constexpr Entry properties[] = {
    {"DataSource", 'expt', 'sorc', 'mobj'},
    {"EndTime", 'time', 'endt', 'long'},
    {"Name", 'nrml', 'name', 'pstr'},
    {"Settings", 'expt', 'setn', 'mrdr'},
    {"StartTime", 'time', 'strt', 'long'},
    {"Type", 'nrml', 'type', 'code'},
    {"UniqueID", 'nrml', 'ID  ', 'ui32', Entry::isReadOnly},
    {"Path", 'expt', 'file', 'mrst'},
    {"ShowProgressDialog", 'expt', 'dlog', 'bool'},
};
// Without this parameter getTarget takes the path that was set as a property.
constexpr InterfaceParameter pathParameters[] = {{"Path", 'file', 'mrst', InterfaceParameter::optional}};
constexpr Entry messages[] = {{"ShowSettingsDialog", 'cmd ', 'shos'},
                              {"DoExport", 'cmd ', 'expt', 0, 0, pathParameters},
                              {"ShowExportDialog", 'cmd ', 'shoe', 0, 0, pathParameters},
                              {"StopExport", 'cmd ', 'stop'}};
// It can be cancelled: what the notification returns goes back to the exporting component as the
// answer to its progress call.
constexpr KMNotificationDescription progressed{
    "ExportProgress", 'prgs', 'expt', messageIsCancelable, {{"PercentComplete", 'amnt', 'sing'}}};
constexpr KMNotificationDescription notifications[] = {progressed, interfaceChanged};

// The movie of a token, or the track and its movie.
OSErr findTrack(KMObjectToken token, Movie* movie, Track* track) {
  KMOKinemoObject* root = nullptr;
  if (const OSErr error = GetKinemoObject(&root); error != noErr) return error;
  // A token does not tell which movie its track is in, so the open movies are asked in turn. On
  // success `*movie` and `*track` are left as the loop found them; a movie without an object is
  // passed over.
  for (*movie = FindNextMovie(nullptr); *movie; *movie = FindNextMovie(*movie)) {
    std::shared_ptr<KMOMovieObject> candidate;
    if (root->GetMovieObject(*movie, &candidate) == noErr && (*track = candidate->trackOf(token)))
      return noErr;
  }
  return paramErr;
}

// The movie toolbox has a number of its own for what the user has stopped.
OSErr errorForClient(OSErr error) { return error == stoppedByProgress ? OSErr{userCanceledErr} : error; }

// A time with a scale of its own, or a plain number.
OSErr readTime(ComponentMessage message, TimeRecord* time) {
  // A record without a positive scale does not count as a time, and the plain number is tried
  // instead.
  TimeRecord given{};
  if (getParameter(message, 'data', 'trcd', &given) == noErr && given.scale > 0) {
    *time = given;
    return noErr;
  }
  TimeValue value = 0;
  const OSErr error = getParameter(message, 'data', 'long', &value);
  // Scale 0 marks a number that is already in the movie's own scale; inSource leaves it
  // unconverted.
  if (error == noErr) *time = {value, 0, nullptr};
  return error;
}

// Disposes of the picture on every way out of a function; NULL is allowed. It must not be copied,
// since both copies would dispose of the same picture.
struct OwnedPicture {
  ~OwnedPicture() {
    if (picture) KillPicture(picture);
  }
  PicHandle picture;
};

}  // namespace

const InterfaceDescription& KMOExporterObject::description() const {
  // Made at the first call and never deleted, so that it can still be used while the process ends.
  static const auto& description = *new InterfaceDescription({properties}, notifications, {messages});
  return description;
}

// ---- The component

OSErr KMOExporterObject::open() {
  // An instance that is open is kept, because it carries the settings made so far. It is stored
  // only after opening has succeeded, so a failed attempt can be repeated.
  if (!exporter_) return noExporterChosen;
  if (instance_) return noErr;
  // Shared, because a dialog or a progress call can lead to ChooseExporter, which lets go of
  // `instance_`. Whoever works with the component for long holds a copy of the pointer, and the
  // component stays open until that is gone.
  auto opened = std::make_shared<OwnedInstance>();
  const OSErr error = OpenAComponent(exporter_->component, opened->out());
  if (error != noErr) return error;
  const bool isOn = true;
  // The answer is ignored: an exporter that does not know the property is still used.
  if (!exporter_->isForImages)
    KMSetComponentProperty(*opened, 'spit', exportedSoundIsFine, sizeof isOn, &isOn);
  instance_ = std::move(opened);
  return noErr;
}

// The source may be gone.
void KMOExporterObject::checkSource() {
  // Movie and token must both still be known. If one is not, token, movie and track are cleared
  // together, so that no track remains without its movie.
  ObjectRecord record;
  if (!ValidateMovie(source_.movie) || KMGetObjectTokenPriv(source_.token, &record) != noErr) source_ = {};
}

// Format 0 with an empty name means no exporter at all. Otherwise the first match is taken, and
// with a source only among those that can export it. When nothing is found, the former choice and
// its settings stay.
OSErr KMOExporterObject::ChooseExporter(OSType format, const std::string& name) {
  checkSource();
  std::optional<ExportComponent> chosen;
  if (format != 0 || !name.empty()) {
    CallForEachExportComponent(source_.movie, source_.track, format, name,
                               [&](const ExportComponent& exporter) {
                                 chosen = exporter;
                                 return false;
                               });
    if (!chosen) return noHandlerFound;
  }
  // The old instance has to go with the old choice, or open() would find it and return it for the
  // new exporter. Its settings go too.
  instance_.reset();
  exporter_ = chosen;
  componentChanged();
  return noErr;
}

// ---- The source

OSErr KMOExporterObject::SetDataSource(KMObjectToken token) {
  // A movie's token leaves the track NULL, which means the whole movie. `noObject` passes both
  // tests and clears the source.
  Source source{token};
  if (token != noObject && getMovieOfObject(token, &source.movie) != noErr) {
    const OSErr error = findTrack(token, &source.movie, &source.track);
    if (error != noErr) return error;
  }
  // The new source is stored only after the chosen exporter has accepted it, so a refusal leaves
  // the former one in place.
  if (source.movie && exporter_) {
    bool can = false;
    const OSErr error = CanExportFromMovie(exporter_->component, source.movie, source.track, &can);
    if (error != noErr || !can) return error != noErr ? error : OSErr{paramErr};
  }
  source_ = source;
  return noErr;
}

// Brings a time to the movie's scale: 300 at scale 100 becomes 1800 in a movie with scale 600.
// Without a movie, or with scale 0, the value is taken as it is.
TimeValue KMOExporterObject::inSource(const TimeRecord& time) const {
  TimeRecord converted = time;
  const TimeScale scale = source_.movie ? GetMovieTimeScale_priv(source_.movie) : 0;
  if (time.scale > 0 && scale > 0) ConvertTimeScale(&converted, scale);
  return limitedTimeValue(converted.value);
}

// Clients give the length as the "end time".
TimeValue KMOExporterObject::duration() const {
  // The length is cut to what is left after the start. In a movie of 1000 with start 400, a length
  // of 800 gives 600, one of 200 stays, and none gives 600. A start beyond the end gives 0, which
  // checkPart refuses.
  const TimeValue all = source_.movie ? GetMovieDuration_priv(source_.movie) : 0;
  const TimeValue left = std::max(all - std::max(start(), 0), 0);
  return hasLength() ? std::min(inSource(length_), left) : left;
}

// An empty part would leave an empty file where a good one was.
OSErr KMOExporterObject::checkPart() const { return start() >= 0 && duration() > 0 ? noErr : noSampleAtTime; }

// ---- Settings

OSErr KMOExporterObject::GetSettings(Owned<MRDictionaryRef>* settings) {
  if (!exporter_) return paramErr;
  OSErr error = open();
  if (error != noErr) return error;
  Handle container = nullptr;
  error = static_cast<OSErr>(exporter_->isForImages
                                 ? GraphicsExportGetSettingsAsAtomContainer(*instance_, &container)
                                 : MovieExportGetSettingsAsAtomContainer(*instance_, &container));
  // Owned before the error is looked at, so that a container which came with an error is disposed
  // of as well.
  const OwnedHandle owned(container);
  if (error != noErr) return error;
  if (!container) return paramErr;
  const Owned<MRDataRef> data(
      MRDataCreate(nullptr, *container, static_cast<MRIndex>(QRMemGetHandleSize(container))));
  const auto seconds = static_cast<std::time_t>(WallClock());
  std::tm local{};
  char date[32] = "";
  // The form of ctime in local time, with the line break at the end.
  std::strftime(date, sizeof date, "%a %b %e %H:%M:%S %Y\n", localtime_r(&seconds, &local));
  const auto type = coreString(exporter_->isForImages ? "Image" : "Movie"), text = coreString(date),
             format = coreString(fourCharacters(exporter_->description.subtype)), named = coreString(name());
  // The values are checked together before the dictionary is built from their bare pointers.
  if (!data || !type || !format || !text || !named) return memFullErr;
  // Keys and values belong together by position, and the count given to MRDictionaryCreate must
  // match both arrays.
  const void* keys[] = {MRLiteral("Type"), MRLiteral("Format"), MRLiteral("Date"), MRLiteral("SettingsData"),
                        MRLiteral("Name")};
  const void* values[] = {type.get(), format.get(), text.get(), data.get(), named.get()};
  settings->reset(MRDictionaryCreate(nullptr, keys, values, 5, &kMRObjectElements, &kMRObjectElements));
  return *settings ? noErr : memFullErr;
}

OSErr KMOExporterObject::SetSettings(MRDictionaryRef settings) {
  if (!exporter_ || !settings) return paramErr;
  OSErr error = open();
  if (error != noErr) return error;
  // Only this entry is used. Type and format are not compared with the chosen exporter, so the
  // right one has to be chosen before its settings are set.
  MRTypeRef data = MRDictionaryGetValue(settings, MRLiteral("SettingsData"));
  if (MRGetTypeID(data) != MRDataGetTypeID()) return paramErr;
  const auto bytes = static_cast<MRDataRef>(data);
  // The exporters take a handle, so the bytes are copied into one that lives until the call is
  // over.
  OwnedHandle container;
  error = QRMemPtrToHand(MRDataGetBytes(bytes), container.out(), static_cast<Size>(MRDataGetLength(bytes)));
  if (error != noErr) return error;
  return static_cast<OSErr>(exporter_->isForImages
                                ? GraphicsExportSetSettingsFromAtomContainer(*instance_, container)
                                : MovieExportSetSettingsFromAtomContainer(*instance_, container));
}

OSErr KMOExporterObject::ShowSettingsDialog() {
  const OSErr error = open();
  if (error != noErr) return error;
  // Keeps the component open while the dialog runs, even if another exporter is chosen meanwhile.
  const auto exporter = instance_;
  if (!exporter_->isForImages) {
    bool isCancelled = false;
    const ComponentResult result =
        MovieExportDoUserDialog(*exporter, source_.movie, source_.track, start(), duration(), &isCancelled);
    // Cancelling comes before the component's own result, whatever that is.
    return isCancelled ? OSErr{userCanceledErr} : static_cast<OSErr>(result);
  }
  // A picture is not required here: without a source, or with nothing to show, the settings can
  // still be made. When there is one, it stays until the dialog is closed.
  const OwnedPicture shown{source_.movie ? copyFrame(source_.movie, source_.track) : nullptr};
  if (shown.picture) {
    const auto result = static_cast<OSErr>(GraphicsExportSetInputPicture(*exporter, shown.picture));
    if (result != noErr) return result;
  }
  return static_cast<OSErr>(GraphicsExportRequestSettings(*exporter, nullptr, nullptr));
}

// ---- Exporting

OSErr KMOExporterObject::getTarget(ComponentMessage message, OwnedHandle* dataRef, OSType* type) {
  Owned<MRStringRef> path;
  OSErr error = getParameter(message, 'file', 'mrst', &path);
  // Only a missing parameter falls back on the property; an empty path in the message does not.
  if (error == noSuchParameter) {
    path.reset(MRStringCreateWithCString(nullptr, path_.c_str(), encodingUTF8));
    error = noErr;
  }
  if (error != noErr) return error;
  // No path is no error here, and the data reference stays NULL. RunExport makes fnfErr of that,
  // while ShowExportDialog takes a place from the movie.
  if (!path || MRStringGetLength(path) == 0) return noErr;
  return KMNewDataReferenceFromFullPathMRString_priv(path, pathStyleOf(path), 0, dataRef->out(), type);
}

OSErr KMOExporterObject::runAlone(OSErr (KMOExporterObject::*run)(ComponentMessage),
                                  ComponentMessage message) {
  // A client that hears of the progress may ask for another export from within, which would
  // disturb the members that the running one uses. 'stop' does not come through here and so gets
  // through at any time.
  if (isAtWork_) return notPossibleNow;
  isAtWork_ = true;
  // An exception that got past this line would leave `isAtWork_` set, and later exports would be
  // refused for good.
  const OSErr error = withoutExceptions([&] { return (this->*run)(message); });
  isAtWork_ = false;
  return error;
}

OSErr KMOExporterObject::RunExport(ComponentMessage message) {
  OwnedHandle dataRef;
  OSType type = 0;
  OSErr error = getTarget(message, &dataRef, &type);
  if (error == noErr && !Handle{dataRef}) error = fnfErr;
  if (error != noErr) return error;
  checkSource();
  if (!exporter_) return noExporterChosen;
  if (!source_.movie) return noMovieFound;
  error = open();
  if (error != noErr) return error;
  // Cleared just before the work, so that a stop sent while nothing was running does not end this
  // export.
  isStopped_ = false;
  return exporter_->isForImages ? exportImage(dataRef, type) : exportMovie(dataRef, type);
}

OSErr KMOExporterObject::exportMovie(Handle dataRef, OSType type) {
  if (const OSErr error = checkPart(); error != noErr) return error;
  // A client may choose another exporter during a progress call; this copy keeps the component
  // open to the end.
  const auto exporter = instance_;
  // `this` comes back as the last argument of MovieExportProgressProc. Start and duration are in
  // the movie's scale and follow below.
  MovieExport request{source_.movie,          source_.track,           *exporter, dataRef, type, 0, 0,
                      conversionReplacesFile, MovieExportProgressProc, this};
  request.start = start();
  request.duration = duration();
  return errorForClient(runMovieExport(&request));
}

// ---- With a dialog

OSErr KMOExporterObject::ShowExportDialog(ComponentMessage message) {
  checkSource();
  if (!source_.movie) return noMovieFound;
  OwnedHandle dataRef;
  OSType type = 0;
  OSErr error = getTarget(message, &dataRef, &type);
  // An exporter is not needed for this dialog. Without one the movie dialog is shown, and it gets
  // NULL as the component.
  if (error == noErr && exporter_) error = open();
  if (error == noErr && !Handle{dataRef}) error = GetDataRefForMovie(source_.movie, dataRef.out(), &type);
  if (error != noErr) return error;
  isStopped_ = false;
  return exporter_ && exporter_->isForImages ? showImageDialog(dataRef, type)
                                             : showMovieDialog(dataRef, type);
}

OSErr KMOExporterObject::showMovieDialog(Handle dataRef, OSType type) {
  if (const OSErr error = checkPart(); error != noErr) return error;
  const auto held = instance_;
  const ComponentInstance exporter = held ? ComponentInstance{*held} : nullptr;
  OwnMovie copy;
  Movie movie = source_.movie;
  Track track = source_.track;
  // The conversion takes no start or duration, so a part is first copied into a movie of its own,
  // which is then converted.
  if (start() != 0 || hasLength()) {
    const OSErr error = KMCopyMoviePart_priv(movie, nullptr, start(), duration(), &movie);
    // Taken over before the error is looked at, so that a copy is released on failure too.
    copy.take(movie);
    if (error != noErr) return error;
    // The source's track is not in the copy. The one with the same ID is looked up there, and it
    // may be missing.
    if (track && !(track = PrivateGetMovieTrack_priv(movie, (*track)->trackID))) return noSuchSample;
  }
  // The client's procedure is read before this object's takes its place, because reportProgress
  // passes the calls on to it when no progress dialog of its own is wanted.
  GetMovieProgressProc_priv(source_.movie, &clientProc_, &clientRefCon_);
  SetMovieProgressProc_priv(movie, MovieExportProgressProc, this);
  const OSErr error = ConvertMovieToDataRef_priv(movie, track, dataRef, type, 0, 0,
                                                 conversionReplacesFile | conversionShowsDialog, exporter);
  // The movie may have been disposed of during the dialog, so it is checked before the client's
  // procedure is put back.
  if (rValidateMovie(movie)) SetMovieProgressProc_priv(movie, clientProc_, clientRefCon_);
  // Later exports without this dialog then no longer call the client's procedure.
  clientProc_ = nullptr;
  return errorForClient(error);
}

// An importer of pictures has the dialog for them.
OSErr KMOExporterObject::showImageDialog(Handle dataRef, OSType type) {
  const auto exporter = instance_;
  const OwnedPicture shown{copyFrame(source_.movie, source_.track)};
  if (!shown.picture) return paramErr;
  auto error = static_cast<OSErr>(GraphicsExportSetInputPicture(*exporter, shown.picture));
  // As it would lie in a file, which begins with room for a program's own data.
  constexpr Size fileHead = 512;
  // The head is zeros, and the picture is appended to it: 2000 bytes of picture give a handle of
  // 2512. It is declared before the importer that reads from it, and so is destroyed after it.
  const OwnedHandle file(QRMemNewHandleClear(fileHead));
  if (error == noErr && !Handle{file}) error = memFullErr;
  if (error == noErr) error = QRMemHandAndHand(reinterpret_cast<Handle>(shown.picture), file);
  OwnedInstance importer;
  OwnedContainer settings;
  if (error == noErr) error = OpenADefaultComponent('grip', 'PICT', importer.out());
  if (error == noErr) error = static_cast<OSErr>(GraphicsImportSetDataHandle(importer, Handle{file}));
  if (error == noErr)
    error = static_cast<OSErr>(GraphicsExportGetSettingsAsAtomContainer(*exporter, settings.out()));
  // The importer gets the settings of the chosen exporter, so that its dialog starts from them.
  if (error == noErr) {
    error = static_cast<OSErr>(
        GraphicsImportSetExportSettingsFromAtomContainer(importer, KMAtomContainer{settings}));
  }
  if (error != noErr) return error;
  return static_cast<OSErr>(GraphicsImportDoExportImageFileToDataRefDialog(
      importer, dataRef, type, nullptr, nullptr, nullptr, nullptr, nullptr));
}

OSErr KMOExporterObject::exportImage(Handle dataRef, OSType type) {
  const auto exporter = instance_;
  const OwnedPicture shown{copyFrame(source_.movie, source_.track)};
  if (!shown.picture) return paramErr;
  OSErr error = static_cast<OSErr>(GraphicsExportSetInputPicture(*exporter, shown.picture));
  if (error == noErr)
    error = static_cast<OSErr>(GraphicsExportSetOutputDataReference(*exporter, dataRef, type));
  if (error != noErr) return error;
  // The record lies on the stack, while the component stays open after the export.
  ICMProgressProcRecord progress{ImageExportProgressProc, this};
  GraphicsExportSetProgressProc(*exporter, &progress);
  error = static_cast<OSErr>(GraphicsExportDoExport(*exporter, nullptr));
  constexpr std::intptr_t usualProgress = -1;
  // Put back whether the export succeeded or not, or the component would keep a pointer to a
  // record that is gone.
  GraphicsExportSetProgressProc(*exporter, usualProgress);
  return error;
}

// ---- Progress

OSErr KMOExporterObject::MovieExportProgressProc(Movie, std::int16_t message, std::int16_t operation,
                                                 Fixed done, Word object) {
  return object.to<KMOExporterObject*>()->reportProgress(message, operation, done);
}
ComponentResult KMOExporterObject::ImageExportProgressProc(Word message, Word done, Word object) {
  // Image exporters report no operation, but the procedures for movies expect one.
  constexpr std::int16_t exportingImage = 12;
  return object.to<KMOExporterObject*>()->reportProgress(message.to<std::int16_t>(), exportingImage,
                                                         done.to<Fixed>());
}

OSErr KMOExporterObject::reportProgress(std::int16_t message, std::int16_t operation, Fixed done) {
  enum Message : std::int16_t { begins, goesOn, ends };
  // This is where a stop takes effect: the component gets the error as the answer to its next
  // report.
  if (isStopped_) return userCanceledErr;
  // The dialog is opened at the first report only. If that fails, the export goes on without one.
  if (message == begins && showsProgress_ && OpenADefaultComponent('prog', 0, progress_.out()) == noErr &&
      ProgressGetMovieProc(progress_, &progressProc_) != noErr) {
    progressProc_ = nullptr;
  }
  OSErr result = noErr;
  // The dialog of this object comes first. The client's procedure is called only when that dialog
  // is switched off, and the toolbox's default one is not called at all.
  if (progressProc_) {
    result = progressProc_(source_.movie, message, operation, done, progress_);
  } else if (!showsProgress_ && clientProc_ && clientProc_ != defaultMovieProgress) {
    result = clientProc_(source_.movie, message, operation, done, clientRefCon_);
  }
  if (result == noErr && message == goesOn) {
    // `done` is a fixed-point number with 16 bits of fraction: 32768 is 0.5 and gives 50 percent.
    const float percent = static_cast<float>(done) / 65536 * 100;
    result = SendNotification(progressed, {percent});
    // A client may have sent 'stop' while it handled the notification; asking again ends the
    // export with this report and not with the next.
    if (result == noErr && isStopped_) result = userCanceledErr;
  } else if (message == ends) {
    progress_.reset();
    progressProc_ = nullptr;
  }
  return errorForClient(result);
}

// ---- Requests

OSErr KMOExporterObject::getOwnProperty(OSType property, ComponentMessage message) {
  switch (property) {
    case 'nam1': {
      const PascalText text(name());
      return SetNamedComponentMessageParameter(message, 0, 'rslt', 'pstr', text.size(),
                                               ConstStr255Param(text), replyParameter);
    }
    case 'type':
      return setResult(message, 'code', exporter_ ? exporter_->description.subtype : OSType{0});
    case 'sorc':
      // Otherwise the token of a movie that is gone could be returned.
      checkSource();
      return setResult(message, 'mobj', source_.token);
    case 'strt':
      return setResult(message, 'long', start());
    case 'endt':
      checkSource();
      // This is the length that was set, or else the whole movie's, with the start not taken off.
      // With start 400 in a movie of 1000 it answers 1000, although 600 would be exported.
      return setResult(message, 'long',
                       hasLength()     ? inSource(length_)
                       : source_.movie ? GetMovieDuration_priv(source_.movie)
                                       : 0);
    case 'file': {
      const Owned<MRStringRef> path(MRStringCreateWithCString(nullptr, path_.c_str(), encodingUTF8));
      return setResult(message, 'mrst', path);
    }
    case 'setn': {
      Owned<MRDictionaryRef> settings;
      // Reading the settings opens the component if it is not open yet, and fails when no exporter
      // is chosen.
      const OSErr error = GetSettings(&settings);
      return error != noErr ? error : setResult(message, 'mrdr', settings);
    }
    case 'dlog':
      return setResult(message, 'bool', showsProgress_);
    case 'ID  ':
      return setResult(message, 'ui32', static_cast<std::uint32_t>(GetToken()));
    default:
      return noSuchProperty;
  }
}

OSErr KMOExporterObject::setOwnProperty(OSType property, ComponentMessage message) {
  switch (property) {
    case 'nam1': {
      Str255 wanted{};
      const OSErr error = getParameter(message, 'data', 'pstr', &wanted);
      return error != noErr ? error : ChooseExporter(0, stringOf(wanted));
    }
    case 'type': {
      OSType format = 0;
      const OSErr error = getParameter(message, 'data', 'code', &format);
      return error != noErr ? error : ChooseExporter(format, {});
    }
    case 'sorc': {
      KMObjectToken token{};
      const OSErr error = getParameter(message, 'data', 'mobj', &token);
      return error != noErr ? error : SetDataSource(token);
    }
    case 'strt':
      // Start and length are stored as given, in their own scale. Whether they make a usable part
      // is decided by checkPart at the export, so they can be set in either order and before the
      // source.
      return readTime(message, &start_);
    case 'endt':
      return readTime(message, &length_);
    case 'file': {
      Owned<MRStringRef> path;
      const OSErr error = getParameter(message, 'data', 'mrst', &path);
      if (error != noErr) return error;
      // Room for the longest possible UTF-8 form and the final zero. A NULL path leaves that zero
      // alone and so gives an empty path.
      std::string text(static_cast<std::size_t>(MRStringGetMaximumSizeForEncoding(
                           path ? MRStringGetLength(path) : 0, encodingUTF8)) +
                           1,
                       '\0');
      if (path) MRStringGetCString(path, text.data(), static_cast<MRIndex>(text.size()), encodingUTF8);
      // Assigned as a C string, so that the unused bytes after the final zero are dropped.
      path_ = text.c_str();
      return noErr;
    }
    case 'setn': {
      Owned<MRDictionaryRef> settings;
      const OSErr error = getParameter(message, 'data', 'mrdr', &settings);
      return error != noErr ? error : SetSettings(settings);
    }
    case 'dlog':
      return getParameter(message, 'data', 'bool', &showsProgress_);
    default:
      return noSuchProperty;
  }
}

OSErr KMOExporterObject::carryOut(OSType command, ComponentMessage message) {
  switch (command) {
    case 'shos':
      checkSource();
      return ShowSettingsDialog();
    case 'expt':
      return runAlone(&KMOExporterObject::RunExport, message);
    case 'shoe':
      return runAlone(&KMOExporterObject::ShowExportDialog, message);
    case 'stop':
      // Only a mark: the export ends when its component next reports progress.
      isStopped_ = true;
      return noErr;
    default:
      return unknownCommand;
  }
}
