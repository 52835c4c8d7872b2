#pragma once

// Whoever deletes from the image database types a word first. True when the user did.
bool ConfirmDeletion();
