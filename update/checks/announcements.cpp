#include "update/checks/announcements.h"

#include <algorithm>
#include <cstring>
#include <optional>
#include <vector>

#include "host/components.h"
#include "host/files.h"
#include "host/mirel/owned.h"
#include "host/mirel/string.h"
#include "host/pascal_text.h"
#include "host/system.h"
#include "host/text.h"
#include "kinemo/calls/xml_parser.h"
#include "kinemo/xml_document.h"
#include "moviefile/folders.h"
#include "update/links.h"
#include "update/log.h"
#include "update/packages/package_list.h"
#include "update/texts.h"

namespace {

enum Kind { gestalt, fileVersion, componentVersion };
constexpr const char* operators[] = {"EQ", "NE", "LT", "LE", "GT", "GE"};

struct AnnouncementCondition {
  Kind kind;
  OSType selector = 0;
  std::string fileName;
  OSType location = 0;
  OSType type = 0, subtype = 0, manufacturer = 0;
  std::optional<std::uint32_t> mask, value;
  std::size_t comparison = 0;  // in `operators`
  bool isMetWithout = false;   // when there is nothing to compare with
};

struct AnnouncementMessage {
  std::u16string firstButton, secondButton, text;
  std::string link;
  bool hasLink = false;
};

struct Announcement {
  std::vector<AnnouncementCondition> conditions;
  AnnouncementMessage message;
};

struct AnnouncementParseState {
  std::uint32_t checkID = 0;
  std::optional<Announcement> current;
  int counter = 0;
  bool isInConditions = false, isFound = false;
};

OSType codeOf(const char* value) {
  Big<OSType> code = 0;
  const std::string decoded = percentDecoded(value);
  std::memcpy(&code, decoded.data(), std::min(decoded.size(), sizeof code));
  return code;
}

void readAttribute(AnnouncementCondition* condition, std::string_view name, const char* value) {
  if (name == "selector") condition->selector = codeOf(value);
  if (name == "name") condition->fileName = percentDecoded(value).substr(0, 255);
  if (name == "location") condition->location = codeOf(value);
  if (name == "type") condition->type = codeOf(value);
  if (name == "subtype") condition->subtype = codeOf(value);
  if (name == "manufacturer") condition->manufacturer = codeOf(value);
  if (name == "mask") condition->mask = numberFromHexadecimal(value);
  if (name == "value") condition->value = numberFromHexadecimal(value);
  if (name == "op") {
    const auto* const found = std::find_if(std::begin(operators), std::end(operators),
                                           [&](const char* each) { return equalsIgnoringCase(each, value); });
    condition->comparison = found == std::end(operators) ? 0 : static_cast<std::size_t>(found - operators);
  }
  if (name == "default") {
    const std::string_view text = value;
    if (text == "true" || text == "false") condition->isMetWithout = text == "true";
  }
}

void readAttribute(AnnouncementMessage* message, std::string_view name, const char* value) {
  if (name == "text") message->text = textForDialog(value);
  if (name == "ok") message->firstButton = textForDialog(value);
  if (name == "cancel") message->secondButton = textForDialog(value);
  if (name == "url_link") {
    message->link = value;
    message->hasLink = true;
  }
}

template <typename Target>
void readAttributes(Target* target, const char** attributes) {
  for (; attributes && attributes[0]; attributes += 2) readAttribute(target, attributes[0], attributes[1]);
}

// --- Conditions

std::optional<std::uint32_t> measureFile(const AnnouncementCondition& condition) {
  std::int16_t volume = 0;
  std::int32_t folder = 0;
  const OSErr error = KMFindFolder_priv(onSystemDisk, condition.location, false, &volume, &folder);
  if (error != noErr) {
    UpdateLogFilePrintf("\t\t\tKMFindFolder - '%O' FAILED (%d)\n", condition.location, error);
    return {};
  }
  Str255 name;
  FSSpec file;
  std::uint32_t version = 0;
  copyText(condition.fileName, name);
  if (FSMakeFSSpec(volume, folder, name, &file) != noErr || getFileVersion(file, &version) != noErr)
    return {};
  return version;
}

std::optional<std::uint32_t> measureComponent(const AnnouncementCondition& condition) {
  const ComponentDescription wanted{condition.type, condition.subtype, condition.manufacturer, 0, 0};
  const Component component = FindNextComponent(nullptr, &wanted);
  OwnedInstance instance;
  if (!component || OpenAComponent(component, instance.out()) != noErr) return {};
  return GetComponentVersion(instance);
}

std::optional<std::uint32_t> measure(const AnnouncementCondition& condition) {
  if (condition.kind == fileVersion) return measureFile(condition);
  if (condition.kind == componentVersion) return measureComponent(condition);
  std::uint32_t value = 0;
  return Gestalt(condition.selector, &value) == noErr ? std::optional(value) : std::nullopt;
}

bool compare(std::uint32_t a, std::size_t comparison, std::uint32_t b) {
  const bool answers[] = {a == b, a != b, a<b, a <= b, a> b, a >= b};
  return answers[comparison];
}

void logCondition(const AnnouncementCondition& condition, const std::optional<std::uint32_t>& measured,
                  bool isMet) {
  if (condition.kind == gestalt) {
    UpdateLogFilePrintf("\t\tGestalt '%O' ", condition.selector);
  } else if (condition.kind == fileVersion) {
    UpdateLogFilePrintf("\t\tFile '%s' in '%O' ", condition.fileName.c_str(), condition.location);
  } else {
    UpdateLogFilePrintf("\t\tComponent '%O'/'%O'/'%O' ", condition.type, condition.subtype,
                        condition.manufacturer);
  }
  if (!measured) {
    UpdateLogFilePrintf("does not exist ");
  } else if (condition.value) {
    UpdateLogFilePrintf("0x%lx ", *measured);
    if (condition.mask) UpdateLogFilePrintf("& 0x%lx ", *condition.mask);
    UpdateLogFilePrintf("%s 0x%lx ", operators[condition.comparison], *condition.value);
  } else {
    UpdateLogFilePrintf("exists ");
  }
  UpdateLogFilePrintf(isMet ? "-> PASSED " : "-> FAILED ");
  UpdateLogFilePrintf(measured ? "\n" : "(default)\n");
}

bool valueShouldAnnounce(const AnnouncementCondition& condition) {
  const std::optional<std::uint32_t> measured = measure(condition);
  const bool isMet = !measured          ? condition.isMetWithout
                     : !condition.value ? true
                                        : compare(*measured & condition.mask.value_or(UINT32_MAX),
                                                  condition.comparison, *condition.value);
  logCondition(condition, measured, isMet);
  return isMet;
}

// --- What the parser tells

OSErr beginCondition(AnnouncementParseState* state, Kind kind, const char** attributes) {
  if (!state->isInConditions || !state->current) return badAnnouncement;
  AnnouncementCondition condition{kind};
  readAttributes(&condition, attributes);
  state->current->conditions.push_back(std::move(condition));
  return noErr;
}

OSErr begin(AnnouncementParseState* state, std::string_view name, const char** attributes) {
  if (name == "kmannouncement") {
    if (state->checkID != 0 || !attributes) return badAnnouncement;
    for (; attributes[0]; attributes += 2) {
      if (std::string_view(attributes[0]) == "check_id")
        state->checkID = numberFromHexadecimal(attributes[1]);
    }
    return state->checkID != 0 ? OSErr{noErr} : badAnnouncement;
  }
  if (name == "announcement") {
    if (state->current) return badAnnouncement;
    state->current.emplace();
  } else if (name == "message") {
    if (!state->current) return badAnnouncement;
    state->current->message = {};
    readAttributes(&state->current->message, attributes);
  } else if (name == "announce_if") {
    if (!state->current || state->isInConditions) return badAnnouncement;
    state->isInConditions = true;
  } else if (name == "gestalt") {
    return beginCondition(state, gestalt, attributes);
  } else if (name == "fileversion") {
    return beginCondition(state, fileVersion, attributes);
  } else if (name == "componentversion") {
    return beginCondition(state, componentVersion, attributes);
  }
  return noErr;
}

OSErr endAnnouncement(AnnouncementParseState* state) {
  if (!state->current) return badAnnouncement;
  const int number = ++state->counter;
  UpdateLogFilePrintf("\tChecking Announcement #%d\n", number);
  const auto& conditions = state->current->conditions;
  if (!conditions.empty()) UpdateLogFilePrintf("\tChecking conditionals...\n");
  if (std::all_of(conditions.begin(), conditions.end(), valueShouldAnnounce)) {
    UpdateLogFilePrintf("\tAnnouncement #%d is valid, use it!\n", number);
    state->isFound = true;
    return userCanceledErr;  // the others do not count
  }
  UpdateLogFilePrintf("\tAnnouncement #%d is NOT valid, toss it!\n", number);
  state->current.reset();
  state->isInConditions = false;
  return noErr;
}

ComponentResult startElement(const char* name, const char** attributes, Word state) {
  return withoutExceptions([&] { return begin(state.to<AnnouncementParseState*>(), name, attributes); });
}
ComponentResult endElement(const char* name, Word parameter) {
  auto* const state = parameter.to<AnnouncementParseState*>();
  const std::string_view element = name;
  if (element == "kmannouncement") return state->current ? badAnnouncement : OSErr{noErr};
  if (element == "announce_if")
    return std::exchange(state->isInConditions, false) ? OSErr{noErr} : badAnnouncement;
  return element == "announcement" ? withoutExceptions([&] { return endAnnouncement(state); }) : OSErr{noErr};
}

// A link that does not lead to the vendor gives way to the page for downloads.
std::string checkedLink(const AnnouncementMessage& message) {
  const VendorSite site = readVendorSite();
  constexpr char line[] = "\tUse default URL because given URL was %s. ('%s')\n";
  if (!message.hasLink) {
    UpdateLogFilePrintf(line, "undefined", "");
  } else if (site.address.empty() || !message.link.starts_with(site.address)) {
    UpdateLogFilePrintf(line, "not from Velmar domain", message.link.c_str());
  } else {
    return message.link;
  }
  return site.downloadPage;
}

OSErr parse(Handle text, AnnouncementParseState* state) {
  OwnedInstance parser;
  OSErr error = OpenADefaultComponent('pars', 'xml ', parser.out());
  if (error != noErr) {
    UpdateLogFilePrintf("\tOpenADefaultComponent: '%O'-'%O' FAILED (%d)\n", 'pars', 'xml ', error);
    return error;
  }
  const auto step = [&](ComponentResult result, const char* line) {
    error = static_cast<OSErr>(result);
    if (error != noErr) UpdateLogFilePrintf(line, error);
    return error == noErr;
  };
  OwnedHandle reference;
  if (!step(XMLParseSetEventParseRefCon(parser, state), "\tgXMLParseSetEventParseRefCon FAILED (%d)\n") ||
      !step(XMLParseSetStartElementHandler(parser, startElement),
            "\tXMLParseSetStartElementHandler FAILED (%d)\n") ||
      !step(XMLParseSetEndElementHandler(parser, endElement), "\tXMLParseSetEndElementHandler FAILED (%d)\n"))
    return error;
  error = QRMemPtrToHand(&text, reference.out(), sizeof text);
  if (error != noErr) return error;
  return static_cast<OSErr>(XMLParseDataRef(parser, Handle{reference}, 'hndl', xmlParseEvents, nullptr));
}

}  // namespace

OSErr parseKMAnnouncementXML(Handle text, AnnouncementResult* result) {
  *result = {};
  return withoutExceptions([&] {
    UpdateLogFileCheck_priv();
    UpdateLogFilePrintf(
        "\n=======================================================\nKM Announcement Check Begun\n");
    AnnouncementParseState state;
    const OSErr error = parse(text, &state);
    result->checkID = static_cast<std::int32_t>(state.checkID);
    // Whatever else the server sends, a page about its maintenance for example, is no answer.
    if (!state.isFound) return error == noErr && state.checkID == 0 ? badAnnouncement : error;
    AnnouncementMessage& message = state.current->message;
    result->announces = true;
    result->link = checkedLink(message);
    result->message = std::move(message.text);
    result->firstButton = std::move(message.firstButton);
    result->secondButton = std::move(message.secondButton);
    return OSErr{noErr};
  });
}
