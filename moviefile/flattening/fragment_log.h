// For whoever looks into how a movie is divided into fragments: a log that is switched on by access keys.
#pragma once

#include "kinemo/streaming_logs.h"

class FragmentLog {
 public:
  FragmentLog();
  ~FragmentLog();
  FragmentLog(const FragmentLog&) = delete;
  FragmentLog& operator=(const FragmentLog&) = delete;

  template <typename... Numbers>
  void write(const char* format, Numbers... numbers) const {
    if (log_) KMSLogPrintf(log_, 0, format, static_cast<long>(numbers)...);
  }
  // The same for each sample, which has a switch of its own.
  template <typename... Numbers>
  void writeDetail(const char* format, Numbers... numbers) const {
    if (hasDetails_) write(format, numbers...);
  }

 private:
  KMSLogRef log_ = nullptr;
  bool hasDetails_ = false;
};
