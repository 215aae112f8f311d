// The panel with the choice of format and settings, while it is there.
#pragma once

#include <optional>

#include "editing/export_dialog.h"
#include "editing/export_dialog/exporter_settings.h"
#include "editing/export_dialog/formats.h"
#include "host/dialogs.h"
#include "host/menus.h"

class ExportDialog {
 public:
  ExportDialog(Movie movie, Track onlyTrack, ComponentInstance given)
      : movie_(movie), onlyTrack_(onlyTrack), given_(given) {}
  ~ExportDialog();
  ExportDialog(const ExportDialog&) = delete;
  ExportDialog& operator=(const ExportDialog&) = delete;

  // memFullErr when the menus are missing, noHandlerFound when there is nothing to offer.
  [[nodiscard]] OSErr prepare(const ComponentDescription& wanted, bool allowMovieFiles);
  // Runs the panel. The folder and the name that are proposed may be NULL.
  [[nodiscard]] OSErr run(const VEDesc* location, MRStringRef name, NavReplyRecord* reply);
  // The same for a file whose name must fit into an FSSpec.
  [[nodiscard]] OSErr runForFile(const VEDesc* location, ConstStr255Param name, NavReplyRecord* reply);

  // What was chosen, configured with its settings; an instance belongs to the caller from then on, unless it
  // was given.
  [[nodiscard]] OSErr takeChoice(ComponentInstance* choice);
  // For the next dialog.
  void remember();

 private:
  // A format, and the settings that it was used with, once they were asked for.
  struct Entry : ExportFormat {
    std::optional<ExporterSettings> settings;
  };
  static void NavEventProc(NavMessage message, NavParameters* parameters, Word dialog);
  void start(NavParameters* parameters);
  void hit(std::int16_t item);

  Entry& current() { return entries_[static_cast<std::size_t>(format_ - 1)]; }
  // The component of the current format; NULL for a movie file.
  Component exporterComponent();
  ExporterSettings& settings();
  // The exporter of the current format, opened when it is needed; NULL for a movie file.
  ComponentInstance exporter();
  void closeExporter();
  void configureExporterSettings();

  void makePopUp(std::int16_t place, MenuRef menu, ControlRef* control);
  void selectLastFormat();
  void chooseFormat(std::int16_t item);
  void chooseSettings(std::int16_t item);
  void showOptions();
  // Which settings these are: a preset, those of a new exporter, or the user's own.
  void recognise(OwnedHandle chosen);
  void setupPresets();
  bool isKnown(OSType extension);
  // What stands for a format at the end of a name, which another one replaces.
  MRRange findExtension(MRStringRef name);
  void updateExtension();
  void addFileType();

  const Movie movie_;
  const Track onlyTrack_;
  const ComponentInstance given_;
  std::vector<Entry> entries_;
  std::int16_t format_ = 1;  // counted from 1, as menu items are
  MenuRef formatMenu_ = nullptr, settingsMenu_ = nullptr;

  OwnedInstance opened_;
  bool isConfigured_ = false;
  bool hasSettings_ = false;  // whether the current exporter can keep any
  std::vector<ExporterPreset> presets_;

  bool isForFile_ = false;
  NavDialogRef panel_ = nullptr;
  DialogRef dialog_ = nullptr;
  std::int16_t firstItem_ = 0;
  ControlRef formatControl_ = nullptr, settingsControl_ = nullptr, optionsControl_ = nullptr,
             settingsLabelControl_ = nullptr;
};
