// Further flags for the turns of media handlers.
#pragma once

#include <cstdint>

// From movie controllers, which come again soon: a picture that takes long may come then.
inline constexpr std::uint32_t movieTaskGoesOnLater = 0x10000;

// An answer: the first picture is still being decoded, and what is seen at its place stays until then.
inline constexpr std::uint32_t mediaTaskDecodesFirst = 0x20000;
