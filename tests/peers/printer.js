// A film printer: node printer.js PORT FOLDER [BEHAVIOUR]
//
// Writes each image that it gets as FILM-PLACE.raw, its description as FILM-PLACE.json, and what was asked for a film as
// FILM.json once it is printed. The file "asked" is there as soon as it has to print, "stalled" when it has stopped
// answering. tables.json counts the look-up tables that are left when a session ends. Port 0 takes a free one. Prints
// the port when it is ready.
//
// BEHAVIOUR is JSON, each part optional:
//   classes   SOP classes that it takes; all when missing
//   status    of an answer, by command: {"action": "C601", "image": "B604"}
//   delay     milliseconds before the print action is answered
//   drop      true: closes the connection at the first image
//   stall     true: never answers an image
//   early     true: tells of the job before the print action is answered
//   pause     milliseconds between two events
//   single    true: has one connection at a time
//   events    what it tells of each job in turn: [1, 2, 3] or [[4, "FILM JAM"]]; without it there is no job to tell of
const fs = require('fs');
const path = require('path');
const { Dataset, Server, Scp, log, requests, responses, constants } = require('dcmjs-dimse');

const [port, folder, behaviour] = process.argv.slice(2);
const { classes, status = {}, delay = 0, drop, stall, early, pause = 0, single, events } = JSON.parse(behaviour || '{}');

const kFilmSession = '1.2.840.10008.5.1.1.1';
const kFilmBox = '1.2.840.10008.5.1.1.2';
const kGrayImageBox = '1.2.840.10008.5.1.1.4';
const kColorImageBox = '1.2.840.10008.5.1.1.4.1';
const kAnnotationBox = '1.2.840.10008.5.1.1.15';
const kTable = '1.2.840.10008.5.1.1.23';
const kPrintJob = '1.2.840.10008.5.1.1.14';
const kColorPrint = '1.2.840.10008.5.1.1.18';

let lastInstance = 0;
const newInstance = () => `1.2.3.${++lastInstance}`;
let films = 0;

const write = (name, value) =>
  fs.writeFileSync(path.join(folder, name), Buffer.isBuffer(value) ? value : JSON.stringify(value, null, 1));

// "STANDARD\2,2" comes in two parts.
function countImages(format) {
  const [kind, numbers] = Array.isArray(format) ? format : format.split('\\');
  const counts = numbers.split(',').map(Number);
  return kind === 'STANDARD' ? counts[0] * counts[1] : counts.reduce((sum, count) => sum + count, 0);
}

const textsOf = (values) =>
  Object.fromEntries(Object.entries(values).filter(([key, value]) => key[0] !== '_' && typeof value !== 'object'));

class Printer extends Scp {
  associationRequested(association) {
    for (const { id } of association.getPresentationContexts()) {
      const context = association.getPresentationContext(id);
      const isKnown = !classes || classes.includes(context.getAbstractSyntaxUid());
      context.setResult(
        isKnown ? constants.PresentationContextResult.Accept : constants.PresentationContextResult.RejectAbstractSyntaxNotSupported,
        context.getTransferSyntaxUids()[0]
      );
      this.isColor = this.isColor || (isKnown && context.getAbstractSyntaxUid() === kColorPrint);
    }
    this.films = [];
    this.places = new Map();
    this.tables = 0;
    this.hasSession = false;
    this.sendAssociationAccept();
  }

  associationReleaseRequested() {
    this.sendAssociationReleaseResponse();
  }

  answer(response, callback, command, values) {
    response.setStatus(parseInt(status[command] || '0', 16));
    if (values) response.setDataset(new Dataset(values));
    callback(response);
  }

  nGetRequest(request, callback) {
    this.answer(responses.NGetResponse.fromRequest(request), callback, 'get', {
      PrinterStatus: 'NORMAL',
      PrinterStatusInfo: 'SUPPLY LOW',
    });
  }

