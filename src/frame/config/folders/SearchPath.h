/*
 * Plain value types behind the interfaces of a file search: the folder searched, the answer for
 * one file, and the label of its disc. The answer shares ownership of the other two, and both may
 * be null: the folder when nothing was found, the label when it doesn't apply.
 */
#pragma once

#include "interfaces/FullPath.h"

class TSearchPath final : public ISearchPath
{
public:
    TSearchPath() = default;
    TSearchPath(const QString& path, bool flag, const QColor& focusColor, const QString& name);

    QString GetPath() const override { return m_path; }
    QString GetName() const override { return m_name; }
    QColor GetFocusColor() const override { return m_focusColor; }
    bool GetFlag() const override { return m_flag; }

    void SetPath(const QString& path); // also the name, as long as there is none
    void SetName(const QString& name) { m_name = name.trimmed(); }
    void SetFocusColor(const QColor& color) { m_focusColor = color; }

    bool operator==(const TSearchPath& other) const;

private:
    // Empty, or ends in a slash or backslash, so that a file name can be appended directly.
    // SetPath sees to it.
    QString m_path;
    QString m_name;
    QColor m_focusColor = Qt::blue;
    // TPaths sets it for the picture folder and the online archives, and queues copies for the
    // offline cache only from places without it.
    bool m_flag = false;
};

class TFullPath final : public IFullPath
{
public:
    explicit TFullPath(const QString& fileName, const QString& imagePath = {},
        const QString& smallPicPath = {}, std::shared_ptr<const ISearchPath> searchPath = {});

    QString GetFileName() const override { return m_fileName; }
    QString GetFullImagePath() const override { return m_imagePath; }
    // Stored as given, while the constructor trims.
    void SetFullImagePath(const QString& path) override { m_imagePath = path; }
    QString GetFullSmallPicPath() const override { return m_smallPicPath; }
    std::shared_ptr<const ISearchPath> GetSearchPath() const override { return m_searchPath; }
    std::shared_ptr<const IMediaInfo> GetMediaInfo() const override { return m_mediaInfo; }
    void SetMediaInfo(std::shared_ptr<const IMediaInfo> info) override { m_mediaInfo = std::move(info); }

private:
    QString m_fileName;
    QString m_imagePath;
    QString m_smallPicPath;
    std::shared_ptr<const ISearchPath> m_searchPath;
    std::shared_ptr<const IMediaInfo> m_mediaInfo;
};

class TMediaInfo final : public IMediaInfo
{
public:
    explicit TMediaInfo(const QString& label)
        : m_label(label)
    {
    }
    QString GetMediaLabel() const override { return m_label; }

private:
    QString m_label;
};
