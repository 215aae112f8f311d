/*
 * Decides from the head of an answer what to do: take the bytes, use what was kept, ask elsewhere
 * or later, or give up with an error. meaningOf sorts by status and leaves errors to failed and
 * redirections to redirected. Where some of the data is there already, isSameData must agree
 * before more is taken. Nothing is sent or remembered here; the caller carries out the result and
 * puts what it learns into the next KnownData.
 */
#include "answer_meaning.h"

#include <curl/curl.h>

#include <algorithm>
#include <ctime>
#include <memory>

#include "host/plain_locale.h"
#include "kinemo/error_numbers.h"

namespace {

enum : int {
  partialContent = 206,
  firstRedirection = 300,
  notModified = 304,
  firstError = 400,
  unauthorized = 401,
  forbidden = 403,
  notFound = 404,
  proxyAuthenticationRequired = 407,
  gone = 410,
  rangeNotSatisfiable = 416,
  tooManyRequests = 429,
  badGateway = 502,
  gatewayTimeout = 504
};

AnswerMeaning refuse(OSErr error) { return {AnswerMeaning::refuse, 0, {}, error}; }

bool isSecure(const std::string& url) { return beginsWithoutCase(url, "https:"); }

// A redirection often names only a path.
std::string resolved(const std::string& address, const std::string& base) {
  // The base is set first, and libcurl then resolves the second address against it: from
  // /films/list, "one" leads to /films/one and "/one" to /one. Empty when either cannot be read.
  const std::unique_ptr<CURLU, decltype(&curl_url_cleanup)> url(curl_url(), curl_url_cleanup);
  char* text = nullptr;
  if (!url || curl_url_set(url.get(), CURLUPART_URL, base.c_str(), 0) != CURLUE_OK ||
      curl_url_set(url.get(), CURLUPART_URL, address.c_str(), CURLU_ALLOW_SPACE) != CURLUE_OK ||
      curl_url_get(url.get(), CURLUPART_URL, &text, 0) != CURLUE_OK)
    return {};
  const std::string whole = text;
  curl_free(text);
  return whole;
}

struct Site {
  explicit Site(const std::string& address) {
    const std::unique_ptr<CURLU, decltype(&curl_url_cleanup)> url(curl_url(), curl_url_cleanup);
    if (!url || curl_url_set(url.get(), CURLUPART_URL, address.c_str(), CURLU_ALLOW_SPACE) != CURLUE_OK)
      return;
    const auto get = [&](CURLUPart part, std::string* value) {
      char* text = nullptr;
      // With the default port filled in, an address that names port 443 and one that leaves it out
      // compare equal for https. An address that cannot be read leaves the host empty, which
      // isSameSite takes for a different site.
      if (curl_url_get(url.get(), part, &text, CURLU_DEFAULT_PORT) != CURLUE_OK) return;
      *value = text;
      curl_free(text);
    };
    get(CURLUPART_HOST, &host);
    get(CURLUPART_PORT, &port);
  }
  std::string host, port;
};
// Many servers send everybody on to their safe addresses.
bool isSameSite(const std::string& from, const std::string& to) {
  const Site a(from), b(to);
  // Only the step from port 80 to 443 with https may change the port. From 8080 to 443 counts as
  // another site.
  const bool isMadeSafe = a.port == "80" && b.port == "443" && isSecure(to);
  return !a.host.empty() && isSameWithoutCase(a.host, b.host) && (a.port == b.port || isMadeSafe);
}

AnswerMeaning redirected(const AnswerHead& head, const KnownData& known) {
  const std::string& from = known.url;
  const std::string to = head.address.empty() ? "" : resolved(head.address, from);
  if (to.empty() || (!isSecure(to) && !beginsWithoutCase(to, "http:"))) return refuse(ioErr);
  // What was asked for safely is never fetched from where others can change it.
  if (isSecure(from) && !isSecure(to)) return refuse(permErr);
  if (known.staysOnSite && !isSameSite(from, to)) return refuse(refusedByPolicy);
  return {AnswerMeaning::askThere, 0, to, noErr};
}

AnswerMeaning failed(const AnswerHead& head, const KnownData& known) {
  const int status = head.status;
  // With 5000 bytes there, the request begins at 5000; a server whose data has just 5000 has
  // nothing to send and answers 416.
  if (status == rangeNotSatisfiable && known.start > 0 && head.fullSize == known.start)
    return {AnswerMeaning::allIsThere};
  const bool isGone = status == notFound || status == gone;
  const bool isForbidden =
      (status >= unauthorized && status <= forbidden) || status == proxyAuthenticationRequired;
  // Some redirections lead to addresses that hold for a while only.
  if ((isGone || isForbidden) && known.start > 0 && known.url != known.firstURL)
    return {AnswerMeaning::askThere, 0, known.firstURL, noErr};
  if (isGone) return refuse(fnfErr);
  if (isForbidden) return refuse(permErr);
  const bool isBusy = (status >= badGateway && status <= gatewayTimeout) || status == tooManyRequests;
  if (isBusy) return {AnswerMeaning::askLater, 0, {}, ioErr};
  return refuse(ioErr);
}

// Whether the answer is about the data of which a part is there. A date says little by itself.
bool isSameData(const AnswerHead& head, const KnownData& known) {
  const std::string validator = validatorOf(head);
  const std::int64_t size = sizeOf(head);
  const bool hasSameSize = size == known.size;
  // Without a validator the size alone must decide.
  if (known.isCompared && known.validator.empty()) return hasSameSize;
  // The data may have grown, so a larger size passes, but only as a part; the bytes themselves are
  // compared later.
  if (known.isCompared) return head.status == partialContent && size >= known.size;
  // What a part leaves out does not count against it, but what it states must fit: with 5000
  // known, a full size of 6000 is other data.
  if (head.status == partialContent)  // it may leave out what is as before
    return (validator.empty() || validator == known.validator) && (size < 0 || known.size < 0 || hasSameSize);
  // A full answer must name its validator. An equal tag is enough; an equal date needs the same
  // size too.
  return !validator.empty() && validator == known.validator && (!head.tag.empty() || hasSameSize);
}

}  // namespace

