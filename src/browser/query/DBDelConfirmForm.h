#pragma once

class QString;

// Whoever deletes from the image database reads whose images go and types a word. True when the user did.
bool ConfirmDeletion(const QString& whose);
