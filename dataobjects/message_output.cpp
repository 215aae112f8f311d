// Component messages as text, for developers.
#include <algorithm>
#include <cstring>
#include <string>
#include <string_view>

#include "dataobjects/message.h"
#include "dataobjects/text_output.h"
#include "host/handle_contents.h"
#include "host/memory.h"
#include "host/mirel/mirel.h"
#include "host/mirel/owned.h"

namespace {

constexpr char nextLine[] = "                  ";  // 18 blanks, under the first line of a value

void printText(const TextOutput& output, std::string_view text) {
  constexpr std::size_t pieceLength = 64;
  for (std::size_t at = 0; at < text.size(); at += pieceLength) {
    const std::string_view piece = text.substr(at, pieceLength);
    if (at > 0) output.print("%s", nextLine);
    output.print("%.*s", static_cast<int>(piece.size()), piece.data());
  }
}

void printBytes(const TextOutput& output, std::string_view bytes) {
  constexpr std::size_t lineLength = 16;
  for (std::size_t at = 0; at < bytes.size(); at += lineLength) {
    std::string digits, characters;
    for (std::size_t i = at; i < at + lineLength; ++i) {
      if ((i - at) % 4 == 0) digits += ' ';
      if (i >= bytes.size()) {
        digits += "  ";
        continue;
      }
      const auto byte = static_cast<unsigned char>(bytes[i]);
      digits += "0123456789ABCDEF"[byte >> 4];
      digits += "0123456789ABCDEF"[byte & 15];
      characters += byte >= 0x20 && byte <= 0x7E ? bytes[i] : '.';
    }
    if (at > 0) output.print("%s", nextLine);
    output.print("%04d: %s  %s\n", static_cast<int>(at), digits.c_str(), characters.c_str());
  }
}

void printMatrix(const TextOutput& output, const MatrixRecord& m) {
  const auto fixed = [](Fixed value) { return number(value / 65536.0); };
  const auto fract = [](Fract value) { return number(value / 1073741824.0); };
  output.print("\r%s, %s, %s, \r%s, %s, %s, \r%s, %s, %s\n", fixed(m.a).c_str(), fixed(m.b).c_str(),
               fract(m.u).c_str(), fixed(m.c).c_str(), fixed(m.d).c_str(), fract(m.v).c_str(),
               fixed(m.tx).c_str(), fixed(m.ty).c_str(), fract(m.w).c_str());
}

double numberIn(MRNumberRef object) {
  double value = 0;
  if (object) MRNumberGetValue(object, kMRNumberFloat64, &value);
  return value;
}

void printValue(const TextOutput& output, OSType type, std::uint32_t size, const void* value) {
  switch (type) {
    case 'bool':
      return output.print("%s", readValue<std::uint8_t>(value) ? "true" : "false");
    case 'int8':
    case 'uin8':
      return output.print("%d", readValue<std::uint8_t>(value));
    case 'shor':
    case 'ui16':
      return output.print("%d", readValue<std::uint16_t>(value));
    case 'long':
    case 'tscl':
      return output.print("%d", readValue<std::int32_t>(value));
    case 'ui32':
      return output.print("0x%x", readValue<std::uint32_t>(value));
    case 'code':
      return output.print("%s", fourCharacters(readValue<OSType>(value)).c_str());
    case 'GVpt': {
      const auto point = readValue<Point>(value);
      return output.print("%d,%d", point.h, point.v);
    }
    case 'gvrt': {
      const auto rect = readValue<Rect>(value);
      return output.print("%d,%d,%d,%d", rect.left, rect.top, rect.right, rect.bottom);
    }
    case 'fixd':
      return output.print("%s", number(readValue<Fixed>(value) / 65536.0).c_str());
    case 'sing':
      return output.print("%s", number(readValue<float>(value)).c_str());
    case 'doub':
      return output.print("%s", number(readValue<double>(value)).c_str());
    case 'mrnm':
      return output.print("%s", number(numberIn(readValue<MRNumberRef>(value))).c_str());
    case 'matr':
      return printMatrix(output, readValue<MatrixRecord>(value));
    case 'mrst':
    case 'mrms':
    case 'mrdt':
    case 'mrdr':
    case 'mrmd':
    case 'mrty':
      return MRShow(readValue<MRTypeRef>(value));
    case 'cstr': {
      const char* text = static_cast<const char*>(value);
      return printText(output, {text, strnlen(text, size)});
    }
    case 'pstr': {
      const char* text = static_cast<const char*>(value);
      return printText(output,
                       {text + 1, std::min<std::size_t>(static_cast<unsigned char>(*text), size - 1)});
    }
    case 'text':
      return printText(output, bytesIn(readValue<Handle>(value)));
    case 'hndl':
      return printBytes(output, bytesIn(readValue<Handle>(value)));
    case 'pict':
    case 'kmat':
      return output.print("0x%lx", readValue<unsigned long>(value));
    default:
      if (size == 4) return output.print("0x%x", readValue<std::uint32_t>(value));
      return printBytes(output, {static_cast<const char*>(value), size});
  }
}

void printParameter(const TextOutput& output, std::uint32_t index, OSType name,
                    ThingMessageParam* parameter) {
  output.print("       param #%u: \n", index);
  output.print("           name:  %4.4s\n", fourCharacters(name).c_str());
  output.print("           size:  %u\n", parameter->size);
  output.print("           type:  %4.4s\n", fourCharacters(parameter->type).c_str());
  output.print("           value: ");
  // A value that is shorter than its type is shown as its bytes. A text needs its length byte.
  const bool isWhole = parameter->size >= std::max(sizeOfValueType(parameter->type), 1u);
  printValue(output, isWhole ? parameter->type : 0, parameter->size, parameter->value());
  output.print("\n");
}

}  // namespace

