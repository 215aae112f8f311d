// Reading from a server as a client does.
#pragma once

#include <gtest/gtest.h>

#include <string>

#include "kinemo/calls/data_handler.h"
#include "kinemo/data_handlers.h"
#include "tests/support/server.h"

inline OwnedInstance openReader(const Server& server, const std::string& path) {
  OwnedInstance handler;
  EXPECT_EQ(
      OpenADataHandler(server.dataRef(path), 'url ', nullptr, 0, nullptr, dataRefCanRead, handler.out()),
      noErr);
  EXPECT_EQ(DataHOpenForRead(handler), noErr);
  return handler;
}

// As many bytes as the text has.
inline OSErr readBytes(ComponentInstance handler, std::int64_t offset, std::string* bytes) {
  return static_cast<OSErr>(DataHScheduleData64(handler, bytes->data(), &offset,
                                                static_cast<Size>(bytes->size()), 0, nullptr, nullptr));
}
