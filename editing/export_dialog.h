// The dialog in which the user chooses the format of an exported movie, the exporter's settings, and the
// file.
#pragma once

#include "host/components.h"
#include "host/file_panels.h"
#include "kinemo/types.h"

// What the file panel has begun, which goes on until the file is saved.
class SaveReply {
 public:
  SaveReply() = default;
  ~SaveReply() {
    if (isValid_) NavDisposeReply(&reply_);
  }
  SaveReply(const SaveReply&) = delete;
  SaveReply& operator=(const SaveReply&) = delete;

  void take(const NavReplyRecord& reply) {
    reply_ = reply;
    isValid_ = true;
  }
  // Whether the user has said that a file of this name is to be replaced.
  bool isReplacing() const { return isValid_ && reply_.isReplacing; }
  // The file is written.
  void complete() {
    if (isValid_) NavCompleteSave(&reply_, 0);
  }

 private:
  NavReplyRecord reply_{};
  bool isValid_ = false;
};

// `description` says which exporters are offered, and then which one was chosen. `choice` is an exporter that
// is given, or NULL; then it is what the user has chosen, and a new instance is the caller's to close.
// userCanceledErr when the user has cancelled, noHandlerFound when there is nothing to offer. The default
// target may be NULL.
[[nodiscard]] OSErr DoExportFileDialogDataRef(Movie movie, Track onlyTrack, ComponentDescription* description,
                                              Handle defaultRef, OSType defaultType,
                                              ComponentInstance* choice, bool allowMovieFiles, Handle* target,
                                              OSType* targetType, SaveReply* reply);
// The same for a file, which comes with the name that is proposed.
[[nodiscard]] OSErr DoExportFileDialog_priv(Movie movie, Track onlyTrack, ComponentDescription* description,
                                            FSSpec* file, ComponentInstance* choice, bool allowMovieFiles,
                                            SaveReply* reply);
