// What the checks for updates keep in the user's preferences, and what they tell the server.
#pragma once

#include <string>

#include "host/errors.h"

inline constexpr std::uint32_t oneWeek = 604800;

std::uint32_t secondsNow();

bool userWantsNoNews();
std::uint32_t nextCheckTime();      // 0: now
std::uint32_t lastCheckTime();      // of the last one that was answered; 0: none
std::int32_t lastAnnouncementID();  // INT32_MIN: none was shown

[[nodiscard]] OSErr setDontUpdateNotify(bool wantsNone);
[[nodiscard]] OSErr setNextCheckUpdateTime(std::uint32_t time);
[[nodiscard]] OSErr setLastCheckTime(std::uint32_t time);
[[nodiscard]] OSErr setLastKMAnnounceCheckID(std::int32_t id);

// The query that follows "news=". A bare one tells nothing of this installation.
std::string createUpdateCheckInfo(const std::string& prefix, const std::uint32_t* lastCheck, bool isBare);
