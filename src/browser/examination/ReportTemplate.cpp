/*
 * Copies a flat OpenDocument text from a stream reader to a stream writer, element by element, and
 * adds the texts and pictures of the report on the way. CopyStart and CopyEnd follow how deep the
 * elements lie and which bookmark is open; when a bookmark's element closes, PassBookmark writes
 * its text or notes that the pictures are due. The pictures wait until the block around their
 * bookmark has ended, since they bring paragraphs and tables of their own. Reader, writer and
 * result are members, so an object serves for one call of Fill.
 */
#include "browser/examination/ReportTemplate.h"

#include "platform/Exception.h"

#include <QXmlStreamReader>
#include <QXmlStreamWriter>

namespace {

const QLatin1String kPicturesBookmark("AkuBild");
const QLatin1String kTitleBookmark("AkuTitel");
const QLatin1String kNewPage("AkuNewPage"); // the style of a paragraph that begins a page
const QLatin1String kPictureSize("8cm");    // two of them fill a page, with their texts

// Copies the document, and writes behind its bookmarks.
class TemplateFiller
{
public:
    TemplateFiller(const QByteArray& document, const ExaminationReport& report)
        : m_report(report)
        , m_in(document)
        , m_out(&m_filled)
    {
        // Names keep their prefixes, as in "text:p", and the xmlns declarations come as ordinary
        // attributes, so both are copied as they stand.
        m_in.setNamespaceProcessing(false);
    }

    QByteArray Fill(QStringList& missing);

private:
    void CopyStart();
    void CopyEnd();
    void PassBookmark(const QString& kind, const QString& name);

    void WriteStyle();
    void WriteText(const QString& text);
    void WriteParagraph(const QString& text, QLatin1String style = {});
    void WriteRow(const QStringList& cells);
    void WritePicture(const QByteArray& jpeg);
    void WritePictures();

