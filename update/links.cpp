/*
 * Reads the vendor's address and download page from a text resource, and opens an address through
 * a player component's link action.
 */
#include "update/links.h"

#include "host/components.h"
#include "kinemo/controller_actions.h"
#include "update/texts.h"

VendorSite readVendorSite() {
  constexpr std::int16_t siteResource = -19098;
  const std::string text = libraryText('url ', siteResource);
  constexpr char blanks[] = {' ', '\t', '\r', '\n', '\0'};
  // The length is given because a zero byte is one of the separators.
  const std::string_view separators(blanks, sizeof blanks);
  VendorSite site;
  // "site page" gives "site/" and "page"; "site" alone gives "site/" for both. A text that begins
  // with a separator gives no site.
  site.address = text.substr(0, text.find_first_of(separators));
  if (site.address.empty()) return site;
  if (site.address.back() != '/') site.address += '/';
  const std::size_t page = text.find_first_not_of(separators, text.find_first_of(separators));
  if (page != text.npos && text.find_first_of(separators) != text.npos)
    site.downloadPage = text.substr(page, text.find_first_of(separators, page) - page);
  if (site.downloadPage.empty()) site.downloadPage = site.address;
  return site;
}

void openLink(const std::string& url) {
  constexpr OSType standardController = 0x00737464;
  OwnedInstance controller;
  OwnedHandle text;
  if (url.empty() || OpenADefaultComponent('play', standardController, controller.out()) != noErr) return;
  // The extra byte takes the closing zero along.
  if (QRMemPtrToHand(url.c_str(), text.out(), static_cast<Size>(url.size()) + 1) == noErr)
    MCDoAction(controller, controllerLinkToURL, Handle{text});
}
