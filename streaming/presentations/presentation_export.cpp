/*
 * Writes the description of a stream, or of a presentation, through an exporter component.
 * KMSPresExport settles the parameters and asks for a file if wanted; exportStream then opens the
 * exporter, gets the settings from the conductor and hands both over. The steps share one working
 * copy of the parameters, which at the end goes back to the client without the choices made here.
 */
#include <algorithm>
#include <iterator>

#include "host/dialogs.h"
#include "host/errors.h"
#include "kinemo/calls/stream_conductor.h"
#include "kinemo/calls/streaming.h"
#include "streaming/components.h"
#include "streaming/presentations/presentation.h"

namespace {

// Asks the user for a file, beginning with the one that the client names.
OSErr chooseDestination(KMSExportParams* params, FSSpec* file) {
  if (params->destinationType != 0 && params->destinationType != 'fspc') return paramErr;
  // The name is a Pascal string: \7 is its length.
  constexpr FSSpec usual{0, 0, "\7foo.sdp"};
  *file = usual;
  if (params->destinationType && params->destination)
    *file = *static_cast<const FSSpec*>(params->destination);
  // A client may name just a folder; an empty name then becomes the usual one.
  if (file->name[0] == 0) std::copy(std::begin(usual.name), std::end(usual.name), file->name);
  if (!ChooseFileToSave(reinterpret_cast<ConstStr255Param>("\20Export file name"), file))
    return userCanceledErr;
  params->destinationType = 'fspc';
  // Only the address is kept, so the caller's file must last until the export is done.
  params->destination = file;
  if (params->exporterType == 0) params->exporterType = 'sdp ';
  return noErr;
}

OSErr openExporter(const KMSExportParams& params, OwnedInstance* exporter) {
  if (!params.exporter) return OpenADefaultComponent('sept', params.exporterType, exporter->out());
  OSType subtype = 0;
  // A component that the client chose must be an exporter, and of the wanted type unless that type
  // is 0.
  const bool isRight = GetComponentType(params.exporter, &subtype) == 'sept' &&
                       (params.exporterType == 0 || subtype == params.exporterType);
  return isRight ? OpenAComponent(params.exporter, exporter->out()) : OSErr{paramErr};
}

OSErr exportStream(const Presentation& presentation, KMSStream stream, KMSExportParams* params) {
  // Reset first, so an exporter that cannot be opened leaves no old result.
  params->result = 0;
  OwnedInstance exporter;
  OwnedContainer settings;
  constexpr std::uint32_t forExport = 1;
  OSErr error = openExporter(*params, &exporter);
  if (error == noErr) {
    error = static_cast<OSErr>(KMSCondGetSettings(presentation.conductor, stream, settings.out(), forExport));
  }
  if (error == noErr)
    error = static_cast<OSErr>(KMSExporterExport(exporter, KMAtomContainer{settings}, params));
  return error;
}

}  // namespace

OSErr KMSPresExport(KMSPresentation id, KMSStream stream, KMSExportParams* given) {
  PresentationRef presentation;
  OSErr error = findWithConductor(id, &presentation);
  if (error != noErr) return error;
  KMSExportParams params{};
  // Without a record from the client, the user is asked and the defaults are used.
  params.version = 1;
  params.flags = KMSExportParams::asksUser;
  if (given) params = *given;
  // A version of 0 shows that the client has not filled in its record.
  if (params.version == 0) return paramErr;
  FSSpec file;
  if (params.flags & KMSExportParams::asksUser) error = chooseDestination(&params, &file);
  if (error == noErr) error = exportStream(*presentation, stream, &params);
  if (given) {
    // The exporter may answer in its own fields; the file that the user chose is gone when this returns.
    params.exporterType = given->exporterType;
    params.destinationType = given->destinationType;
    params.destination = given->destination;
    *given = params;
  }
  // Cancelling is no failure to the client. The export was skipped, so the result field is still
  // what the client passed in.
  return error == userCanceledErr ? OSErr{noErr} : error;
}
