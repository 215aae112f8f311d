/*
 * Sets the echo port between two internal calls; the second gets the result and decides what the
 * caller is told.
 */
#include "kinemo/calls/video_output.h"

#include "glue/internal_calls.h"

ComponentResult KMVideoOutputSetEchoPort(ComponentInstance output, Word port) {
  KMVideoOutputPreSetEchoPort(output, port);
  const ComponentResult result = genuineKMVideoOutputSetEchoPort(output, port);
  return KMVideoOutputPostSetEchoPort(output, port, result);
}
