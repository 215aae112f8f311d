// The vendor's news: an XML text with announcements, each perhaps with conditions on this installation. The
// first one whose conditions are met counts.
//
//   <kmannouncement check_id="2F">
//     <announcement>
//       <announce_if><gestalt selector="kmim" op="LT" value="07000000"/></announce_if>
//       <message text="There is a new version." ok="Get It" cancel="Later" url_link="https://..."/>
//     </announcement>
//   </kmannouncement>
//
// Conditions, of which all must be met: gestalt (selector), fileversion (name, location) and componentversion
// (type, subtype, manufacturer), each with mask, op (EQ NE LT LE GT GE) and value, and with "default", the
// answer when there is nothing to compare with. Without a value it is enough that there is something. Numbers
// are hexadecimal.
#pragma once

#include <string>

#include "host/memory.h"

inline constexpr OSErr badAnnouncement = -2159;

struct AnnouncementResult {
  bool announces = false;
  std::int32_t checkID = 0;
  std::u16string message, firstButton, secondButton;
  std::string link;  // always leads to the vendor
};

[[nodiscard]] OSErr parseKMAnnouncementXML(Handle text, AnnouncementResult* result);