    const ExaminationReport& m_report;
    // Must stay declared before m_out, which takes it as its target while it is constructed.
    QByteArray m_filled;
    QXmlStreamReader m_in;
    QXmlStreamWriter m_out;
    int m_depth = 0;
    int m_bodyDepth = -1; // how deep the paragraphs of the text itself lie
    QString m_bookmark;   // the one whose element is open
    QString m_replaced;   // the bookmark whose old text is left out
    bool m_isPlaceOfPictures = false;
    // Names of the bookmarks passed so far, noted at their beginning or place, not at their end.
    QStringList m_found;
};

QByteArray TemplateFiller::Fill(QStringList& missing)
{
    m_out.writeStartDocument();
    while (!m_in.atEnd()) {
        m_in.readNext();
        // Within a replaced bookmark only the characters are left out. Its elements are still
        // copied, because the range may begin in one paragraph and end in another, and each start
        // needs its end.
        if (m_in.isStartElement())
            CopyStart();
        else if (m_in.isEndElement())
            CopyEnd();
        else if (m_in.isCharacters() && m_replaced.isEmpty())
            m_out.writeCharacters(m_in.text().toString());
    }
    m_out.writeEndDocument();
    // The loop also ends when the template is broken, so this must be asked before anything is
    // said about its bookmarks.
    if (m_in.hasError())
        throw Exception(m_in.errorString());
    if (!m_found.contains(kPicturesBookmark))
        throw Exception(kPicturesBookmark);
    for (const QString& name : m_report.texts.keys())
        if (!m_found.contains(name))
            missing << name;
    return m_filled;
}

void TemplateFiller::CopyStart()
{
    const QString name = m_in.qualifiedName().toString();
    const QXmlStreamAttributes attributes = m_in.attributes();
    m_out.writeStartElement(name);
    for (const QXmlStreamAttribute& attribute : attributes)
        m_out.writeAttribute(attribute.qualifiedName().toString(), attribute.value().toString());
    // With office:document at depth 0 and office:body at 1, office:text has 2 and the blocks in it
    // begin at 3. CopyEnd comes back to 3 when such a block has closed. The style is written here
    // because the start tag and its attributes are already out, which makes it the first child. An
    // element without a text:name leaves m_bookmark empty and is then passed by.
    if (name == QLatin1String("office:text"))
        m_bodyDepth = m_depth + 1;
    else if (name == QLatin1String("office:automatic-styles"))
        WriteStyle();
    else if (name.startsWith(QLatin1String("text:bookmark")))
        m_bookmark = attributes.value(QLatin1String("text:name")).toString();
    ++m_depth;
}

void TemplateFiller::CopyEnd()
{
    m_out.writeEndElement();
    --m_depth;
    // The end tag is already written, so whatever PassBookmark adds lies behind the bookmark and
    // not inside its element.
    if (!m_bookmark.isEmpty()) // its element is empty, so this is its end
        PassBookmark(m_in.qualifiedName().toString(), std::exchange(m_bookmark, QString()));
    // The depth is compared first, so the note outlasts the ends of deeper elements. A bookmark in
    // a table cell thus puts the pictures behind the whole table. Taking the note back makes them
    // come once.
    if (m_depth == m_bodyDepth && std::exchange(m_isPlaceOfPictures, false))
        WritePictures();
}

// A bookmark is a place, or has a beginning and an end with the text that it names between them.
void TemplateFiller::PassBookmark(const QString& kind, const QString& name)
{
    const bool isBeginning = kind == QLatin1String("text:bookmark-start");
    const bool isEnd = kind == QLatin1String("text:bookmark-end");
    // From here on characters are copied again. The end of another bookmark inside the range
    // changes nothing.
    if (isEnd && name == m_replaced)
        m_replaced.clear();
    // The title is added behind a place or behind the end of a range, whose old text stays. This
    // has to come before the return for ends.
    if (name == kTitleBookmark && !isBeginning && m_report.pictures.size() > 1)
        WriteText(m_report.title);
    if (isEnd)
        return;
    m_found << name;
    if (name == kPicturesBookmark)
        m_isPlaceOfPictures = true;
    // At a beginning the new text is written first, and then the old one is left out up to the end
    // of the same name. At a mere place there is nothing to leave out.
    if (const auto text = m_report.texts.find(name); text != m_report.texts.end()) {
        WriteText(*text);
        if (isBeginning)
            m_replaced = name;
    }
}

void TemplateFiller::WriteStyle()
{
    m_out.writeStartElement(QStringLiteral("style:style"));
    m_out.writeAttribute(QStringLiteral("style:name"), kNewPage);
    m_out.writeAttribute(QStringLiteral("style:family"), QStringLiteral("paragraph"));
    m_out.writeAttribute(QStringLiteral("style:parent-style-name"), QStringLiteral("Standard"));
    // The attribute that follows still belongs to this empty element, which needs no end of its
    // own; the last call closes style:style.
    m_out.writeEmptyElement(QStringLiteral("style:paragraph-properties"));
    m_out.writeAttribute(QStringLiteral("fo:break-before"), QStringLiteral("page"));
    m_out.writeEndElement();
}

// Tabs are elements of their own. Other control characters are left out: they would spoil the document.
void TemplateFiller::WriteText(const QString& text)
{
    QString part;
    for (const QChar letter : text) {
        if (letter == u'\t') {
            // What was gathered before the tab must go out first to keep the order:
            // "Klasse:\t\tII" becomes "Klasse:", two tab elements and "II".
            m_out.writeCharacters(std::exchange(part, QString()));
            m_out.writeEmptyElement(QStringLiteral("text:tab"));
        } else if (letter >= u' ') {
            part += letter;
        }
    }
    m_out.writeCharacters(part);
}

void TemplateFiller::WriteParagraph(const QString& text, QLatin1String style)
{
    m_out.writeStartElement(QStringLiteral("text:p"));
    if (!style.isEmpty())
        m_out.writeAttribute(QStringLiteral("text:style-name"), style);
    WriteText(text);
    m_out.writeEndElement();
}

void TemplateFiller::WriteRow(const QStringList& cells)
{
    // Each row is a table of its own, with the columns declared before the row as the format
    // demands. It can only stand where a paragraph could, not within one.
    m_out.writeStartElement(QStringLiteral("table:table"));
    m_out.writeEmptyElement(QStringLiteral("table:table-column"));
    m_out.writeAttribute(QStringLiteral("table:number-columns-repeated"), QString::number(cells.size()));
    m_out.writeStartElement(QStringLiteral("table:table-row"));
    for (const QString& cell : cells) {
        m_out.writeStartElement(QStringLiteral("table:table-cell"));
        WriteParagraph(cell);
        m_out.writeEndElement();
    }
    m_out.writeEndElement();
    m_out.writeEndElement();
}

void TemplateFiller::WritePicture(const QByteArray& jpeg)
{
    m_out.writeStartElement(QStringLiteral("text:p"));
    m_out.writeStartElement(QStringLiteral("draw:frame"));
    m_out.writeAttribute(QStringLiteral("text:anchor-type"), QStringLiteral("as-char"));
    m_out.writeAttribute(QStringLiteral("svg:width"), kPictureSize);
    m_out.writeAttribute(QStringLiteral("svg:height"), kPictureSize);
    m_out.writeStartElement(QStringLiteral("draw:image"));
    m_out.writeAttribute(QStringLiteral("draw:mime-type"), QStringLiteral("image/jpeg"));
    // The picture is embedded as Base64 text, so the report needs no files beside it.
    m_out.writeTextElement(QStringLiteral("office:binary-data"), QString::fromLatin1(jpeg.toBase64()));
    m_out.writeEndElement();
    m_out.writeEndElement();
    m_out.writeEndElement();
}

void TemplateFiller::WritePictures()
{
    for (std::size_t i = 0; i < m_report.pictures.size(); ++i) {
        const auto& [jpeg, diagnosis] = m_report.pictures[i];
        // Index 0 is on page 1, 1 and 2 are on page 2, 3 and 4 on page 3. The odd ones carry the
        // style that breaks the page; the even ones after the first are set off from the picture
        // above by an empty paragraph.
        const bool beginsPage = i % 2 == 1; // the first page has one picture, the others two
        if (i > 0 && !beginsPage)
            WriteParagraph({});
        WriteParagraph(
            QStringLiteral("Projektion:\t") + diagnosis.projection, beginsPage ? kNewPage : QLatin1String());
        WriteRow({QStringLiteral("Gliedmaße: \t") + diagnosis.limb,
            QStringLiteral("Klasse:\t\t") + diagnosis.grade});
        WritePicture(jpeg);
        for (const QString& finding : diagnosis.findings)
            WriteParagraph(finding);
    }
}

}

QByteArray FillTemplate(const QByteArray& document, const ExaminationReport& report, QStringList& missing)
{
    return TemplateFiller(document, report).Fill(missing);
}
