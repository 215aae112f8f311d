// Everything that reads text from the network.
#include <cstring>
#include <string>

#include "host/memory.h"
#include "streaming/toolkit/internet_texts.h"
#include "streaming/toolkit/texts.h"

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  if (size < 2) return 0;
  // The first byte gives the lower eight flags, the lowest bit of the second one flag at bit 16:
  // 0x03 and 0x01 make 0x10003.
  const std::uint32_t flags = data[0] | (data[1] & 1u) << 16;
  const std::string text(reinterpret_cast<const char*>(data + 2), size - 2);
  // A block of its own, so that reading past the end shows.
  const auto length = static_cast<std::int32_t>(text.size());
  char* const bytes = new char[text.size()];
  std::memcpy(bytes, text.data(), text.size());

  ResponseParams params;
  INet_GetResponseParams(bytes, length, flags, &params);
  std::uint32_t number = 0;
  INet_GetContentLengthFromHeader(bytes, length, &number);
  INet_AddressStringToNum(bytes, length, &number);
  const char* start = nullptr;
  std::int32_t found = 0;
  std::uint16_t port = 0;
  INet_ParseURLServer(bytes, length, &start, &found, &port, nullptr);
  INet_GetArbitraryParamBody(bytes, length, "port", &start, &found);
  // This call gets no length, so it reads the string with its closing zero and not the bare block.
  INet_GetSection(text.c_str(), &start, &found);
  const auto release = [](Ptr made) {
    if (made) DisposePtr(made);
  };
  Ptr made = nullptr;
  INet_GetFieldBody(bytes, length, "a", &made);
  release(made);
  // Set back before the next call, so that a failing one cannot leave the freed pointer to be
  // disposed of again.
  made = nullptr;
  INet_GetURLFileName(bytes, length, 0, nullptr, &made);
  // A file name may hold a slash only when the text contains "://".
  if (made && std::strchr(made, '/') && text.find("://") == text.npos) std::abort();
  release(made);
  made = nullptr;
  // What was encoded is decoded in place, unless the flags let parts that were already encoded
  // stand.
  if (INet_EncodeReserveChars(bytes, length, flags, &made) == 0 && !(flags & encodeKeepsEncoded)) {
    INet_DecodeReserveChars(made);
  }
  release(made);
  Fixed value = StringToFixed(bytes, length, nullptr);
  // Room for a length byte and 255 characters.
  Str255 out;
  KMSFixedToString(value, out);
  delete[] bytes;
  return 0;
}
