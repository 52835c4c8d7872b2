// Lists that suggest their entries while the user types.
#pragma once

class QComboBox;

// The text stays as typed. A click on another field or button closes the suggestions and goes there.
void SuggestEntries(QComboBox& list);
