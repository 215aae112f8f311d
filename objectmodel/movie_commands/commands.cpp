// Who carries out a command.
#include "kinemo/object_messages.h"
#include "metadata/metadata.h"
#include "objectmodel/movie_commands/command.h"

// Searches the five tables in order, and the first row with the code answers alone. A code that no
// table has goes to the movie's metadata, whose context is released before the result is returned.
OSErr KMOMovieObject::SendCommand(OSType command, ComponentMessage message) {
  GetController();
  for (const auto& commands :
       {playingCommands, editingCommands, fileCommands, textCommands, panoramaCommands}) {
    for (const MovieCommand& c : commands) {
      if (c.id == command) return c.carryOut(*this, command, message);
    }
  }
  KMMetaDataContext metaData = nullptr;
  const OSErr error = KMCopyMovieMetaData_priv(movie_, &metaData);
  if (error != noErr) return error;
  const OSErr result = KMDoMetaDataCommandWithMessage(command, message, metaData);
  KMMetaDataRelease_priv(metaData);
  return result;
}
