// A vendor of software for tests: a key to sign with, package files, and what the administrator of a server
// writes into the library's localized resources.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "host/files.h"
#include "host/types.h"
#include "tests/support/bytes.h"

// What is digested first, here and there.
inline constexpr char downloadPrefix[] = "twenty-one characters", signaturePrefix[] = "sixteen of these";

// The checksum that a list of packages announces.
std::string checksumOf(const std::string& package);

// The file in a package that becomes a plug-in.
std::string fileAtom(const std::string& name, const std::string& data, std::uint32_t version = 0x01008000,
                     const std::string& more = "");
// With the signature behind it; `before` may change the atom 'dsig'.
std::string signedPackage(const std::string& contents);
std::string signatureOf(const std::string& digest);
std::string digestOf(const std::string& text);

// Before the library is entered. An empty server is none.
void writeVendorResources(const std::string& server, const std::string& site = "", bool hasKey = true);
// Lets the network status component say this.
void setNetworkStatus(std::int32_t status);

FSSpec specOf(const std::string& path);
