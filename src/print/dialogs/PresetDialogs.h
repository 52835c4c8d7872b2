// Small windows of the print window.
#pragma once

#include <QDialog>
#include <QStringList>

class QLineEdit;

// Asks for the name of a new preset.
class TfrmPrintAddPreset : public QDialog
{
    Q_OBJECT
public:
    explicit TfrmPrintAddPreset(const QStringList& existingNames, QWidget* parent = nullptr);

    QString GetPresetNameText() const;

private:
    QLineEdit* m_name;
};

// An even grey that the user moves from black to white, to compare screen and film with.
class TfrmPrintCharacteristic : public QDialog
{
    Q_OBJECT
public:
    explicit TfrmPrintCharacteristic(QWidget* parent = nullptr);
};