  nCreateRequest(request, callback) {
    const response = responses.NCreateResponse.fromRequest(request);
    const instance = newInstance();
    response.setAffectedSopInstanceUid(instance);
    const sopClass = request.getAffectedSopClassUid();
    if (sopClass === kFilmSession) this.hasSession = true;
    if (sopClass === kTable) this.tables++;
    if (sopClass !== kFilmBox)
      return this.answer(response, callback, sopClass === kFilmSession ? 'session' : 'table');

    const values = request.getDataset().getElements();
    const film = { number: films++, values: textsOf(values), annotations: [] };
    film.values.ImageDisplayFormat = [].concat(values.ImageDisplayFormat).join('\\');
    const reference = (sopClassUid, place) => {
      const uid = newInstance();
      this.places.set(uid, { film, place });
      return { ReferencedSOPClassUID: sopClassUid, ReferencedSOPInstanceUID: uid };
    };
    const images = Array.from({ length: countImages(values.ImageDisplayFormat) }, (_, i) =>
      reference(this.isColor ? kColorImageBox : kGrayImageBox, i + 1)
    );
    this.films.push(film);
    this.answer(response, callback, 'film', {
      ReferencedImageBoxSequence: images,
      ReferencedBasicAnnotationBoxSequence: Array.from({ length: 6 }, (_, i) => reference(kAnnotationBox, i + 1)),
    });
  }

  nSetRequest(request, callback) {
    const { film, place } = this.places.get(request.getRequestedSopInstanceUid());
    const response = responses.NSetResponse.fromRequest(request);
    const values = request.getDataset().getElements();
    if (request.getRequestedSopClassUid() === kAnnotationBox) {
      film.annotations[place - 1] = values.TextString;
      return this.answer(response, callback, 'annotation');
    }
    if (drop) return this.socket.destroy();
    if (stall) return write('stalled', '');
    const [image] = [].concat(values.BasicGrayscaleImageSequence || values.BasicColorImageSequence);
    write(`${film.number}-${place}.raw`, Buffer.from([].concat(image.PixelData)[0]));
    write(`${film.number}-${place}.json`, { ...textsOf(values), ...textsOf(image) });
    this.answer(response, callback, 'image');
  }

  nActionRequest(request, callback) {
    const response = responses.NActionResponse.fromRequest(request);
    const job = newInstance();
    write('asked', '');
    const report = () => {
      (events || []).forEach((event, i) => {
        const [type, info] = [].concat(event);
        const told = new requests.NEventReportRequest(kPrintJob, job, type);
        if (info) told.setDataset(new Dataset({ ExecutionStatusInfo: info }));
        setTimeout(() => this.sendRequests(told), i * pause);
      });
    };
    if (early) report();
    setTimeout(() => {
      const isPrinted = !/^C/.test(status.action || '');
      if (isPrinted) for (const film of this.films) write(`${film.number}.json`, { ...film.values, annotations: film.annotations });
      const values = events && {
        RETIRED_ReferencedPrintJobSequencePullStoredPrint: [
          { ReferencedSOPClassUID: kPrintJob, ReferencedSOPInstanceUID: job, RETIRED_PrintJobID: '7' },
        ],
      };
      this.answer(response, callback, 'action', isPrinted && values);
      if (!early) setTimeout(report, 50);
    }, delay);
  }

  nDeleteRequest(request, callback) {
    // A table stays as long as a session uses it.
    if (request.getRequestedSopClassUid() === kFilmSession) this.hasSession = false;
    else if (!this.hasSession) this.tables--;
    write('tables.json', this.tables);
    this.answer(responses.NDeleteResponse.fromRequest(request), callback, 'delete');
  }
}

log.disableAll();
const server = new Server(Printer);
server.on('networkError', () => {});
server.listen(Number(port));
if (single) server.server.maxConnections = 1;
server.server.on('listening', () => console.log(server.server.address().port));
