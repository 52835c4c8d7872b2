// Nothing gets lost that isn't stored yet.
#pragma once

#include <functional>
#include <memory>
#include <vector>

class QWidget;
class TInstance;

// Images that the user has told to save must stay open until they are stored, and pictures that he adds must
// have come before anything is closed. False when he doesn't wait.
bool WaitForImport(QWidget* parent);

// Whoever is about to remove images asks here first. Copies of stored images may go without a question,
// unless the user has drawn on them. The user chooses which of the unsaved ones among them are stored; then
// all unsaved ones have left the data container. False when the user cancels, or when an image couldn't be
// stored, which a message has told: nothing may be removed then.
bool MayGo(const std::vector<std::shared_ptr<TInstance>>& going, QWidget* parent);
// While files are still being opened, more images may come to those that are about to go. The function is
// asked again and again for all of them.
using GoingImages = std::function<std::vector<std::shared_ptr<TInstance>>()>;
bool MayGo(const GoingImages& findGoing, QWidget* parent);

// Whether the user has drawn on it, or changed texts that it will be stored with.
bool HasOwnChanges(const TInstance& image);
