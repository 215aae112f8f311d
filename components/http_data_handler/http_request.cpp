/*
 * Asks servers with curl and passes what they answer to an AnswerReader. ask() sets what belongs
 * to one request and blocks in curl_easy_perform, which calls back meanwhile: takeHeader gathers
 * the header and calls begin() at its end, takeBytes hands over the data, and watch ends the
 * transfer when the reader no longer waits. The result of curl then becomes an AnswerEnd. Options
 * set in the constructor hold for every request, so what ask() sets must be set anew each time.
 */
#include "http_request.h"

#include <arpa/inet.h>
#include <curl/curl.h>
#include <openssl/crypto.h>
#include <sys/auxv.h>

#include <algorithm>
#include <cstdlib>
#include <cstring>

#include "host/plain_locale.h"

namespace {

// The static runs this once, even when several threads come at the same time. It has to be over
// before the first curl_easy_init.
void startCurl() {
  static const bool done = [] {
    // What OpenSSL would free at the end of the process, threads still use.
    OPENSSL_init_crypto(OPENSSL_INIT_NO_ATEXIT, nullptr);
    // Whoever starts a program with special rights must not choose a file that it writes.
    if (getauxval(AT_SECURE) != 0) unsetenv("SSLKEYLOGFILE");
    // Comes last because curl sets up OpenSSL too, and what is wanted of that has to be settled by
    // then.
    curl_global_init(CURL_GLOBAL_DEFAULT);
    return true;
  }();
  static_cast<void>(done);
}

bool isNamed(const std::string& line, std::size_t colon, const char* name) {
  return isSameWithoutCase(std::string_view(line).substr(0, colon), name);
}

// "bytes 500-999/1000", or "bytes */1000"; the size may be a star too.
void readRange(const std::string& value, AnswerHead* head) {
  constexpr char unit[] = "bytes ";
  const std::size_t slash = value.find('/');
  if (value.rfind(unit, 0) != 0 || slash == value.npos) return;
  const char* const start = &value[sizeof unit - 1];
  if (*start != '*') head->rangeStart = std::strtoll(start, nullptr, 10);
  if (value[slash + 1] != '*') head->fullSize = std::strtoll(&value[slash + 1], nullptr, 10);
}

// Stores name others, such as "aws-chunked", that say nothing about the bytes.
bool isPacking(const std::string& encoding) {
  constexpr const char* packings[] = {"gzip", "deflate", "compress", "br", "zstd"};
  return std::ranges::any_of(packings, [&](const char* each) { return strcasestr(encoding.c_str(), each); });
}

void readHeader(const std::string& line, AnswerHead* head) {
  const std::size_t colon = line.find(':');
  // A status line begins another answer, so what an interim one has said is forgotten.
  if (line.rfind("HTTP/", 0) == 0) {
    *head = {};
    if (const std::size_t space = line.find(' '); space != line.npos) head->status = std::atoi(&line[space]);
    return;
  }
  if (colon == line.npos) return;
  const std::size_t start = line.find_first_not_of(" \t", colon + 1), end = line.find_last_not_of(" \t\r\n");
  // "ETag: \r\n" has its first character behind the last one that counts, and gives an empty
  // value.
  const std::string value = start == line.npos || start > end ? "" : line.substr(start, end - start + 1);
  const auto is = [&](const char* name) { return isNamed(line, colon, name); };
  if (is("Content-Length")) head->length = std::strtoll(value.c_str(), nullptr, 10);
  if (is("Content-Encoding")) head->isPacked = isPacking(value);
  // "text/html; charset=utf-8" becomes "text/html".
  if (is("Content-Type")) head->type = value.substr(0, value.find_first_of("; \t"));
  if (is("Content-Range")) readRange(value, head);
  if (is("Accept-Ranges")) head->takesRanges = isSameWithoutCase(value, "bytes");
  if (is("Location")) head->address = value;
  // A weak tag does not promise the same bytes, so parts could not be put together by it.
  if (is("ETag") && value.rfind("W/", 0) != 0) head->tag = value;
  if (is("Last-Modified")) head->date = value;
  if (is("Date")) head->now = value;
  // A date instead of a number gives 0.
  if (is("Retry-After")) head->secondsToWait = std::max(std::atoi(value.c_str()), 0);
}

// Lives on the stack of ask(), so curl may use it only during that one request.
struct Answer {
  AnswerReader& reader;
  AnswerHead head;
  bool hasBegun = false;

