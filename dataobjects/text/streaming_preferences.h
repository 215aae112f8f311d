// Network settings as text, to be shown, edited and read back. The lines end with a carriage return:
//
//   proxy      flags, port, seed, server name
//   transport  protocol ("rtsp"), port, flags, seed
//   no proxy   flags, seed, domains
//
// Flags are "Active", "UseSystemPref", "Active+UseSystemPref" or nothing; a number is read as well.
//
// The printers answer as those in printers.h do. The parsers tell whether they could read everything; `end`,
// which may be NULL, receives the place behind it. The settings without a proxy are in a handle, which is
// empty after a failure.
#pragma once

#include "kinemo/streaming_preferences.h"

std::int32_t KMSProxyPref2TextHandle(Handle text, const KMSProxyPref& pref);
std::int32_t KMSProxyPref2CharBuff(char* text, std::int32_t room, const KMSProxyPref& pref);
std::int32_t KMSProxyPref2PString(unsigned char* text, const KMSProxyPref& pref);
std::int32_t KMSProxyPref2CString(char* text, const KMSProxyPref& pref);  // needs 1024 bytes, like the others

std::int32_t KMSTransportPref2TextHandle(Handle text, const KMSTransportPref& pref);
std::int32_t KMSTransportPref2CharBuff(char* text, std::int32_t room, const KMSTransportPref& pref);
std::int32_t KMSTransportPref2PString(unsigned char* text, const KMSTransportPref& pref);
std::int32_t KMSTransportPref2CString(char* text, const KMSTransportPref& pref);

std::int32_t KMSNoProxyPref2TextHandle(Handle text, Handle pref);
std::int32_t KMSNoProxyPref2CharBuff(char* text, std::int32_t room, Handle pref);
std::int32_t KMSNoProxyPref2PString(unsigned char* text, Handle pref);
std::int32_t KMSNoProxyPref2CString(char* text, Handle pref);

bool CharBuff2KMSProxyPref(KMSProxyPref* pref, const char* text, std::uint32_t length, const char** end);
bool CString2KMSProxyPref(KMSProxyPref* pref, const char* text, const char** end);
bool PString2KMSProxyPref(KMSProxyPref* pref, ConstStr255Param text, const char** end);
bool TextHandle2KMSProxyPref(KMSProxyPref* pref, Handle text, const char** end);

bool CharBuff2KMSTransportPref(KMSTransportPref* pref, const char* text, std::uint32_t length,
                               const char** end);
bool CString2KMSTransportPref(KMSTransportPref* pref, const char* text, const char** end);
bool PString2KMSTransportPref(KMSTransportPref* pref, ConstStr255Param text, const char** end);
bool TextHandle2KMSTransportPref(KMSTransportPref* pref, Handle text, const char** end);

bool CharBuff2KMSNoProxyPref(Handle pref, const char* text, std::uint32_t length, const char** end);
bool CString2KMSNoProxyPref(Handle pref, const char* text, const char** end);
bool PString2KMSNoProxyPref(Handle pref, ConstStr255Param text, const char** end);
bool TextHandle2KMSNoProxyPref(Handle pref, Handle text, const char** end);
