// The root of all objects. It is made when somebody first asks for an object, and stays.
#pragma once

#include "host/mutex.h"
#include "objectmodel/tree/generic_object.h"
#include "objectmodel/tree/token_table.h"

class KMOExporterObject;
class KMOImageObject;
class KMOMovieObject;

class KMOKinemoObject : public KMOGenericObject {
 public:
  KMOKinemoObject();
  [[nodiscard]] OSErr Init();

  KMObjectTokenTable& tokens() { return tokens_; }

  std::shared_ptr<KMOMovieObject> findMovieObject(Movie movie) const;  // NULL when there is none yet
  // The movie's object, which is made when it has none. paramErr for what is no movie.
  [[nodiscard]] OSErr GetMovieObject(Movie movie, std::shared_ptr<KMOMovieObject>* object);
  // Takes the movie's object away, if it has one, and everything below it.
  OSErr DisposeMovieObject(Movie movie);

  // Images that are made as data objects are children for as long as those live.
  [[nodiscard]] OSErr AddImage(const std::shared_ptr<KMOImageObject>& image);
  void RemoveImage(const std::shared_ptr<KMOImageObject>& image);

  [[nodiscard]] OSErr GetProperty(OSType propertyClass, OSType property, ComponentMessage message) override;
  [[nodiscard]] OSErr SendCommand(OSType command, ComponentMessage message) override;
  [[nodiscard]] OSErr CountChildren(ComponentMessage message, OSType childClass, OSType subclass) override;
  [[nodiscard]] OSErr CreateChildObject(ComponentMessage message, OSType childClass) override;
  [[nodiscard]] OSErr DeleteChildObject(ComponentMessage message, KMObjectToken child) override;
  [[nodiscard]] OSErr ResolveChild(KMObjectToken* child, const ChildKey& key) override;

 protected:
  const InterfaceDescription& description() const override;

 private:
  [[nodiscard]] OSErr ResolveMovie(KMObjectToken* child, const ChildKey& key);
  [[nodiscard]] OSErr ResolveExporter(KMObjectToken* child, const ChildKey& key);
  // An importer that is no object yet becomes one.
  [[nodiscard]] OSErr ResolveImage(KMObjectToken* child, const ChildKey& key);

  template <typename Object>
  std::vector<Object> copyOf(std::vector<Object> KMOKinemoObject::*children) const {
    const Lock lock(children_);
    return this->*children;
  }

  KMObjectTokenTable tokens_;
  // For what follows, and never held while a message travels.
  mutable Mutex children_;
  std::shared_ptr<KMOGenericObject> settings_ GUARDED_BY(children_);
  std::vector<std::shared_ptr<KMOMovieObject>> movies_ GUARDED_BY(children_);
  std::vector<std::shared_ptr<KMOExporterObject>> exporters_
      GUARDED_BY(children_);  // these two stay until they are deleted
  std::vector<std::shared_ptr<KMOImageObject>> images_ GUARDED_BY(children_);
};

// A failure to make it comes back every time.
[[nodiscard]] OSErr GetKinemoObject(KMOKinemoObject** object);

// The movie has another controller, or none any more: its object, if it has one, follows.
void movieControllerHasChanged(Movie movie);

// What the table has for a token; invalidObject.
[[nodiscard]] OSErr KMGetObjectTokenPriv(KMObjectToken token, ObjectRecord* record);
