// A node that takes echoes and images: node provider.js PORT FOLDER STATUS
//
// Writes each data set as it comes, named by its number from 0 on, and answers with the status (hexadecimal). Port 0
// takes a free one. Prints the port when it is ready.
const fs = require('fs');
const path = require('path');
const { Server, Scp, log, responses, constants } = require('dcmjs-dimse');

const [port, folder, status] = process.argv.slice(2);
let count = 0;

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
