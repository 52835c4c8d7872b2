// A node that takes echoes and images: node provider.js PORT FOLDER STATUS [IMAGES TITLE RECEIVER]
//
// Writes each data set as it comes, named by its number from 0 on, and answers with the status (hexadecimal). Port 0
// takes a free one. Prints the port when it is ready.
//
// It can be searched for the files of the folder IMAGES, and sends them to the node with that TITLE, which takes images
// at the port RECEIVER. With a STATUS other than 0000 it gives up with that, as many do, when one can't be sent. With
// one of the words in PARTS it sends only these, and counts all.
const fs = require('fs');
const path = require('path');
const { Client, Dataset, Server, Scp, log, requests, responses, constants } = require('dcmjs-dimse');

const [port, folder, status, images, title, receiver] = process.argv.slice(2);
let count = 0;

const stored = (images ? fs.readdirSync(images) : []).map((name) => {
  const file = path.join(images, name);
  return { file, values: Dataset.fromFile(file).getElements() };
});
const keys = { PATIENT: 'PatientID', STUDY: 'StudyInstanceUID', SERIES: 'SeriesInstanceUID', IMAGE: 'SOPInstanceUID' };

const textOf = (value) => {
  const first = Array.isArray(value) ? value[0] : value;
  return String(first?.Alphabetic ?? first ?? '');
};

// Names are found by patterns, what lies below them by its UIDs. Patients have no dates: their studies do.
function find(request) {
  const wanted = request.getDataset().getElements();
  const ofPatients = textOf(wanted.QueryRetrieveLevel) === 'PATIENT';
  const matches = ({ values }) =>
    !(ofPatients && textOf(wanted.StudyDate)) &&
    [...Object.values(keys), 'PatientName', 'StudyDate'].every((key) => {
      const pattern = textOf(wanted[key]).replace(/[.^$]/g, '\\$&').replace(/\*/g, '.*');
      return !pattern || new RegExp(`^${pattern}$`, 'i').test(textOf(values[key]));
    });
  return { wanted, found: stored.filter(matches) };
}

const parts = {
  short: (found) => found.slice(0, 1),
  gap: (found) => found.slice(0, 1).filter((image) => image !== stored[1]), // which it has lost
  joined: () => stored.slice(0, 1), // in place of the others, which it lists
  again: (found) => (found[0] === stored[1] ? found : stored.slice(0, 1)), // in place of the third, which it has lost
  unlisted: (found) => found.slice(0, 1), // and it lists no images
};

class Provider extends Scp {
  associationRequested(association) {
    for (const { id } of association.getPresentationContexts()) {
      const context = association.getPresentationContext(id);
      context.setResult(constants.PresentationContextResult.Accept, context.getTransferSyntaxUids()[0]);
    }
    this.sendAssociationAccept();
  }

  createStoreWritableStream() {
    return fs.createWriteStream(path.join(folder, String(count++)));
  }

  createDatasetFromStoreWritableStream(stream, context, callback) {
    stream.end(() => callback(undefined));
  }

  cStoreRequest(request, callback) {
    this.answer(responses.CStoreResponse.fromRequest(request), callback);
  }

  cEchoRequest(request, callback) {
    this.answer(responses.CEchoResponse.fromRequest(request), callback);
  }

  cFindRequest(request, callback) {
    const { wanted, found } = find(request);
    const level = textOf(wanted.QueryRetrieveLevel);
    const key = keys[level];
    const unlisted = { unlisted: found.length, joined: 1 }[status] ?? 0;
    const listed = level === 'IMAGE' ? found.slice(unlisted) : found;
    const rows = new Map(listed.map(({ values }) => [textOf(values[key]), values]));
    const answers = [...rows.values()].map((values) => {
      const names = Object.keys(wanted).filter((name) => values[name] !== undefined && name[0] !== '_');
      const row = Object.fromEntries(names.map((name) => [name, values[name]]));
      const response = responses.CFindResponse.fromRequest(request);
      response.setDataset(new Dataset({ ...row, SpecificCharacterSet: 'ISO_IR 192' }));
      response.setStatus(constants.Status.Pending);
      return response;
    });
    const last = responses.CFindResponse.fromRequest(request);
    last.setStatus(constants.Status.Success);
    callback([...answers, last]);
  }

  cMoveRequest(request, callback) {
    const response = responses.CMoveResponse.fromRequest(request);
    if (request.getCommandDataset().getElement('MoveDestination') !== title) {
      response.setStatus(0xa801);
      return callback([response]);
    }
    const { found } = find(request);
    const sent = parts[status]?.(found) ?? found;
    const givesUp = parseInt(status, 16) !== constants.Status.Success;
    let completed = 0;
    const send = (index) => {
      if (parts[status] && index === sent.length) {
        response.setCompleted(found.length);
        response.setStatus(constants.Status.Success);
        return callback([response]);
      }
      if (index < sent.length && (!givesUp || completed === index)) {
        const client = new Client();
        const store = new requests.CStoreRequest(sent[index].file);
        store.on('response', (answer) => (completed += answer.getStatus() === constants.Status.Success));
        client.addRequest(store);
        client.on('networkError', () => {});
        client.on('closed', () => send(index + 1));
        client.send('127.0.0.1', Number(receiver), 'PROVIDER', title);
        return;
      }
      if (givesUp && completed < found.length) {
        response.setStatus(parseInt(status, 16));
      } else {
        response.setCompleted(completed);
        response.setFailures(found.length - completed);
        response.setStatus(completed === found.length ? constants.Status.Success : 0xb000);
      }
      callback([response]);
    };
    send(0);
  }

  answer(response, callback) {
    response.setStatus(parseInt(status, 16));
    callback(response);
  }

  associationReleaseRequested() {
    this.sendAssociationReleaseResponse();
  }
}

log.disableAll();
const server = new Server(Provider);
server.on('networkError', (error) => console.error(error));
server.listen(Number(port));
server.server.on('listening', () => console.log(server.server.address().port));
