// Films, sounds and pictures that another program makes, and what it finds in ours.
//
//   if (!hasFFmpeg()) GTEST_SKIP();
//   ASSERT_TRUE(ffmpeg("-f lavfi -i testsrc=size=64x48:rate=10 -t 1 -c:v mjpeg film.mov"));
//   EXPECT_EQ(ffprobe("film.mov", "stream=width,height"), std::vector<std::string>{"64,48"});
//
// Names without a folder lie where pathOf() of tests/editing/files.h has them.
#pragma once

#include <string>
#include <vector>

// False where the programs are not installed: what needs them is skipped there.
bool hasFFmpeg();

// The options and files, as in a shell. Files that are there are replaced. A failure tells what the program
// said.
bool ffmpeg(const std::string& arguments);

// These fields of the file: a line for each stream, packet or frame, with commas between the values, which
// come in an order of the program's own. What is not known is "N/A".
std::vector<std::string> ffprobe(const std::string& file, const std::string& fields,
                                 const std::string& options = "");
