#include <gtest/gtest.h>

#include <string>

#include "host/errors.h"
#include "host/memory.h"
#include "streaming/toolkit/internet_texts.h"

namespace {

std::int32_t sizeOf(const std::string& text) { return static_cast<std::int32_t>(text.size()); }

std::string taken(Ptr text) {
  std::string copy = text ? text : "(none)";
  if (text) DisposePtr(text);
  return copy;
}

const std::string message =
    "RTSP/1.0 200 OK\r\nContent-Length: 4\r\nAccept: one,\r\n two\r\nX: \r\n\r\n\r\nbody";

TEST(InternetTexts, FindTheFieldsOfAMessage) {
  std::int32_t length = 0;
  const char* const body = INet_FindFieldBody(message.data(), sizeOf(message), "accept", &length);
  EXPECT_EQ(std::string(body, static_cast<std::size_t>(length)), "one,\r\n two");
  Ptr text = nullptr;
  EXPECT_EQ(INet_GetFieldBody(message.data(), sizeOf(message), "x", &text), noErr);
  EXPECT_EQ(taken(text), "");
  EXPECT_EQ(INet_GetFieldBody(message.data(), sizeOf(message), "y", &text), paramErr);
  std::uint32_t contentLength = 0;
  EXPECT_TRUE(INet_GetContentLengthFromHeader(message.data(), sizeOf(message), &contentLength));
  EXPECT_EQ(contentLength, 4u);

  ResponseParams params;
  ASSERT_TRUE(INet_GetResponseParams(message.data(), sizeOf(message), 0, &params));
  EXPECT_EQ(params.line.status, 200u);
  EXPECT_EQ(std::string(params.line.reason, static_cast<std::size_t>(params.line.reasonLength)), "OK");
  EXPECT_EQ(message.substr(static_cast<std::size_t>(params.headerLength)), "body");
  EXPECT_EQ(params.fieldsLength + params.line.lineLength, params.headerLength);
}

TEST(InternetTexts, ReadAnswers) {
  const auto status = [](const std::string& line, std::uint32_t flags = 0) {
    ResponseLineParams params;
    return INet_FindResponseLineParams(line.data(), sizeOf(line), flags, &params)
               ? static_cast<int>(params.status)
               : -1;
  };
  EXPECT_EQ(status("RTSP/1.0 404\r\n"), 404);
  EXPECT_EQ(status("RTSP/1.0 404"), -1);
  EXPECT_EQ(status("RTSP/1.0 404\r", lineEndMayBeReturn), 404);
  EXPECT_EQ(status("RTSP/1.0 OK 200\r\n"), -1);
  EXPECT_EQ(status("\r\n"), -1);
}

TEST(InternetTexts, CannotSmuggleHeaders) {
  KMSStringBuffer buffer;
  EXPECT_EQ(KMSStringBufferInitialize(0, &buffer), noErr);
  EXPECT_EQ(INet_ConcatHeader(&buffer, "A", "b"), noErr);
  EXPECT_EQ(INet_ConcatHeader(&buffer, "A", "b\r\nC: d"), paramErr);
  EXPECT_EQ(INet_ConcatHeader(&buffer, "A\n", "b"), paramErr);
  EXPECT_EQ(INet_ConcatUserAgent(&buffer, nullptr), noErr);
  EXPECT_STREQ(KMSStringBufferGetString(&buffer), "A: b\r\nUser-Agent: \r\n");
  KMSStringBufferDispose(&buffer);
}

TEST(InternetTexts, FindParameters) {
  const std::string text = "unicast;client_port=1-2; MODE=\"play\" x";
  const auto value = [&](const char* name) -> std::string {
    const char* start = nullptr;
    std::int32_t length = 0;
    if (!INet_GetArbitraryParamBody(text.data(), sizeOf(text), name, &start, &length)) return "(none)";
    return {start, static_cast<std::size_t>(length)};
  };
  EXPECT_EQ(value("client_port"), "1-2");
  EXPECT_EQ(value("mode"), "\"play\"");
  EXPECT_EQ(value("port"), "(none)");
  EXPECT_EQ(value(nullptr), "unicast");
}

TEST(InternetTexts, TakeServersOutOfURLs) {
  struct Case {
    std::string url, host;
    std::uint16_t port;
  };
  for (const Case& one : {Case{"rtsp://h/x", "h", 0},
                          {"rtsp://host:554", "host", 554},
                          {"http://me:secret@host:80/a@b", "host", 80},
                          {"http://[::1]:8080/x", "::1", 8080},
                          {"http://host?a:1", "host", 0}}) {
    const char* host = nullptr;
    std::int32_t length = 0;
    std::uint16_t port = 1;
    ASSERT_TRUE(INet_ParseURLServer(one.url.data(), sizeOf(one.url), &host, &length, &port, nullptr));
    EXPECT_EQ(std::string(host, static_cast<std::size_t>(length)), one.host) << one.url;
    EXPECT_EQ(port, one.port) << one.url;
  }
  EXPECT_FALSE(INet_ParseURLServer("host/x", 6, nullptr, nullptr, nullptr, nullptr));
  const std::string url = "rtsp://host";
  EXPECT_EQ(INet_GetURLBody(url.data(), sizeOf(url)), url.data() + url.size());
}

TEST(InternetTexts, JoinURLs) {
  const auto join = [](const char* base, const char* relative, std::uint32_t flags = 0) {
    Ptr url = nullptr;
    const OSErr error = INet_ConcatPartialURL(base, relative, flags, &url);
    return error ? std::to_string(error) : taken(url);
  };
  EXPECT_EQ(join("rtsp://h/a/b.sdp", "trackID=1"), "rtsp://h/a/trackID=1");
  EXPECT_EQ(join("rtsp://h/a", "trackID=1", 1), "rtsp://h/a/trackID=1");
  EXPECT_EQ(join("rtsp://h/a/b", "/c"), "rtsp://h/c");
  EXPECT_EQ(join("rtsp://h/a", "http://other"), "http://other");
  EXPECT_EQ(join("name", "c"), "-50");
  EXPECT_EQ(taken(INet_ConstructURL("rtsp", 4, "me", 2, "pw", 2, "h", 1, 554, "a", 1)),
            "rtsp://me:pw@h:554/a");
  EXPECT_EQ(taken(INet_ConstructURL("http", 4, nullptr, 0, nullptr, 0, "h", 1, 0, nullptr, 0)), "http://h/");
}

TEST(InternetTexts, MakeSafeNamesOfURLs) {
  const std::pair<std::string, const char*> cases[] = {{"http://h/a/my%20clip.mov?x=/y", "my clip.mov"},
                                                       {"<http://h/a.mov>", "a.mov"},
                                                       {"http://h/a/", ""},
                                                       {"http://h/", "h"},
                                                       {"http://h/..%2F..%2Fpasswd", "passwd"},
                                                       {"http://h/%2e%2E", ""},
                                                       {"http://h/a%00b", "a"},
                                                       {"http://h/100%", "100%"},
                                                       {"http://../", ""},
                                                       {std::string("http://..\0x", 11), ""},
                                                       {"/", ""}};
  for (const auto& [url, name] : cases) {
    Ptr made = nullptr;
    EXPECT_EQ(INet_GetURLFileName(url.data(), sizeOf(url), 0, nullptr, &made), noErr);
    EXPECT_EQ(taken(made), name) << url;
  }
  char text[5];
  EXPECT_EQ(INet_GetURLFileName("http://h/abcdefgh", 17, 4, text, nullptr), noErr);
  EXPECT_STREQ(text, "abcd");
  EXPECT_EQ(INet_GetURLFileName("http://h/..x", 12, 2, text, nullptr), noErr);
  EXPECT_STREQ(text, "");
}

TEST(InternetTexts, EncodeWhatAURLCannotHold) {
  const auto encode = [](const std::string& text, std::uint32_t flags = 0) {
    Ptr made = nullptr;
    const OSErr error = INet_EncodeReserveChars(text.data(), sizeOf(text), flags, &made);
    return error ? std::to_string(error) : taken(made);
  };
  EXPECT_EQ(encode("a b~\xC3#"), "a%20b%7E%C3%23");
  EXPECT_EQ(encode("a%2Fb%2", encodeKeepsEncoded), "a%2Fb%252");
  EXPECT_EQ(encode("a%2Fb"), "a%252Fb");
  EXPECT_EQ(encode("a#b", encodeKeepsNumberSign), "a#b");
  EXPECT_EQ(encode("http://h[/[", encodeKeepsServer), "http://h[/%5B");
  EXPECT_EQ(encode("h/[", encodeKeepsServer), "-5402");
}

TEST(InternetTexts, ReadAndWriteAddresses) {
  std::uint32_t number = 0;
  EXPECT_TRUE(INet_AddressStringToNum("10.0.0.1", 8, &number));
  EXPECT_EQ(number, 0x0A000001u);
  char text[32];
  INet_NumToAddressString(number, 554, text);
  EXPECT_STREQ(text, "10.0.0.1:554");
  for (const std::string wrong : {"1.2.3", "1.2.3.256", " 1.2.3.4", "1.2.3.4.5", "1..2.3", "1.2.3.", ""}) {
    EXPECT_FALSE(INet_AddressStringToNum(wrong.data(), sizeOf(wrong), &number)) << wrong;
  }
  KMSNetAddress address{};
  address.transport = 'udp ';
  address.kind = 4;
  address.address = 0xE0000001;
  EXPECT_TRUE(INet_IsMulticastNetAddress(&address));
  address.address = 0x7F000001;
  EXPECT_FALSE(INet_IsMulticastNetAddress(&address));
}

}  // namespace
