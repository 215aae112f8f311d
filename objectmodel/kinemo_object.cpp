/*
 * Makes the root object and registers it in its own token table, seeded from the tick count.
 */
#include "objectmodel/kinemo_object.h"

#include "host/clock.h"

KMOKinemoObject::KMOKinemoObject() : KMOGenericObject('kmim', noObject), tokens_(TickCount() ^ 'objt') {}

OSErr KMOKinemoObject::Init() { return AllocateObjectToken(&tokens_, rootObject); }
