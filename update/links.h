// The vendor's web site. Whoever runs the server for updates names it; without one no link is opened.
#pragma once

#include <string>

struct VendorSite {
  std::string address;  // with a closing "/"; empty: there is none
  std::string downloadPage;
};
VendorSite readVendorSite();

// Hands the address to the desktop's browser.
void openLink(const std::string& url);