  // What comes before the answer itself, or behind it, counts for nothing.
  bool takeHeader(const std::string& line) {
    if (hasBegun) return true;
    readHeader(line, &head);
    constexpr int firstFinalStatus = 200;
    if (line != "\r\n" && line != "\n") return true;
    // The empty line has ended an interim answer, such as 100. The final one is still to come.
    if (head.status < firstFinalStatus) return true;
    hasBegun = true;
    return reader.begin(head);
  }
};

// Curl stops when it gets back another number than it has given, so 0 refuses the rest. The line
// has no zero at its end and needs its length.
std::size_t takeHeader(char* bytes, std::size_t size, std::size_t count, void* answer) {
  return withoutExceptions([&] {
    return static_cast<Answer*>(answer)->takeHeader({bytes, size * count}) ? size * count : std::size_t{0};
  });
}
std::size_t takeBytes(char* bytes, std::size_t size, std::size_t count, void* answer) {
  return withoutExceptions([&] {
    return static_cast<Answer*>(answer)->reader.take(bytes, size * count) ? size * count : std::size_t{0};
  });
}
// Anything but 0 makes curl stop with CURLE_ABORTED_BY_CALLBACK, which endFor counts as broken.
int watch(void* answer, curl_off_t, curl_off_t, curl_off_t, curl_off_t) {
  return !static_cast<Answer*>(answer)->reader.isWaiting();
}

// Tells apart that nobody was reached, that a connection broke, and what counts as failed. A time
// limit while connecting is among the broken ones, as curl has one code for all time limits.
AnswerEnd endFor(CURLcode result) {
  switch (result) {
    case CURLE_OK:
      return {AnswerEnd::complete, noErr};
    case CURLE_COULDNT_CONNECT:
    case CURLE_COULDNT_RESOLVE_HOST:
    case CURLE_COULDNT_RESOLVE_PROXY:
      return {AnswerEnd::nobodyThere, ioErr};
    case CURLE_ABORTED_BY_CALLBACK:
    case CURLE_GOT_NOTHING:
    case CURLE_HTTP2:
    case CURLE_HTTP2_STREAM:
    case CURLE_OPERATION_TIMEDOUT:
    case CURLE_PARTIAL_FILE:
    case CURLE_RECV_ERROR:
    case CURLE_SEND_ERROR:
    case CURLE_SSL_CONNECT_ERROR:
      return {AnswerEnd::broken, ioErr};
    case CURLE_OUT_OF_MEMORY:
      return {AnswerEnd::failed, memFullErr};
    case CURLE_URL_MALFORMAT:
      return {AnswerEnd::failed, paramErr};
    default:
      return {AnswerEnd::failed, ioErr};
  }
}

}  // namespace

HttpRequests::HttpRequests(const Route& route) : curl_((startCurl(), curl_easy_init())) {
  if (!curl_) return;
  // Curl must not use signals for its time limits, because requests run on several threads.
  curl_easy_setopt(curl_, CURLOPT_NOSIGNAL, 1L);
  curl_easy_setopt(curl_, CURLOPT_PROTOCOLS_STR, "http,https");
  curl_easy_setopt(curl_, CURLOPT_USERAGENT, "Kinemo");
  constexpr long secondsToConnect = 15;
  curl_easy_setopt(curl_, CURLOPT_CONNECTTIMEOUT, secondsToConnect);
  curl_easy_setopt(curl_, CURLOPT_BUFFERSIZE, 262144L);
  // Empty: none, whatever the environment says.
  curl_easy_setopt(curl_, CURLOPT_PROXY, route.proxy.c_str());
  // Otherwise a proxy's "200" for the tunnel would reach takeHeader and pass for the server's
  // answer.
  curl_easy_setopt(curl_, CURLOPT_SUPPRESS_CONNECT_HEADERS, 1L);
  // Some servers set a cookie with a redirection, and send nothing without it. None is read or kept.
  curl_easy_setopt(curl_, CURLOPT_COOKIEFILE, "");
  if (!route.credentials.empty()) curl_easy_setopt(curl_, CURLOPT_PROXYUSERPWD, route.credentials.c_str());
  curl_easy_setopt(curl_, CURLOPT_HEADERFUNCTION, &takeHeader);
  curl_easy_setopt(curl_, CURLOPT_WRITEFUNCTION, &takeBytes);
  curl_easy_setopt(curl_, CURLOPT_XFERINFOFUNCTION, &watch);
  // Without this curl never calls watch.
  curl_easy_setopt(curl_, CURLOPT_NOPROGRESS, 0L);
}
HttpRequests::~HttpRequests() { curl_easy_cleanup(curl_); }

AnswerEnd HttpRequests::ask(const std::string& url, std::int64_t start, std::int64_t end,
                            const std::vector<std::string>& headers, AnswerReader& reader) {
  if (!curl_) return {AnswerEnd::failed, memFullErr};
  curl_slist* lines = nullptr;
  for (const std::string& each : headers) lines = curl_slist_append(lines, each.c_str());
  // The end is exclusive here but inclusive in HTTP: 500 and 1000 give "500-999", and a negative
  // end gives "500-".
  const std::string range = std::to_string(start) + "-" + (end < 0 ? "" : std::to_string(end - 1));
  Answer answer{reader, {}};
  curl_easy_setopt(curl_, CURLOPT_URL, url.c_str());
  // NULL also removes the range of the request before.
  curl_easy_setopt(curl_, CURLOPT_RANGE, start > 0 || end >= 0 ? range.c_str() : nullptr);
  curl_easy_setopt(curl_, CURLOPT_HTTPHEADER, lines);
  curl_easy_setopt(curl_, CURLOPT_HEADERDATA, &answer);
  curl_easy_setopt(curl_, CURLOPT_WRITEDATA, &answer);
  curl_easy_setopt(curl_, CURLOPT_XFERINFODATA, &answer);
  const CURLcode result = curl_easy_perform(curl_);
  // Curl does not copy the list, so it has to last until the request is over.
  curl_slist_free_all(lines);
  // A proxy that refuses the way to a secure server does so again, and may count wrong passwords.
  constexpr long firstRefusal = 400, firstTrouble = 500;
  long way = 0;
  // Stays 0 when no proxy was asked for a tunnel. A 407 gives permErr, whatever curl's own result
  // is.
  curl_easy_getinfo(curl_, CURLINFO_HTTP_CONNECTCODE, &way);
  return way >= firstRefusal && way < firstTrouble ? AnswerEnd{AnswerEnd::failed, permErr} : endFor(result);
}

std::uint32_t HttpRequests::localAddress() const {
  const char* text = nullptr;
  in_addr address{};
  if (curl_easy_getinfo(curl_, CURLINFO_LOCAL_IP, &text) != CURLE_OK || !text ||
      inet_pton(AF_INET, text, &address) != 1)
    return 0;
  return ntohl(address.s_addr);
}
