// Exports a movie, or one of its tracks, to a file: what, how and where are properties.
#pragma once

#include <memory>
#include <optional>

#include "moviefile/flattening/movie_copy.h"
#include "objectmodel/exporters/export_components.h"
#include "objectmodel/tree/component_backed_object.h"

class KMOExporterObject : public KMOComponentBackedObject {
 public:
  KMOExporterObject() : KMOComponentBackedObject('expt', rootObject) {}

  // By its format or its name; neither for none. noHandlerFound, and the old one stays, when nothing fits
  // that can export the source.
  OSErr ChooseExporter(OSType format, const std::string& name);
  std::string name() const { return exporter_ ? exporter_->name : std::string(); }

 protected:
  ComponentInstance component() override { return open() == noErr ? ComponentInstance(*instance_) : nullptr; }
  OSErr getOwnProperty(OSType property, ComponentMessage message) override;
  OSErr setOwnProperty(OSType property, ComponentMessage message) override;
  OSErr carryOut(OSType command, ComponentMessage message) override;
  const InterfaceDescription& description() const override;
  OSType GetObjectSubClass() const override {
    return exporter_ ? exporter_->description.subtype : objectClass();
  }
  std::uint32_t InterfaceCacheFlags() const override { return 3; }

 private:
  // A movie, or one of its tracks.
  struct Source {
    KMObjectToken token = noObject;
    Movie movie = nullptr;
    Track track = nullptr;
  };

  OSErr open();
  void checkSource();
  OSErr SetDataSource(KMObjectToken token);
  TimeValue inSource(const TimeRecord& time) const;
  TimeValue start() const { return inSource(start_); }
  bool hasLength() const { return length_.value != -1; }
  TimeValue duration() const;
  OSErr checkPart() const;
  OSErr GetSettings(Owned<MRDictionaryRef>* settings);
  OSErr SetSettings(MRDictionaryRef settings);
  OSErr ShowSettingsDialog();
  // The path that the message names, or else the object's own; NULL without either.
  OSErr getTarget(ComponentMessage message, OwnedHandle* dataRef, OSType* type);
  // One export at a time: a second one would take the progress of the first, and its dialog.
  OSErr runAlone(OSErr (KMOExporterObject::*run)(ComponentMessage), ComponentMessage message);
  OSErr RunExport(ComponentMessage message);
  OSErr ShowExportDialog(ComponentMessage message);
  OSErr showMovieDialog(Handle dataRef, OSType type);
  OSErr showImageDialog(Handle dataRef, OSType type);
  // The movie, or what is to be exported of it as a movie of its own.
  OSErr copySegment(OwnMovie* copy);
  OSErr exportMovie(Handle dataRef, OSType type);
  OSErr exportImage(Handle dataRef, OSType type);

  static OSErr MovieExportProgressProc(Movie movie, std::int16_t message, std::int16_t operation, Fixed done,
                                       Word object);
  static ComponentResult ImageExportProgressProc(Word message, Word done, Word object);
  OSErr reportProgress(std::int16_t message, std::int16_t operation, Fixed done);

  std::optional<ExportComponent> exporter_;
  // Opened when it is needed. An export that runs keeps its own, whatever is chosen meanwhile.
  std::shared_ptr<OwnedInstance> instance_;
  Source source_;
  // As they were given: with their own time scale, or in that of the source. -1: up to the movie's end.
  TimeRecord start_{}, length_{-1, 0, nullptr};
  std::string path_;
  bool showsProgress_ = true, isStopped_ = false, isAtWork_ = false;
  OwnedInstance progress_;  // the dialog, while there is one
  MovieProgressUPP progressProc_ = nullptr;
  // The movie's own, which hears of an export that has no such dialog.
  MovieProgressUPP clientProc_ = nullptr;
  Word clientRefCon_;
};
