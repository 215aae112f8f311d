// The root of all objects. It is made when somebody first asks for an object, and stays.
#pragma once

#include "objectmodel/generic_object.h"
#include "objectmodel/token_table.h"

class KMOKinemoObject : public KMOGenericObject {
 public:
  KMOKinemoObject();
  OSErr Init();

  KMObjectTokenTable& tokens() { return tokens_; }

 private:
  KMObjectTokenTable tokens_;
};

// A failure to make it comes back every time.
OSErr GetKinemoObject(KMOKinemoObject** object);

// What the table has for a token; invalidObject.
OSErr KMGetObjectTokenPriv(KMObjectToken token, ObjectRecord* record);
