// Reads the movies that a reference movie lists, and what each of them asks for.
#include <algorithm>
#include <cstring>
#include <memory>
#include <string>
#include <string_view>

#include "editing/content_ratings.h"
#include "editing/reference_movies/choices.h"
#include "host/components.h"
#include "host/system.h"
#include "kinemo/error_numbers.h"
#include "kinemo/errors.h"
#include "moviefile/atoms/reading.h"

namespace {

// The whole atom is in memory from the start, so a reader that asks for more has met a size that
// reaches beyond the end.
OSErr noMoreBytes(PublicMovieReadState*, std::uint32_t) { return badMovieAtom; }
// Nothing in the list may stand for what is elsewhere.
OSErr refuse(PublicMovieReadState*, Word) { return badMovieAtom; }

// An atom whose data is one record.
template <typename Record, void (*use)(MovieChoice&, const Record&)>
OSErr read(PublicMovieReadState* state, Word choice) {
  Record record;
  const OSErr error = readRecord(state, &record);
  // The choice is touched only after the whole record has been read. As the function is a template
  // argument, each instance has the plain signature that an AtomListEntry takes.
  if (error == noErr) use(*choice.to<MovieChoice*>(), record);
  return error;
}

struct SystemCheck {
  Big<std::uint32_t> flags;
  Big<OSType> selector;
  Big<std::uint32_t> value, mask;
  Big<std::uint16_t> kind;
};
// Kind 0 wants an answer of at least value; kind 1 wants the bits under mask to equal value, so
// with mask 6 and value 2 the answer 11 passes. Any other kind, or a selector that Gestalt doesn't
// know, rules the movie out. A choice may have several checks, and &= lets no later one undo a
// failure.
void checkSystem(MovieChoice& choice, const SystemCheck& check) {
  enum { isAtLeast, hasBits };
  std::uint32_t answer = 0;
  const bool isKnown = Gestalt(check.selector, &answer) == noErr;
  const bool passes = check.kind == isAtLeast ? check.value <= answer
                      : check.kind == hasBits ? (answer & check.mask) == check.value
                                              : false;
  choice.isUsable &= isKnown && passes;
}

struct ComponentCheck {
  Big<std::uint32_t> flags;
  Big<OSType> type, subtype, manufacturer;
  Big<std::uint32_t> componentFlags, flagsMask, version;
};
// The search starts from the beginning and only its first match is looked at, so the version asked
// for must be that component's. Version 0 asks for none in particular.
void checkComponent(MovieChoice& choice, const ComponentCheck& check) {
  const ComponentDescription wanted{check.type, check.subtype, check.manufacturer, check.componentFlags,
                                    check.flagsMask};
  const Component found = FindNextComponent(nullptr, &wanted);
  choice.isUsable &= found && (check.version == 0 || GetComponentVersion(found) >= check.version);
}

struct Rate {
  Big<std::uint32_t> flags, dataRate;
};
struct Quality {
  Big<std::int32_t> quality;
};
struct Language {
  Big<std::uint32_t> flags;
  Big<std::int16_t> language;
};
struct ComputerSpeed {
  Big<std::uint32_t> flags;
  Big<std::uint16_t> rating;
};
struct ContentRating {
  Big<std::uint32_t> flags, categories;
  Big<std::uint16_t> level;
};
void setRate(MovieChoice& choice, const Rate& stored) { choice.dataRate = stored.dataRate; }
void setQuality(MovieChoice& choice, const Quality& stored) { choice.quality = stored.quality; }
void setLanguage(MovieChoice& choice, const Language& stored) { choice.language = stored.language; }
void setComputerSpeed(MovieChoice& choice, const ComputerSpeed& stored) {
  choice.computerSpeed = stored.rating;
}
// Ruled out when the level is above the user's highest, or when one category is among the excluded
// ones: level 3 fails against a highest of 2. What passes is kept for isBetter, which uses it to
// settle ties.
void setContentRating(MovieChoice& choice, const ContentRating& stored) {
  std::uint16_t highest = 0, excluded = 0;
  getContentRatingsPref(&highest, &excluded);
  if (stored.level > highest || stored.categories & excluded) {
    choice.isUsable = false;
  } else {
    choice.contentRating = stored.level;
    choice.contentCategories = static_cast<std::uint16_t>(stored.categories);
  }
}

// People write addresses with blanks and letters beyond ASCII, for which URLs have codes.
std::string plainAddress(std::string_view address) {
  // The first sixteen are for writing a code; the small letters behind them only serve to
  // recognize one.
  constexpr std::string_view digits = "0123456789ABCDEFabcdef";
  std::string plain;
  for (std::size_t i = 0; i < address.size(); ++i) {
    const auto byte = static_cast<std::uint8_t>(address[i]);
    // At the last character i + 1 equals the size, which substr allows: the code is then empty,
    // and a lone % there is not taken for one.
    const std::string_view code = address.substr(i + 1, 2);
    const bool isCode = code.size() == 2 && code.find_first_not_of(digits) == code.npos;
    const bool isPlain = byte > ' ' && byte < 0x7F && !std::strchr("\"<>\\^`{|}", address[i]);
    // A % stays only before two hexadecimal digits, so that existing codes aren't coded twice: "a
    // b%20c%zz" becomes "a%20b%20c%25zz".
    if (isPlain && (byte != '%' || isCode)) {
      plain += address[i];
    } else {
      plain += {'%', digits[byte >> 4], digits[byte & 15]};
    }
  }
  return plain;
}

// Keeps the data reference as read, except for a URL, whose text is rewritten with codes and a
// closing zero. Once this succeeds, dataRef holds a whole head and as many bytes as the head says,
// on which head() and urlOf rely.
OSErr readDataRef(PublicMovieReadState* state, Word refCon) {
  MovieChoice& choice = *refCon.to<MovieChoice*>();
  if (const OSErr error = GetHandleAtom_priv(state, choice.dataRef.out())) return error;
  constexpr Size headSize = sizeof(MovieChoice::Head);
  const Size size = choice.dataRef ? QRMemGetHandleSize(choice.dataRef) : 0;
  // The length is compared first, because head() copies twelve bytes unasked. A handle of 40 bytes
  // leaves room for a size of at most 28.
  if (size < headSize || choice.head().size > static_cast<std::uint32_t>(size - headSize))
    return badMovieAtom;
  MovieChoice::Head head = choice.head();
  if (head.type != 'url ') return noErr;
  // This view points into the handle itself, so everything needed from it must be copied into
  // reference before the handle is written again below.
  const std::string_view stored(*Handle{choice.dataRef} + headSize, head.size);
  const std::string_view address = stored.substr(0, stored.find('\0'));
  // Everybody else relies on the zero behind a URL.
  std::string reference = plainAddress(address) + '\0';
  // What followed the zero is kept behind the new one. Without a zero the address is all there
  // was, and the data grows by the one added.
  if (address.size() < stored.size()) reference += stored.substr(address.size() + 1);
  // Taken before the head is put in front, since the size counts only the data behind it.
  head.size = static_cast<std::uint32_t>(reference.size());
  reference.insert(0, reinterpret_cast<const char*>(&head), sizeof head);
  return QRMemPtrToXHand(reference.data(), choice.dataRef, static_cast<Size>(reference.size()));
}

OSErr readNetworkStatuses(PublicMovieReadState* state, Word refCon) {
  struct {
    Big<std::uint32_t> flags, count;
  } head;
  OwnedHandle data;
  if (const OSErr error = GetHandleAtom_priv(state, data.out())) return error;
  const std::size_t size = data ? static_cast<std::size_t>(QRMemGetHandleSize(data)) : 0;
  if (size < sizeof head) return badMovieAtom;
  std::memcpy(&head, *Handle{data}, sizeof head);
  // Dividing keeps a huge count from overflowing, and comes before any memory is taken for it: 20
  // bytes leave 12 behind the head, so at most 3 statuses.
  if (head.count > (size - sizeof head) / sizeof(std::int32_t)) return badMovieAtom;
  std::vector<Big<std::int32_t>> statuses(head.count);
  if (!statuses.empty()) {
    std::memcpy(statuses.data(), *Handle{data} + sizeof head, statuses.size() * sizeof statuses[0]);
  }
  // A count of 0 stores an empty list, which is not the same as none: leaveOutByNetwork finds no
  // status in it and drops the movie once the status is known.
  refCon.to<MovieChoice*>()->networkStatuses = std::move(statuses);
  return noErr;
}

// Called for each 'rmda'. The parts point at the local choice, so it is moved into the list only
// after all of them have been read. A choice that failed a check is added as well, and is left out
// when sorting.
OSErr readChoice(PublicMovieReadState* state, Word refCon) {
  MovieChoice choice;
  AtomListEntry parts[] = {
      {'rdrf', atomIsSingle | atomIsRequired, readDataRef, &choice},
      {'rmvc', 0, read<SystemCheck, checkSystem>, &choice},
      {'rmdr', atomIsSingle, read<Rate, setRate>, &choice},
      {'rmcd', 0, read<ComponentCheck, checkComponent>, &choice},
      {'rmqu', atomIsSingle, read<Quality, setQuality>, &choice},
      {'rmla', atomIsSingle, read<Language, setLanguage>, &choice},
      {'rmcs', atomIsSingle, read<ComputerSpeed, setComputerSpeed>, &choice},
      {'rmcr', atomIsSingle, read<ContentRating, setContentRating>, &choice},
      {'rnet', atomIsSingle, readNetworkStatuses, &choice},
      {'alis', 0, refuse, {}},
  };
  if (const OSErr error = GetAtomList_priv(state, std::size(parts), parts)) return error;
  // Later code reads the head of each choice in the list without asking whether there is a data
  // reference.
  if (!choice.dataRef) return badMovieAtom;
  refCon.to<MovieChoices*>()->all.push_back(std::move(choice));
  return noErr;
}

}  // namespace

