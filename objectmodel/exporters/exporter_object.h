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
  [[nodiscard]] OSErr ChooseExporter(OSType format, const std::string& name);
  std::string name() const { return exporter_ ? exporter_->name : std::string(); }

 protected:
  ComponentInstance component() override { return open() == noErr ? ComponentInstance(*instance_) : nullptr; }
  [[nodiscard]] OSErr getOwnProperty(OSType property, ComponentMessage message) override;
  [[nodiscard]] OSErr setOwnProperty(OSType property, ComponentMessage message) override;
  [[nodiscard]] OSErr carryOut(OSType command, ComponentMessage message) override;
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

  [[nodiscard]] OSErr open();
  void checkSource();
  [[nodiscard]] OSErr SetDataSource(KMObjectToken token);
  TimeValue inSource(const TimeRecord& time) const;
  TimeValue start() const { return inSource(start_); }
  bool hasLength() const { return length_.value != -1; }
  TimeValue duration() const;
  [[nodiscard]] OSErr checkPart() const;
  [[nodiscard]] OSErr GetSettings(Owned<MRDictionaryRef>* settings);
  [[nodiscard]] OSErr SetSettings(MRDictionaryRef settings);
  [[nodiscard]] OSErr ShowSettingsDialog();
  // The path that the message names, or else the object's own; NULL without either.
  [[nodiscard]] OSErr getTarget(ComponentMessage message, OwnedHandle* dataRef, OSType* type);
  // One export at a time: a second one would take the progress of the first, and its dialog.
  [[nodiscard]] OSErr runAlone(OSErr (KMOExporterObject::*run)(ComponentMessage), ComponentMessage message);
  [[nodiscard]] OSErr RunExport(ComponentMessage message);
  [[nodiscard]] OSErr ShowExportDialog(ComponentMessage message);
  [[nodiscard]] OSErr showMovieDialog(Handle dataRef, OSType type);
  [[nodiscard]] OSErr showImageDialog(Handle dataRef, OSType type);
  [[nodiscard]] OSErr exportMovie(Handle dataRef, OSType type);
  [[nodiscard]] OSErr exportImage(Handle dataRef, OSType type);

  [[nodiscard]] static OSErr MovieExportProgressProc(Movie movie, std::int16_t message,
                                                     std::int16_t operation, Fixed done, Word object);
  static ComponentResult ImageExportProgressProc(Word message, Word done, Word object);
  [[nodiscard]] OSErr reportProgress(std::int16_t message, std::int16_t operation, Fixed done);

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
