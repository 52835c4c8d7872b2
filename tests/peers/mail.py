"""A server that takes mails: mail.py FOLDER [REFUSED [ANSWERED]]

Writes each mail as it comes, named by its number from 0 on, and refuses that many at first. After so many answered ones
it never says whether it takes the next. A sender "stranger@..." may write to nobody. Prints its port when it is ready."""
import asyncio
import pathlib
import sys

from aiosmtpd.smtp import SMTP

folder = pathlib.Path(sys.argv[1])


class Mailbox:
    refused = int(sys.argv[2]) if len(sys.argv) > 2 else 0
    answered = int(sys.argv[3]) if len(sys.argv) > 3 else None
    count = 0

    async def handle_RCPT(self, server, session, envelope, address, options):
        if envelope.mail_from.startswith('stranger@'):
            return '550 Strangers may not write'
        envelope.rcpt_tos.append(address)
        return '250 OK'

    async def handle_DATA(self, server, session, envelope):
        if self.refused > 0:
            self.refused -= 1
            return '554 This one is not wanted'
        (folder / str(self.count)).write_bytes(envelope.original_content)
        self.count += 1
        if self.answered is not None and self.count > self.answered:
            await asyncio.sleep(3600)
        return '250 OK'


async def serve():
    mailbox = Mailbox()
    server = await asyncio.get_running_loop().create_server(
        lambda: SMTP(mailbox, data_size_limit=2**30), '127.0.0.1', 0)
    print(server.sockets[0].getsockname()[1], flush=True)
    await server.serve_forever()


asyncio.run(serve())