// Needs a dataRef of at least twelve bytes. Copies them, so the result stays good when the handle
// moves or is rewritten.
MovieChoice::Head MovieChoice::head() const {
  Head head;
  std::memcpy(&head, *Handle{dataRef}, sizeof head);
  return head;
}

OSErr kmParseReferenceAtom(Handle atom, MovieChoiceList* list) {
  // Cleared before anything can fail, so that a caller may dispose of the list after any error.
  if (list) *list = nullptr;
  if (!atom || !list) return paramErr;
  AtomHead head;
  const Size size = QRMemGetHandleSize(atom);
  if (size < Size{sizeof head}) return noMovieFound;
  std::memcpy(&head, *atom, sizeof head);
  // What isn't an 'rmra' atom at all answers noMovieFound; one with bad contents answers
  // badMovieAtom.
  if (head.size < sizeof head || head.type != 'rmra') return noMovieFound;

  PublicMovieReadState state{};
  state.buffer = atom;
  state.dataEnd = static_cast<std::uint32_t>(size);
  state.fillProc = noMoreBytes;
  // Frees the choices read so far when a later one fails; the caller owns the list only after
  // release.
  auto choices = std::make_unique<MovieChoices>();
  AtomListEntry parts[] = {{'rmda', atomIsRequired, readChoice, choices.get()}, {'alis', 0, refuse, {}}};
  const OSErr error = GetAtomList_priv(&state, std::size(parts), parts);
  if (error != noErr) return error;
  // In kmSortReferenceMoviesWithSpeed the earlier of two equal choices stays ahead, so the later
  // one in the file wins a tie.
  std::reverse(choices->all.begin(), choices->all.end());
  *list = choices.release();
  return noErr;
}

void kmDisposeMovieChoiceList(MovieChoiceList list) { delete list; }
