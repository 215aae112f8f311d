// Stream modules: components that pass the data of a stream on to each other.
//
// Modules are joined by pairs of link ends, one at each module. What a module sends through its end of a pair
// arrives at the module with the other end. All these calls belong to the thread that drives the stream, and
// answer unknownStreamData for a link end or a module that they do not know. Every address must be there that
// is not said to be NULL.
#pragma once

#include "host/components.h"
#include "kinemo/streaming_memory.h"

using KMSLinkEndID = std::uint32_t;  // never 0

// The two ends of a pair: data goes from the module with the first to the one with the second.
inline constexpr std::uint32_t kmsSendingEnd = 0x80000001, kmsReceivingEnd = 1;

struct KMSLinkEndInfo {
  KMSLinkEndID id;
  std::uint32_t type;
  Word refCon;  // the module's own
};

// One module of a chain. An instance stays its owner's; the default component of a type is opened, and the
// instance arrives here.
struct KMSModSpec {
  static constexpr std::uint32_t isInstance = 1, isType = 2;
  std::uint32_t kind;
  KMSLinkEndID receivingEnd, sendingEnd;  // filled in, where there is one
  const void* module;                     // filled in
  ComponentInstance component;
  OSType type, subtype;
};

// A module that hands everything to a procedure of its owner's. All zero at first.
struct KMSSMPH {
  ComponentInstance component;
  Word procedure;
  KMSLinkEndID linkEnd;
};

extern "C" {

// --- Chains

// Joins each module to the next one. After an error what was made so far stays.
OSErr KMSModCreateStream(KMSModSpec* modules, std::uint32_t count);
// The same for two modules, each an instance (I) or a type (T). The ends may be NULL.
OSErr KMSSMCreateStreamII(ComponentInstance from, ComponentInstance to, KMSLinkEndID* sendingEnd,
                          KMSLinkEndID* receivingEnd);
OSErr KMSSMCreateStreamIT(ComponentInstance from, OSType type, OSType subtype, KMSLinkEndID* sendingEnd,
                          KMSLinkEndID* receivingEnd);
OSErr KMSSMCreateStreamTI(OSType type, OSType subtype, ComponentInstance to, KMSLinkEndID* sendingEnd,
                          KMSLinkEndID* receivingEnd);
// Puts a module between the two ends of a pair.
OSErr KMSModInsertModule(KMSModSpec* module, KMSLinkEndID end);
// A module in the middle of a stream is replaced by one that passes everything on, and stays open. One at an
// end is taken away, and closed with flag 1.
OSErr KMSModRemoveModule(ComponentInstance module, std::uint32_t flags);
// Takes the stream apart and closes its modules, except the one with this end; with flag 1 that one too.
void KMSModDestroyStream(KMSLinkEndID end, std::uint32_t flags);
// Gives time to every module that can be reached from this one.
void KMSModIdleStream(ComponentInstance module);

// --- Sending. A message is the receiver's, also after an error.

OSErr KMSModSendData(KMSLinkEndID end, KMSStreamBuffer* message);
OSErr KMSModSendControl(KMSLinkEndID end, OSType what, Word parameters, std::uint32_t flags);
// Through all ends of a type. The answer is that of the last receiver; unknownStreamSelector when control
// reaches none.
OSErr KMSModSendDataToLinkEndType(ComponentInstance module, std::uint32_t type, KMSStreamBuffer* message);
OSErr KMSModSendControlToLinkEndType(ComponentInstance module, std::uint32_t type, OSType what,
                                     Word parameters, std::uint32_t flags);

// What a module does that only passes things on. The controls 'ginf', 'sinf' and 'hchr', whose parameters are
// two words, are put to the module itself first.
OSErr KMSStreamModDefault_RcvData(ComponentInstance module, const KMSLinkEndInfo* end,
                                  KMSStreamBuffer* message);
OSErr KMSStreamModDefault_RcvControl(ComponentInstance module, const KMSLinkEndInfo* end, OSType what,
                                     Word parameters, std::uint32_t flags);

// --- Link ends

OSErr KMSModGetComponent(KMSLinkEndID end, ComponentInstance* module);
OSErr KMSModGetLinkEndRefCon(KMSLinkEndID end, Word* refCon);
OSErr KMSModSetLinkEndRefCon(KMSLinkEndID end, Word refCon);
OSErr KMSModGetOtherLinkEnd(KMSLinkEndID end, KMSLinkEndInfo* other);
// The end after this one, or the first one after 0; the newest comes first. paramErr when there is none.
OSErr KMSModGetNextLinkEnd(ComponentInstance module, KMSLinkEndID end, KMSLinkEndInfo* next);
std::int32_t KMSModGetNumLinkEnds(ComponentInstance module, std::uint32_t type);  // 0: of any type

// --- Modules with a procedure, which gets what the component 'strm'/'gnrc' receives. Kinemo does not bring
// that component: whoever uses these calls registers one, or they answer that there is none.

OSErr KMSOpenStreamModuleProcComponent(Word procedure, Word refCon, ComponentInstance* module);
void KMSSMPHInitialize(KMSSMPH* helper);
OSErr KMSSMPHInstallProc(KMSSMPH* helper, Word procedure, Word refCon);
// Joins the module to one of a type, or to a new instance of a component: in direction 1 it sends to that
// one, else it receives. paramErr without a procedure, or when it is joined already. `end` may be NULL.
OSErr KMSSMPHCreateStreamT(KMSSMPH* helper, OSType type, OSType subtype, std::uint32_t direction,
                           KMSLinkEndID* end);
OSErr KMSSMPHCreateStreamC(KMSSMPH* helper, std::uint32_t direction, KMSLinkEndID* end, Component component);
void KMSSMPHIdle(KMSSMPH* helper);
// Takes the stream apart and closes all its modules.
void KMSSMPHDispose(KMSSMPH* helper);
// Tells the helper that somebody else has closed its module.
void KMSModProcH_ComponentClosed(KMSSMPH* helper);
ComponentInstance KMSSMPH_GetComponentInstance(const KMSSMPH* helper);
KMSLinkEndID KMSSMPH_GetLinkEnd(const KMSSMPH* helper);

}  // extern "C"
