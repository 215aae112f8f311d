// Values to text. The name of a routine says from which value to which form of text (see strings.h).
//
//   ...2TextHandle  appends to the handle and answers how many characters that were, or an error
//   ...2CharBuff    writes at most `room` bytes and answers the number of characters
//   ...2PString     writes at most 255 characters and answers their number
//   ...2CString     writes the text and a zero and answers the number of characters
//
// The parsers (parsers.h) read these texts.
#pragma once

#include "kinemo/types.h"

// "-5"
std::int32_t Num2TextHandle(Handle text, std::int32_t value);
std::int32_t Num2CharBuff(char* text, std::int32_t room, std::int32_t value);
std::int32_t Num2PString(unsigned char* text, std::int32_t value);
std::int32_t Num2CString(char* text, std::int32_t value);

// The "%f" of the formatter: "2.5", ".0".
std::int32_t Double2TextHandle(Handle text, double value);
std::int32_t Double2CharBuff(char* text, std::int32_t room, double value);
std::int32_t Double2PString(unsigned char* text, double value);
std::int32_t Double2CString(char* text, double value);

std::int32_t Float322TextHandle(Handle text, float value);
std::int32_t Float322CharBuff(char* text, std::int32_t room, float value);
std::int32_t Float322PString(unsigned char* text, float value);
std::int32_t Float322CString(char* text, float value);

// "1.0", "0.2500"
std::int32_t Fixed2TextHandle(Handle text, Fixed value);
std::int32_t Fixed2CharBuff(char* text, std::int32_t room, Fixed value);
std::int32_t Fixed2PString(unsigned char* text, Fixed value);
std::int32_t Fixed2CString(char* text, Fixed value);

// "true" or "false"
std::int32_t Boolean2TextHandle(Handle text, bool value);
std::int32_t Boolean2CharBuff(char* text, std::int32_t room, bool value);
std::int32_t Boolean2PString(unsigned char* text, bool value);
std::int32_t Boolean2CString(char* text, bool value);

// "h,v"
std::int32_t Point2TextHandle(Handle text, Point value);
std::int32_t Point2CharBuff(char* text, std::int32_t room, Point value);
std::int32_t Point2PString(unsigned char* text, Point value);
std::int32_t Point2CString(char* text, Point value);

// "left,top,right,bottom"
std::int32_t Rect2TextHandle(Handle text, const Rect& value);
std::int32_t Rect2CharBuff(char* text, std::int32_t room, const Rect& value);
std::int32_t Rect2PString(unsigned char* text, const Rect& value);
std::int32_t Rect2CString(char* text, const Rect& value);

// "x,y"
std::int32_t FixedPoint2TextHandle(Handle text, const FixedPoint& value);
std::int32_t FixedPoint2CharBuff(char* text, std::int32_t room, const FixedPoint& value);
std::int32_t FixedPoint2PString(unsigned char* text, const FixedPoint& value);
std::int32_t FixedPoint2CString(char* text, const FixedPoint& value);

// Three rows of three numbers, each row on a line.
std::int32_t Matrix2TextHandle(Handle text, const MatrixRecord& value);
std::int32_t Matrix2CharBuff(char* text, std::int32_t room, const MatrixRecord& value);
std::int32_t Matrix2PString(unsigned char* text, const MatrixRecord& value);
std::int32_t Matrix2CString(char* text, const MatrixRecord& value);

// "65535,0,0"
std::int32_t RGB2TextHandle(Handle text, const RGBColor& value);
std::int32_t RGB2CharBuff(char* text, std::int32_t room, const RGBColor& value);
std::int32_t RGB2PString(unsigned char* text, const RGBColor& value);
std::int32_t RGB2CString(char* text, const RGBColor& value);

// Three numbers, each on a line.
std::int32_t FindOffset2TextHandle(Handle text, const std::int32_t* value);
std::int32_t FindOffset2CharBuff(char* text, std::int32_t room, const std::int32_t* value);
std::int32_t FindOffset2PString(unsigned char* text, const std::int32_t* value);
std::int32_t FindOffset2CString(char* text, const std::int32_t* value);

// The four characters, with a blank for each zero byte; answer 4. The handle is replaced, not added to.
// paramErr for a room below 4.
std::int32_t OSType2TextHandle(Handle text, OSType code);
std::int32_t OSType2CharBuff(char* text, std::int32_t room, OSType code);
std::int32_t OSType2PString(unsigned char* text, OSType code);
std::int32_t OSType2CString(char* text, OSType code);

// The version at the beginning of a 'vers' resource: "7.3.1", "7.3 b12".
std::int32_t Version2TextHandle(Handle text, std::uint32_t version);
std::int32_t Version2CharBuff(char* text, std::int32_t room, std::uint32_t version);
std::int32_t Version2PString(unsigned char* text, std::uint32_t version);
std::int32_t Version2CString(char* text, std::uint32_t version);

// "#ff8000"
void RGBColor2HexPString(unsigned char* text, const RGBColor& color);

// "hours,minutes,seconds,sixtieths": "1,2,5,15.0". Parts in front that are 0 are left out. Empty for a movie
// that has no time scale.
std::int32_t SystemTime2PString(Movie movie, TimeValue time, unsigned char* text);
