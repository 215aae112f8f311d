// The addresses of queries to the update server.
#include <string>

#include "foundation/preferences.h"
#include "host/drop_error.h"
#include "host/handle_contents.h"
#include "host/system.h"
#include "update/installing/install_package.h"
#include "update/log.h"
#include "update/preference_atoms.h"
#include "update/texts.h"

namespace {

constexpr std::int16_t serverResource = -19100, languageResource = -19099;

// Whoever distributes the library through a channel of its own writes the channel's name behind these.
constexpr std::string_view channelParameters[] = {"&train=", "&chum="};

// What the installer has left for the server, escaped; empty when there is none.
std::string preferenceParameter(KMAtomType type, std::string_view name) {
  const PreferenceAtoms preference(type);
  const KMAtom atom = preference.atom();
  const OwnedHandle data(QRMemNewHandle(0));
  if (!atom || !data || KMCopyAtomDataToHandle_priv(preference.container(), atom, data) != noErr) return {};
  return std::string(name) + percentEncoded(bytesIn(data));
}

std::string systemParameters() {
  std::string text;
  std::uint32_t version = 0, compatibility = 0;
  if (Gestalt('sysv', &version) != noErr || version == 0) return text;
  if (Gestalt('bbox', &compatibility) == noErr && compatibility & 1) version += 0x40000;
  return "&osvers=" + hexadecimal(version);
}

std::string kindParameter(OSType kind, std::string_view data) {
  const char letters[] = {static_cast<char>(kind >> 24), static_cast<char>(kind >> 16),
                          static_cast<char>(kind >> 8), static_cast<char>(kind)};
  const std::string name = "&" + std::string(letters, sizeof letters) + "=";
  switch (kind) {
    case 'url ':
      return {};
    case 'srch':
      return "&styp=" + percentEncoded(data.substr(0, 4)) +
             "&sstr=" + percentEncoded(data.size() > 4 ? data.substr(4) : std::string_view());
    case 'list':
    case 'news':
      return name + std::string(data);
    case 'thng':
      return name + percentEncoded(data.substr(0, 8));
    default:
      return name + percentEncoded(data);
  }
}

OSErr buildURL(OSType kind, Handle data, Handle* url) {
  std::string text;
  if (kind == 'url ') {
    text = bytesIn(data);
  } else {
    text = libraryText('url ', serverResource);
    while (!text.empty() && (text.back() == '\0' || text.back() == '\n')) text.pop_back();
    if (!isSafeServer(text)) {
      UpdateLogFilePrintf("\tgetKinemoDetachedResource FAILED (%d)\n", resNotFound);
      return resNotFound;
    }
    UpdateLogFilePrintf("\tBase CGI URL: (%S)\n", text.c_str());
  }
  // The vendor may have chosen an address that has a query already.
  text += text.find('?') == text.npos ? '?' : '&';
  text += "os=haldenos";
  for (const std::string_view parameter : channelParameters) {
    if (parameter.back() != '=') text += parameter;
  }
  std::uint32_t version = 0;
  if (Gestalt('kmim', &version) == noErr) text += "&kmvers=" + hexadecimal(version);
  const std::string language = libraryText('url ', languageResource);
  if (language.empty()) {
    UpdateLogFilePrintf("\taddSomethingToURL FAILED (%d)\n", resNotFound);
    return resNotFound;
  }
  text += "&lang=" + language.substr(0, 2);
  text += systemParameters();
  text += preferenceParameter('inix', "&inix=");
  if (const std::string once = preferenceParameter('inio', "&inio="); !once.empty()) {
    text += once;
    dropError("the server is told once more", SetKinemoPreference_priv('inio', nullptr));
  }
  text += kindParameter(kind, bytesIn(data));
  const OSErr error = makeTextHandle(text, url);
  if (error == noErr) {
    UpdateLogFilePrintf("\tFull CGI URL: (%H)\n", *url);
  } else {
    UpdateLogFilePrintf("\taddSomethingToURL FAILED (%d)\n", error);
  }
  return error;
}

}  // namespace

bool isSafeServer(std::string_view url) {
  const std::string_view secure = "https://", plain = "http://";
  if (equalsIgnoringCase(url.substr(0, secure.size()), secure)) return url.size() > secure.size();
  if (!equalsIgnoringCase(url.substr(0, plain.size()), plain)) return false;
  const std::string_view server =
      url.substr(plain.size(), url.find_first_of("/?#\\", plain.size()) - plain.size());
  const std::string_view name =
      server.starts_with('[') ? server.substr(0, server.find(']') + 1) : server.substr(0, server.find(':'));
  return server.find('@') == server.npos && (name == "127.0.0.1" || name == "[::1]" || name == "localhost");
}

OSErr KMInstallGetURL(OSType kind, Handle data, Handle* url) {
  return withoutExceptions([&] { return buildURL(kind, data, url); });
}
