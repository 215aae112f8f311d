/*
 * Reads and writes "key=value" texts in a movie's user data. Both entry points walk the items with
 * find, which parses each one and lets the caller's test decide on its key. Reading accepts a key
 * that merely begins with the wanted one, writing needs the same length too. A new text is checked
 * by parsing it again before it is stored.
 */
#include "objectmodel/movies/plug_in_settings.h"

#include <algorithm>

#include "host/handle_contents.h"
#include "host/memory.h"
#include "kinemo/errors.h"
#include "metadata/user_data.h"

namespace {

constexpr OSType settingType = 'plug';

// Both are views into the parsed text and are valid only as long as it is; find copies the value
// before its handle goes.
struct Setting {
  std::string_view key, value;
};

std::string_view from(std::string_view text, std::string_view skipped) {
  // When nothing but skipped characters is left, the search gives npos; the limit turns that into
  // an empty rest, where substr would throw.
  return text.substr(std::min(text.find_first_not_of(skipped), text.size()));
}

// The text ` autoplay = "true" ` gives the key `autoplay` and the value `true`. Without an equals
// sign the value stays empty.
Setting parse(std::string_view text) {
  text = from(text, " \t\r\n");
  const std::size_t keyLength = std::min(text.find_first_of("= "), text.size());
  Setting setting{text.substr(0, keyLength), {}};
  text = from(text.substr(keyLength), " ");
  if (text.empty() || text[0] != '=') return setting;
  text = from(text.substr(1), " \t\r\n");
  // For a text without other characters npos + 1 is 0, which leaves it empty.
  text = text.substr(0, text.find_last_not_of(" \t") + 1);
  // The length is tested so that a lone quote is not taken for both ends.
  const bool isQuoted = text.size() >= 2 && (text[0] == '"' || text[0] == '\'') && text.back() == text[0];
  setting.value = isQuoted ? text.substr(1, text.size() - 2) : text;
  return setting;
}

bool beginsWith(std::string_view text, std::string_view start) {
  const auto lower = [](char c) { return c >= 'A' && c <= 'Z' ? static_cast<char>(c + 32) : c; };
  // The length goes first, because std::equal reads as many characters of `text` as `start` has.
  return text.size() >= start.size() && std::equal(start.begin(), start.end(), text.begin(),
                                                   [&](char a, char b) { return lower(a) == lower(b); });
}

// The first item whose key `matches`. `index` receives 0 when there is none.
template <typename Matches>
OSErr find(UserData userData, Matches matches, std::string* value, std::int32_t* index) {
  *index = 0;
  const OwnedHandle text(QRMemNewEmptyHandle());
  if (!text) return memFullErr;
  const std::int32_t count = CountUserDataType_priv(userData, settingType);
  // Items count from 1, which leaves 0 free for "none".
  for (std::int32_t i = 1; i <= count; ++i) {
    if (const OSErr error = GetUserData_priv(userData, text, settingType, i); error != noErr) return error;
    const Setting setting = parse(bytesIn(text));
    if (setting.key.empty() || !matches(setting.key)) continue;
    if (value) *value = setting.value;
    *index = i;
    break;
  }
  return noErr;
}

}  // namespace

OSErr GetPluginUserDataItem(Movie movie, std::string_view key, std::string* value) {
  value->clear();
  UserData userData = GetMovieUserData_priv(movie);
  std::int32_t index = 0;
  return userData ? find(
                        userData, [&](std::string_view k) { return beginsWith(k, key); }, value, &index)
                  : paramErr;
}

OSErr SetPluginUserDataItem(Movie movie, std::string_view key, std::string_view value) {
  UserData userData = GetMovieUserData_priv(movie);
  if (!userData) return memFullErr;
  std::int32_t index = 0;
  // Only a setting of the same name is replaced, not a longer one.
  const auto isSame = [&](std::string_view k) { return k.size() == key.size() && beginsWith(k, key); };
  OSErr error = find(userData, isSame, nullptr, &index);
  if (error != noErr) return error;
  std::string text = std::string(key) + "=" + std::string(value);
  // Quotes and blanks around a value do not count, unless there are quotes around them.
  if (parse(text).value != value) text = std::string(key) + "=\"" + std::string(value) + "\"";
  OwnedHandle item;
  error = QRMemPtrToHand(text.data(), item.out(), static_cast<Size>(text.size()));
  // The new item goes behind the others, so `index` still points at the old one: with three items
  // and a match at 2, the new one is the fourth and 2 is removed.
  if (error == noErr) error = AddUserData_priv(userData, item, settingType);
  // The old one stays when there is no memory for the new one, which comes last.
  return error == noErr && index > 0 ? RemoveUserData_priv(userData, settingType, index) : error;
}
