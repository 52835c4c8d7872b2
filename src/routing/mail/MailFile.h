// What an e-mail with DICOM images consists of.
#pragma once

#include <QFile>

struct MailAddresses
{
    QString from;
    QString to;
};

// The first lines of a mail. Nothing in them tells of a patient.
QByteArray MailHead(const MailAddresses& addresses, const QString& program);

// The rest of a mail, in a file: however large it is, it never lies in memory.
class TMailFile
{
public:
    // The file lies in the folder for temporary files, and is deleted with the object.
    TMailFile();
    ~TMailFile();
    TMailFile(const TMailFile&) = delete;
    TMailFile& operator=(const TMailFile&) = delete;

    // What a file of this size takes in a mail.
    static qint64 SizeInMail(qint64 size);

    // Images are added one after the other, and End closes their list. All functions raise Exception when
    // the disk is full.
    void AddImage(const QString& file, int number);
    void End();
    // Takes the place of the images: the text that gpg has made of a whole mail with them.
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
