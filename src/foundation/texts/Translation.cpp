#include "foundation/texts/Translation.h"

#include "foundation/files/TextFileWriter.h"
#include "foundation/texts/LanguageFile.h"
#include "foundation/texts/Texts.h"
#include "platform/DataFolder.h"

#include <QAbstractItemModel>
#include <QComboBox>
#include <QFileInfo>
#include <QHeaderView>
#include <QLineEdit>
#include <QTabBar>
#include <QWidget>

#include <atomic>

namespace {

std::atomic<bool> translationMode = false;

// Every property in which widgets, actions and menus keep texts of ours.
constexpr const char* kTextProperties[] = {
    "windowTitle", "title", "text", "toolTip", "statusTip", "placeholderText", "prefix", "suffix"};

void TranslateProperties(const ITranslation& translation, QObject& object)
{
    for (const char* property : kTextProperties) {
        // What the user types is no text of ours.
        if (qobject_cast<QLineEdit*>(&object) && qstrcmp(property, "text") == 0)
            continue;
        const QString text = object.property(property).toString();
        if (const QString translated = translation.TranslateText(text); translated != text)
            object.setProperty(property, translated);
    }
}

void TranslateTabs(const ITranslation& translation, QTabBar& tabs)
{
    for (int i = 0; i < tabs.count(); ++i) {
        tabs.setTabText(i, translation.TranslateText(tabs.tabText(i)));
        tabs.setTabToolTip(i, translation.TranslateText(tabs.tabToolTip(i)));
    }
}

void TranslateItems(const ITranslation& translation, QComboBox& box)
{
    for (int i = 0; i < box.count(); ++i)
        if (const QString text = box.itemText(i); text.contains(u'#'))
            box.setItemText(i, translation.TranslateText(text));
}

void TranslateHeader(const ITranslation& translation, const QHeaderView& header)
{
    QAbstractItemModel* model = header.model();
    for (int i = 0; model && i < header.count(); ++i)
        if (const QString text = model->headerData(i, header.orientation()).toString(); text.contains(u'#'))
            model->setHeaderData(i, header.orientation(), translation.TranslateText(text));
}

void SetFontName(QWidget& widget, const QString& name)
{
    QFont font = widget.font();
    if (font.family() == name || font.family() == QLatin1String("Courier New"))
        return;
    font.setFamily(name);
    widget.setFont(font);
}

}

bool TTranslation::LoadLanguage(const QString& path)
{
    const std::lock_guard lock(m_mutex);
    if (!path.isEmpty() && path == m_path)
        return true;
    const QFileInfo file(path);
    if (!file.isFile() || file.fileName().compare(kLanguageFile, Qt::CaseInsensitive) != 0)
        return false;

    std::unordered_map<int, QString> texts;
    ReadLanguageFile(path, texts);
    // A file from an older installation has texts that we have worded anew since, often because they told
    // something else than their control does. Only what somebody wrote himself stays.
    ForEachText(QStringLiteral(":/texts/FormerTexts.txt"), [&](int number, const QString& former) {
        if (const auto found = texts.find(number); found != texts.end() && found->second == former)
            texts.erase(found);
    });
    // It also lacks new texts: better an English one than a number.
    ReadLanguageFile(kTemplateFolder + kLanguageFile, texts);
    m_texts = std::move(texts);
    m_path = path;
    return true;
}

bool TTranslation::HasTexts() const
{
    const std::lock_guard lock(m_mutex);
    return !m_texts.empty();
}

QString TTranslation::Translate(int number) const
{
    {
        const std::lock_guard lock(m_mutex);
        if (const auto found = m_texts.find(number); found != m_texts.end())
            return translationMode ? u'~' + found->second : found->second;
    }
    const QString missing = u'#' + QString::number(number);
    if (translationMode)
        TTextFileWriter::AppendPlainLine(DataPath(QStringLiteral("Nicht übersetzte  Einträge.txt")), missing);
    return missing;
}

QString TTranslation::TranslateText(const QString& text) const
{
    const QStringView plain = QStringView(text).trimmed();
    return plain.startsWith(u'#') ? Translate(LeadingNumber(plain.mid(1))) : text;
}

QStringList TTranslation::TranslateStrings(const QStringList& texts) const
{
    QStringList translated;
    for (const QString& text : texts)
        translated << TranslateText(text);
    return translated;
}

void TTranslation::TranslateComponentTree(QObject& component) const
{
    const QString fontName = ConfiguredFontName();
    if (!HasTexts())
        return;

    QObjectList objects = component.findChildren<QObject*>();
    objects.prepend(&component);
    for (QObject* object : objects) {
        TranslateProperties(*this, *object);
        if (auto* tabs = qobject_cast<QTabBar*>(object))
            TranslateTabs(*this, *tabs);
        if (auto* box = qobject_cast<QComboBox*>(object))
            TranslateItems(*this, *box);
        if (auto* header = qobject_cast<QHeaderView*>(object))
            TranslateHeader(*this, *header);
        if (auto* widget = qobject_cast<QWidget*>(object))
            SetFontName(*widget, fontName);
    }
}

void TTranslation::SetTranslationMode(bool on)
{
    translationMode = on;
}
