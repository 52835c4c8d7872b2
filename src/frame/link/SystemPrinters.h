#pragma once

class QWidget;

// Qt asks the print server in the main thread, and would wait as long as that hangs. Whoever uses Qt's
// printers or their dialogs asks first: in another thread, while the user can give up. False when there is no
// server: then pages can go into files only. Raises EPrintServerHangs.
bool AskPrintServer(QWidget* parent);

// Right after Qt has printed: it doesn't say when the server refuses the pages.
void RequirePrintJob();
