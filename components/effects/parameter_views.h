// The parameters of an effect in its panel: a class for each kind.
//
// A parameter keeps its value as it is stored. The controls only show it, and change it when the user moves
// one of them.
#pragma once

#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "host/controls.h"
#include "host/dialogs.h"
#include "host/menus.h"
#include "kinemo/atoms.h"

// Makes the controls of a panel from top to bottom, and disposes of them.
class PanelLines {
 public:
  static constexpr int lineHeight = 16, rowHeight = 20, gap = 4;

  PanelLines(DialogRef dialog, const Rect& area) : dialog_(dialog), area_(area) {}
  ~PanelLines() { clear(); }
  PanelLines(const PanelLines&) = delete;
  PanelLines& operator=(const PanelLines&) = delete;

  void clear();
  int height() const { return area_.bottom - area_.top; }
  WindowRef window() const { return GetDialogWindow(dialog_); }

  // Each NULL when memory is short.
  ControlRef addTitle(ConstStr255Param text);
  ControlRef addRow(std::int16_t kind, ConstStr255Param title, std::int16_t value, std::int16_t minimum,
                    std::int16_t maximum);
  ControlRef addNote(ConstStr255Param text);  // beside the last row
  void addGap() { top_ += gap; }

 private:
  ControlRef add(std::int16_t kind, const Rect& place, ConstStr255Param title, std::int16_t value,
                 std::int16_t minimum, std::int16_t maximum);

  const DialogRef dialog_;
  const Rect area_;
  int top_ = area_.top;
  std::vector<ControlRef> all_;
};

class ParameterView {
 public:
  // Number `id` of an effect's description, with its value in the parameters or else the usual one.
  static std::unique_ptr<ParameterView> make(KMAtomContainer description, std::int16_t id,
                                             KMAtomContainer parameters);
  virtual ~ParameterView() = default;
  ParameterView(const ParameterView&) = delete;
  ParameterView& operator=(const ParameterView&) = delete;

  ConstStr255Param name() const { return reinterpret_cast<ConstStr255Param>(name_.data()); }
  // As the effect reads it (formats.md).
  const std::string& value() const { return value_; }

  // Below its name, in a panel of some height.
  virtual int rows(int panelHeight) const = 0;
  void show(PanelLines& lines);
  void hide() { controls_.clear(); }
  bool has(ControlRef control) const;
  // Follows the mouse from a press on one of its controls on. `changed` is called after each change, and
  // answers false when the panel is gone.
  virtual void track(ControlRef control, Point where, const std::function<bool()>& changed) = 0;

 protected:
  ParameterView(std::string name, std::string value) : value_(std::move(value)), name_(std::move(name)) {}
  virtual void addControls(PanelLines& lines) = 0;

  std::string value_;
  std::vector<ControlRef> controls_;  // of what is shown now

 private:
  const std::string name_;  // length byte first, and a 0 behind it
};

// A menu for a pop-up button, with texts whose length comes first. The caller takes it out of the menu list
// and disposes of it. NULL when memory is short.
MenuRef newPopUpMenu(const std::vector<std::string>& texts);
