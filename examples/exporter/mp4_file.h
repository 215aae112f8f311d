// An MP4 file with one track of pictures (H.264) and one of sound (AAC), which all players know.
#pragma once

#include <future>
#include <memory>

#include "exporter.h"
#include "pictures.h"

extern "C" {
#include <libavcodec/avcodec.h>
#include <libavformat/avformat.h>
#include <libswscale/swscale.h>
}

// For what libav frees by its address, or by the address of that.
template <auto free>
struct Free {
  void operator()(auto* object) const {
    if constexpr (requires { free(&object); }) {
      free(&object);
    } else {
      free(object);
    }
  }
};

using FramePointer = std::unique_ptr<AVFrame, Free<av_frame_free>>;

class MP4File {
 public:
  explicit MP4File(Output& output);
  ~MP4File();
  MP4File(const MP4File&) = delete;
  MP4File& operator=(const MP4File&) = delete;

  // What the film has is said first. Its last picture is seen until its end.
  void addPictures(const Pictures& pictures, TimeScale scale, TimeValue end);
  void addSound(int rate);
  void addText(const char* name, const std::string& text);  // such as "title"
  void addChapter(const easy::Chapter& chapter, TimeScale scale);
  void addCover(const std::string& picture);  // as a PNG or JPEG file has it
  void begin();

  void write(const Pictures& picture, TimeValue time);
  // So many samples for the left, each with one for the right behind it.
  static constexpr int samplesAtOnce = 1024;
  void write(const float* samples, int count);
  void finish();

 private:
  struct Track {
    std::unique_ptr<AVCodecContext, Free<avcodec_free_context>> encoder;
    AVStream* stream = nullptr;
    std::future<int> encoding;  // of the last frame, on a thread of its own while the next one is made
  };
  template <typename Set>
  void open(Track* track, AVCodecID codec, Set setFormat);
  FramePointer newFrame() const;
  void encode(Track* track, FramePointer frame);
  void writePackets(Track* track);
  void check(int result) const;

  template <typename Byte>  // newer versions of libavformat want it to be const
  static int put(void* file, Byte* bytes, int size);
  static std::int64_t seek(void* file, std::int64_t place, int from);

  Output& output_;
  OSErr error_ = noErr;  // that it has answered
  std::int64_t place_ = 0;
  std::unique_ptr<AVFormatContext, Free<avformat_free_context>> file_;
  std::unique_ptr<AVPacket, Free<av_packet_free>> packet_{av_packet_alloc()};
  std::unique_ptr<SwsContext, Free<sws_freeContext>> scaler_;
  std::unique_ptr<AVBufferPool, Free<av_buffer_pool_uninit>> room_;  // for pictures that are being encoded
  Track pictures_, sound_;
  std::string cover_;
  std::int64_t end_ = 0;      // of the pictures
  std::int64_t samples_ = 0;  // of sound that were written
};
