/*
 * Makes aliases and resolves them for a media's data reference. The resolving calls differ in
 * three ways: the target is an FSSpec or an FSRef, the starting point is a file pointer or a
 * Handle, and some take flags at the end. Each form has its own operation, and all of them pass
 * through enter, which keeps the media until the alias is resolved.
 */
#include "kinemo/aliases.h"

#include "entry/enter.h"
#include "foundation/aliases.h"

OSErr KMNewAlias(const FSSpec* file, Handle* alias, bool minimal) {
  return enter(KMNewAlias_priv, file, alias, minimal);
}
// If the media is refused the answer is invalidMovie before the alias is looked at, and neither
// target nor changed is written.
OSErr DorvikResolveAlias(Handle alias, const FSSpec* from, std::uint32_t rules, FSSpec* target, bool* changed,
                         Media media, std::int16_t dataRefIndex) {
  return enter(DorvikResolveAlias_priv, alias, from, rules, target, changed, media, dataRefIndex);
}
// The rules and the flags are both 32-bit integers at different places in the list, so a swap
// would compile.
OSErr DorvikResolveAliasWithFlags(Handle alias, const FSSpec* from, std::uint32_t rules, FSSpec* target,
                                  bool* changed, Media media, std::int16_t dataRefIndex,
                                  std::uint32_t flags) {
  return enter(DorvikResolveAliasWithFlags_priv, alias, from, rules, target, changed, media, dataRefIndex,
               flags);
}
// The starting point is a Handle here, where DorvikResolveAlias takes an FSSpec.
OSErr DorvikResolveAlias2(Handle alias, Handle from, std::uint32_t rules, FSSpec* target, bool* changed,
                          Media media, std::int16_t dataRefIndex) {
  return enter(DorvikResolveAlias2_priv, alias, from, rules, target, changed, media, dataRefIndex);
}
OSErr DorvikResolveAlias2WithFlags(Handle alias, Handle from, std::uint32_t rules, FSSpec* target,
                                   bool* changed, Media media, std::int16_t dataRefIndex,
                                   std::uint32_t flags) {
  return enter(DorvikResolveAlias2WithFlags_priv, alias, from, rules, target, changed, media, dataRefIndex,
               flags);
}
// Both the starting point and the target are FSRefs, so a client need not go through an FSSpec.
OSErr DorvikFSResolveAlias(Handle alias, const FSRef* from, std::uint32_t rules, FSRef* target, bool* changed,
                           Media media, std::int16_t dataRefIndex) {
  return enter(DorvikFSResolveAlias_priv, alias, from, rules, target, changed, media, dataRefIndex);
}
OSErr DorvikFSResolveAliasWithFlags(Handle alias, const FSRef* from, std::uint32_t rules, FSRef* target,
                                    bool* changed, Media media, std::int16_t dataRefIndex,
                                    std::uint32_t flags) {
  return enter(DorvikFSResolveAliasWithFlags_priv, alias, from, rules, target, changed, media, dataRefIndex,
               flags);
}
OSErr DorvikFSResolveAlias2(Handle alias, Handle from, std::uint32_t rules, FSRef* target, bool* changed,
                            Media media, std::int16_t dataRefIndex) {
  return enter(DorvikFSResolveAlias2_priv, alias, from, rules, target, changed, media, dataRefIndex);
}
OSErr DorvikFSResolveAlias2WithFlags(Handle alias, Handle from, std::uint32_t rules, FSRef* target,
                                     bool* changed, Media media, std::int16_t dataRefIndex,
                                     std::uint32_t flags) {
  return enter(DorvikFSResolveAlias2WithFlags_priv, alias, from, rules, target, changed, media, dataRefIndex,
               flags);
}
// There is no target: the client learns only the error and whether something changed. Movie flags
// stand where the other calls take rules.
OSErr DKResolveAlias(Handle alias, Handle from, std::uint32_t movieFlags, bool* changed, Media media,
                     std::int16_t dataRefIndex) {
  return enter(DKResolveAlias_priv, alias, from, movieFlags, changed, media, dataRefIndex);
}
