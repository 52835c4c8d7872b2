// The product's name and picture: the first that the user sees of the program.
#pragma once

#include <memory>

class QSplashScreen;
class QVBoxLayout;

void AddProductHeader(QVBoxLayout& layout);

// For a start that takes long. The picture goes when the first window takes the keys.
std::unique_ptr<QSplashScreen> ShowStartPicture();
