/*
 * Fills the value objects that describe a searched folder and a found file, trimming the strings
 * so that paths can be joined and compared as text.
 */
#include "frame/config/folders/SearchPath.h"

TSearchPath::TSearchPath(const QString& path, bool flag, const QColor& focusColor, const QString& name)
    : m_focusColor(focusColor)
    , m_flag(flag)
{
    SetPath(path);
    SetName(name);
}

// No folder stays no folder: with a slash it would be the root.
void TSearchPath::SetPath(const QString& path)
{
    m_path = path.trimmed();
    // Done before the slash is added: D:/old gives the name D:/old and the path D:/old/. A name
    // that is there already stays.
    if (m_name.isEmpty())
        m_name = m_path;
    if (!m_path.isEmpty() && !m_path.endsWith(u'/') && !m_path.endsWith(u'\\'))
        m_path += u'/';
}

bool TSearchPath::operator==(const TSearchPath& other) const
{
    return m_path == other.m_path && m_name == other.m_name && m_focusColor == other.m_focusColor
        && m_flag == other.m_flag;
}

TFullPath::TFullPath(const QString& fileName, const QString& imagePath, const QString& smallPicPath,
    std::shared_ptr<const ISearchPath> searchPath)
    : m_fileName(fileName)
    , m_imagePath(imagePath.trimmed())
    , m_smallPicPath(smallPicPath.trimmed())
    , m_searchPath(std::move(searchPath))
{
}
