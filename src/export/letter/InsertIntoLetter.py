"""Types texts and pictures into the letter that the user has open in LibreOffice.

Standard input has them as a JSON list of {"text": ...} and {"picture": path}. Each goes where the cursor
stands, which then moves to the next cell of a table. The exit code tells what was missing.
"""

import json
import os
import pathlib
import secrets
import signal
import subprocess
import sys
import time
import traceback
from concurrent.futures import ThreadPoolExecutor

DONE, FAILED, NO_LETTER, NO_BRIDGE, LOCKED = 0, 1, 3, 4, 5
LIMIT = 30  # seconds, for an office program that has got stuck
PIXEL = 2540 / 96  # in 1/100 mm

try:
    import uno
    from com.sun.star.beans import PropertyValue
    from com.sun.star.connection import NoConnectException
    from com.sun.star.text.TextContentAnchorType import AS_CHARACTER
except ImportError:
    sys.exit(NO_BRIDGE)


def find_office():
    """The starter of the office program that is open. Without one, it would open one when it is called."""
    home = b"HOME=" + os.environb.get(b"HOME", b"")  # has its settings; others have one for themselves
    for process in pathlib.Path("/proc").glob("[0-9]*"):
        try:
            program = pathlib.Path(os.readlink(process / "exe"))
            if (program.name == "soffice.bin" and home in (process / "environ").read_bytes().split(b"\0")
                    and b"-env:UserInstallation" not in (process / "cmdline").read_bytes()):
                return program.with_name("soffice")
        except OSError:
            pass  # ended meanwhile, or another user's
    return None


def connect(address):
    """None while the office program only shows a question, as after a crash."""
    local = uno.getComponentContext()
    resolver = local.ServiceManager.createInstanceWithContext("com.sun.star.bridge.UnoUrlResolver", local)
    for _ in range(100):
        try:
            return resolver.resolve(f"uno:{address}StarOffice.ComponentContext")
        except NoConnectException:
            time.sleep(0.02)
    return None


def entry(name, value):
    return PropertyValue(name, 0, value, 0)


class Letter:
    def __init__(self, context):
        self.context = context
        self.document = self.create("com.sun.star.frame.Desktop").getCurrentComponent()

    def is_open(self):
        return self.document and self.document.supportsService("com.sun.star.text.TextDocument")

    def is_locked(self):
        """Where the user can't type, texts would be lost without an error."""
        controller = self.document.CurrentController
        if self.document.isReadonly() or controller.Selection.supportsService("com.sun.star.text.TextContent"):
            return True
        cursor = controller.getViewCursor()
        return any(place and place.IsProtected for place in (cursor.Cell, cursor.TextSection))

    def create(self, name):
        return self.context.ServiceManager.createInstanceWithContext(name, self.context)

    def run(self, command, *arguments):
        self.create("com.sun.star.frame.DispatchHelper").executeDispatch(
            self.document.CurrentController.Frame, ".uno:" + command, "", 0, arguments)

    def add_text(self, text):
        self.run("InsertText", entry("Text", "\n".join(text.splitlines())))

    def add_picture(self, path):
        """As large as on the screen, but never larger than its place."""
        cursor = self.document.CurrentController.getViewCursor()
        picture = self.document.createInstance("com.sun.star.text.TextGraphicObject")
        picture.Graphic = self.create("com.sun.star.graphic.GraphicProvider").queryGraphic(
            (entry("URL", uno.systemPathToFileUrl(path)),))
        picture.AnchorType = AS_CHARACTER
        picture.RelativeWidth = 100  # of its place, which tells how wide that is
        cursor.Text.insertTextContent(cursor, picture, False)
        page = self.document.StyleFamilies.getByName("PageStyles").getByName(cursor.PageStyleName)
        pixels = picture.Graphic.SizePixel
        scale = min(PIXEL, picture.LayoutSize.Width / pixels.Width,
                    (page.Height - page.TopMargin - page.BottomMargin) * 0.9 / pixels.Height)
        picture.RelativeWidth = 0
        picture.Width, picture.Height = round(pixels.Width * scale), round(pixels.Height * scale)
        self.run("InsertPara")


def insert(items, address):
    context = connect(address)
    letter = Letter(context) if context else None
    if not letter or not letter.is_open():
        return NO_LETTER
    for item in items:
        if letter.is_locked():
            return LOCKED
        if "text" in item:
            letter.add_text(item["text"])
        else:
            letter.add_picture(item["picture"])
        letter.run("JumpToNextCell")
    return DONE


def main():
    office = find_office()
    if not office:
        return NO_LETTER
    # It takes commands only as long as this lasts, and only from those who know the name.
    address = f"pipe,name=letter_{secrets.token_hex(16)};urp;"
    try:
        subprocess.run([office, "--accept=" + address], check=True, timeout=LIMIT)
        return ThreadPoolExecutor().submit(insert, json.load(sys.stdin.buffer), address).result(LIMIT)
    finally:
        if find_office():  # it may have ended meanwhile
            subprocess.run([office, "--unaccept=" + address], timeout=LIMIT)


signal.signal(signal.SIGTERM, lambda *_: sys.exit(FAILED))
code = FAILED
try:
    code = main()
except BaseException:
    traceback.print_exc()
sys.stderr.flush()
os._exit(code)  # the thread may hang