OSErr _ComponentMessagePrintParams(ComponentMessage reference, Word, ComponentMessageOutputProc procedure) {
  return withoutExceptions([&]() -> OSErr {
    const ThingMessagePriv* message = messageRecord(reference);
    if (!message) return paramErr;
    const auto held = Owned<ComponentMessage>::retained(reference);
    const TextOutput output(procedure);
    if (message->parameterCount > 0) output.print("   Parameters:\n");
    OSErr error = noErr;
    for (std::uint32_t i = 0; i < message->parameterCount; ++i) {
      OSType name = 0;
      ThingMessageParam* parameter = parameterAt(*message, i, &name);
      error = parameter ? noErr : noSuchParameter;
      if (parameter) {
        printParameter(output, i, name, parameter);
      } else {
        output.print("   ERROR %d getting param #%u\n", error, i);
      }
    }
    return error;
  });
}

OSErr _ComponentMessagePrintMessage(ComponentMessage reference, Word context,
                                    ComponentMessageOutputProc procedure) {
  return withoutExceptions([&]() -> OSErr {
    const ThingMessagePriv* message = messageRecord(reference);
    if (!message) return paramErr;
    const MRIndex holds = MRGetRetainCount(reference);
    const auto held = Owned<ComponentMessage>::retained(reference);  // the procedure may let it go
    const TextOutput output(procedure);
    output.print("  Message:       %p\n", static_cast<void*>(reference));
    output.print("   class         %4.4s\n", fourCharacters(message->messageClass).c_str());
    output.print("   ID            %4.4s\n", fourCharacters(message->id).c_str());
    output.print("   time          %s\n", number(message->time, std::chars_format::general).c_str());
    output.print("   retain count  %d\n", holds);
    output.print("   reply sent    %s\n", message->isReplied ? "true" : "false");
    output.print("   status        0x%x\n", static_cast<unsigned>(message->status));
    return _ComponentMessagePrintParams(reference, context, procedure);
  });
}