std::string validatorOf(const AnswerHead& head) { return head.tag.empty() ? head.date : head.tag; }
std::string ifStillTheSame(const std::string& validator) {
  // A tag begins with a quotation mark and a date does not, which selects the header. The
  // validator must not be empty.
  return (validator.front() == '"' ? "If-None-Match: " : "If-Modified-Since: ") + validator;
}
std::int64_t ageOf(const AnswerHead& head) {
  // Both dates come from the answer, so the clock of this computer does not matter. One that
  // cannot be read gives -1, and one later than the answer's own counts as 0.
  const time_t written = curl_getdate(head.date.c_str(), nullptr),
               now = curl_getdate(head.now.c_str(), nullptr);
  return written < 0 || now < 0 ? -1 : std::max<std::int64_t>(now - written, 0);
}
std::int64_t sizeOf(const AnswerHead& head) {
  return head.status == partialContent ? head.fullSize : head.length;
}

AnswerMeaning meaningOf(const AnswerHead& head, const KnownData& known) {
  if (head.status >= firstError) return failed(head, known);
  if (head.status == notModified) {
    // A 304 brings no data, so it helps only if something kept was asked about and nothing is
    // being continued.
    const bool wasAsked = known.isKept && known.start == 0;
    return wasAsked ? AnswerMeaning{AnswerMeaning::useKept} : refuse(ioErr);
  }
  if (head.status >= firstRedirection) return redirected(head, known);
  if (head.isPacked) return refuse(ioErr);  // nobody here could read it
  const bool isPart = head.status == partialContent;
  // Bytes from another place than the one asked for would end up in the wrong position.
  if (isPart && head.rangeStart != known.start) return refuse(ioErr);
  if ((known.start > 0 || known.parts == Parts::allOrNothing) && !isSameData(head, known))
    return refuse(ioErr);  // it has changed meanwhile
  // A server that ignores the range sends everything: asked from 5000, it answers from 0, and the
  // bytes belong there.
  return {AnswerMeaning::take, isPart ? known.start : 0};
}
