#include "update/checks/check_preferences.h"

#include "host/clock.h"
#include "update/packages/package_list.h"
#include "update/preference_atoms.h"
#include "update/texts.h"

namespace {

template <typename Value>
Value read(KMAtomType name, Value without) {
  const PreferenceAtoms check('ckup');
  Big<Value> value = without;
  check.get(name, &value);
  return value;
}
template <typename Value>
OSErr write(KMAtomType name, Value value) {
  PreferenceAtoms check('ckup', Preferences::toChange);
  const OSErr error = check.set(name, Big<Value>(value));
  return error == noErr ? check.store() : error;
}

std::string universal(std::uint32_t local) {
  std::uint32_t time = local;
  ConvertLocalTimeToUTC(local, &time);
  return hexadecimal(time);
}

// What the installer has left.
std::string installationInfo() {
  const PreferenceAtoms installation('inin');
  std::string text, type;
  Big<std::uint32_t> value;
  if (installation.get('date', &value)) text += "&installDate=" + universal(value);
  if (installation.exists() && getAtomText(installation.container(), installation.atom(), 'type', 4, &type))
    text += "&installType=" + percentEncoded(type.substr(0, type.find('\0')));
  if (installation.get('fcch', &value)) text += value != 0 ? "&fromFullCache=1" : "&fromFullCache=0";
  if (installation.get('pver', &value)) text += "&previousVersion=" + hexadecimal(value);
  return text;
}

}  // namespace

std::uint32_t secondsNow() {
  std::uint32_t now = 0;
  GetDateTime(&now);
  return now;
}

bool userWantsNoNews() { return read<std::uint8_t>('ntfy', 0) != 0; }
std::uint32_t nextCheckTime() { return read<std::uint32_t>('nxtt', 0); }
std::uint32_t lastCheckTime() {
  // Preferences without it have the next check a week after the last one.
  const std::uint32_t due = nextCheckTime();
  return read<std::uint32_t>('last', due < oneWeek ? 0 : due - oneWeek);
}
std::int32_t lastAnnouncementID() { return read<std::int32_t>('idct', INT32_MIN); }

OSErr setDontUpdateNotify(bool wantsNone) { return write<std::uint8_t>('ntfy', wantsNone); }
OSErr setNextCheckUpdateTime(std::uint32_t time) { return write('nxtt', time); }
OSErr setLastCheckTime(std::uint32_t time) { return write('last', time); }
OSErr setLastKMAnnounceCheckID(std::int32_t id) { return write('idct', id); }

std::string createUpdateCheckInfo(const std::string& prefix, const std::uint32_t* lastCheck, bool isBare) {
  if (isBare) return prefix;
  std::string text = prefix;
  if (lastCheck) {
    text += "&lastcheck=" + universal(*lastCheck);
    text += "&check_id=" + hexadecimal(static_cast<std::uint32_t>(lastAnnouncementID()));
  }
  return text + installationInfo();
}
