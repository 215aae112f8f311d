/*
 * Matches a four-character code with the ways the storage formats spell the same key. Lookups by a
 * column go over gCommonKeys, lookups by a written name through commonKeyNamed, and a miss in
 * either ends in the code 0.
 */
#include "metadata/common_keys.h"

namespace {

// A code has a meaning only together with its column: "\251wrt" is 'auth' in the third one, but
// 'wrtr' in the fourth.
constexpr CommonKey table[] = {
    {'auth', "velmar.kinemo.author", "\251wrt"_code, "\251aut"_code},
    {'cmmt', "velmar.kinemo.comment", "\251cmt"_code, "\251cmt"_code},
    {'cprt', "velmar.kinemo.copyright", 'cprt', "\251cpy"_code},
    {'name', "velmar.kinemo.displayname", "\251nam"_code, "\251nam"_code, "title"},
    {'arts', "velmar.kinemo.artist", "\251ART"_code, "\251ART"_code},
    {'albm', "velmar.kinemo.album", "\251alb"_code, "\251alb"_code},
    {'artw', "velmar.kinemo.artwork", 'covr', 0},
    {'dtor', "velmar.kinemo.director", 0, "\251dir"_code},
    {'info', "velmar.kinemo.information", 0, "\251inf"_code},
    {'keyw', "velmar.kinemo.keywords", 0, "\251key"_code},
    {'prod', "velmar.kinemo.producer", 0, "\251prd"_code},
    {'desc', "velmar.kinemo.description", 0, "\251des"_code},
    {'soft', "velmar.kinemo.software", 0, "\251swr"_code, "encoder"},
    {'cdat', "velmar.kinemo.creationdate", 0, 0, "date"},
    {'year', "velmar.kinemo.year", 0, 0},
    {'chap', {}, 0, "\251chp"_code},
    {'comp', {}, 0, "\251com"_code, "composer"},
    {'genr', {}, 0, "\251gen"_code, "genre"},
    {'orif', {}, 0, "\251fmt"_code},
    {'oris', {}, 0, "\251src"_code},
    {'perf', {}, 0, "\251prf"_code, "performer"},
    {'wrtr', {}, 0, "\251wrt"_code},
};

// Without a dot, rfind gives npos, which wraps to 0 when 1 is added, so the whole name comes back.
std::string_view lastWord(std::string_view name) { return name.substr(name.rfind('.') + 1); }

// Names without a domain are nobody's own: "title" is one whoever wrote it, "org.example.reel.title" is not.
bool isNameOf(const CommonKey& key, std::string_view name) {
  if (name.find('.') != name.npos) return name == key.metaData;
  // Both "displayname" and "title" lead to 'name'. An empty name would equal the missing other
  // word of the first row and answer 'auth'.
  return !name.empty() && (name == lastWord(key.metaData) || name == key.otherWord);
}

}  // namespace

const std::span<const CommonKey> gCommonKeys = table;

std::string_view plainWordOf(const CommonKey& key) {
  // 'soft' gives "encoder", 'auth' gives "author", and 'chap', which has neither word, gives an
  // empty text.
  return key.otherWord.empty() ? lastWord(key.metaData) : key.otherWord;
}

OSType commonKeyNamed(std::string_view name) {
  const auto row = std::ranges::find_if(table, [&](const CommonKey& key) { return isNameOf(key, name); });
  return row == std::end(table) ? 0 : row->code;
}
