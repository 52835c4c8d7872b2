// What an e-mail with DICOM images consists of.
#pragma once

#include <QFile>

struct MailAddresses
{
    QString from;
    QString to;
};

// Its first lines. Nothing in them tells of a patient.
QByteArray MailHead(const MailAddresses& addresses, const QString& program);

// All that follows, as a file: however large it is, it never lies in memory.
class TMailFile
{
public:
    // In the folder for temporary files; it is deleted with the object.
    TMailFile();
    ~TMailFile();
    TMailFile(const TMailFile&) = delete;
    TMailFile& operator=(const TMailFile&) = delete;

    // What a file of this size takes in a mail.
    static qint64 SizeInMail(qint64 size);

    // The images one after the other; End closes their list. All raise Exception when the disk is full.
    void AddImage(const QString& file, int number);
    void End();
    // In place of the images: what gpg has made of such a file.
    void AddEncrypted(const QString& file);

    const QString& GetPath() const { return m_path; }

private:
    void Write(const QByteArray& bytes);
    void BeginPart(const QByteArray& type);

    const QString m_path;
    const QByteArray m_boundary;
    bool m_hasParts = false;
    QFile m_file;
};
