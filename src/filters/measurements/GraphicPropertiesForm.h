// How lines and texts of measurements look.
#pragma once

class QWidget;

// Changes are seen on the images at once; they are stored with OK and taken back with Cancel.
void EditGraphicProperties(QWidget* parent);
