/*
 * Turns a structured report into one HTML page: a table of head data, the content tree, and an
 * appendix. ContentWriter walks the tree recursively, writing the value of an item and then its
 * children, which become paragraphs, running text, labelled lines, footnotes or appendices. Form
 * is passed by value and tells how an item is placed, so a change holds just for the branch below.
 * The appendix grows in a string of its own while the page is still being written, and is joined
 * to it at the end.
 */
#include "data/reports/ReportPage.h"

#include "data/DataTexts.h"
#include "data/reports/SOPClassNames.h"
#include "data/reports/ValueTypes.h"
#include "foundation/identity/PersonName.h"
#include "foundation/texts/DisplayText.h"
#include "foundation/texts/Texts.h"

namespace {

// How an item stands on the page.
struct Form : ValueForm
{
    // Makes WriteName print a name even for an item without a concept name.
    bool isInAppendix = false;
    bool hasFootnote = false; // the children of the item stand in a footnote
};

// Null means that the child gets no label and is written as a part of its parent. Contained items
// need one just in a footnote, where they would otherwise not be told from the properties.
const char* LabelOf(RelationshipType relationship, Form form)
{
    using enum RelationshipType;
    switch (relationship) {
    case Contains:
        return form.hasFootnote ? "Contains" : nullptr;
    case HasProperties:
        return "Properties";
    case HasObservationContext:
        return "Observation Context";
    case HasAcquisitionContext:
        return "Acquisition Context";
    case InferredFrom:
        return "Inferred from";
    case SelectedFrom:
        return "Selected from";
    case HasConceptModifier:
        return "Concept Modifier";
    case None:
        break;
    }
    return nullptr;
}

QString NameOf(const ContentItem& item)
{
    // An item without a concept name goes by the name of its value type.
    return item.name.meaning.isEmpty() ? QLatin1String(GetRow(item.type).name) : ToMarkup(item.name.meaning);
}

QString Observed(const ContentItem& item)
{
    return item.observed.isEmpty()
        ? QString()
        : QStringLiteral("<small>(observed: %1)</small>").arg(ToMarkup(DateTimeToDisplayText(item.observed)));
}

// Whether the parts of a container stand in one paragraph, without their names. Measuring devices call lists
// of numbers continuous, too, also with a text among them, but there the reader needs to know what each
// number is.
bool IsRunningText(const ContentItem& container)
{
    // Two numbers side by side make the container a list: text, number, text can run on, but text,
    // number, number can't.
    const auto areNumbers = [](const ContentItem& a, const ContentItem& b) {
        return a.type == ValueType::Number && b.type == ValueType::Number;
    };
    return container.text == QLatin1String("CONTINUOUS")
        && std::ranges::adjacent_find(container.children, areNumbers) == container.children.end()
        && std::ranges::any_of(container.children, [](const ContentItem& child) {
               return child.relationship == RelationshipType::Contains && child.type == ValueType::Text;
           });
}

// The content below the head of the page. What doesn't fit into a line goes to the appendix.
class ContentWriter
{
public:
    void WriteItem(QString& page, QString& appendix, const ContentItem& item, int nesting, Form form)
    {
        WriteValue(page, item, nesting, form);
        // Changed only after the value is written, because the item itself stands as its parent
        // wants it; from here on the form is for the children. They get paragraphs of their own
        // unless this is a container of running text.
        form.isSeparate = item.type != ValueType::Container || !IsRunningText(item);
        WriteChildren(page, appendix, item, nesting, form);
    }

private:
    static void WriteValue(QString& page, const ContentItem& item, int nesting, Form form)
    {
        if (item.isReferenceTarget)
            page += QStringLiteral("<a name=\"content_item_%1\">\n").arg(item.number);
        // Containers get a heading and other items a name on a line above the value. Inside
        // running text the name is left out, and an inline item already has it from WriteLabelled.
        if (item.type == ValueType::Container)
            WriteHeading(page, item, nesting);
        else if (form.isSeparate && !form.isInline && item.type != ValueType::ByReference)
            WriteName(page, item, form);
        const QString value = GetRow(item.type).show(item, form);
        // A container isn't called empty here, since its content follows as children.
        const bool isEmpty = value.isEmpty() && item.type != ValueType::Container;
        page += (isEmpty ? QStringLiteral("<i>empty</i>") : value) + u'\n';
        if (item.isReferenceTarget)
            page += QStringLiteral("</a>\n");
    }

    static void WriteHeading(QString& page, const ContentItem& item, int nesting)
    {
        // HTML has no headings below h6, so a nesting of 8 is still written as h6.
        constexpr int kLowestHeading = 6;
        // Nesting 0 marks items that stand inline or begin an appendix; they get no heading here.
        if (nesting > 0 && !item.name.meaning.isEmpty())
            page += QStringLiteral("<h%1>%2</h%1>\n")
                        .arg(std::min(nesting, kLowestHeading))
                        .arg(ToMarkup(item.name.meaning));
        if (nesting > 0 && !item.observed.isEmpty())
            page += Observed(item) + u'\n';
    }

    static void WriteName(QString& page, const ContentItem& item, Form form)
    {
        QStringList parts;
        if (!item.name.meaning.isEmpty() || form.isInAppendix)
            parts << QStringLiteral("<b>%1:</b>").arg(NameOf(item));
        if (!item.observed.isEmpty())
            parts << Observed(item);
        if (!parts.isEmpty())
            page += parts.join(u' ') + QStringLiteral("<br>\n");
    }

    void WriteChildren(QString& page, QString& appendix, const ContentItem& item, int nesting, Form form)
    {
        QString footnotes;
        int footnote = 1;
        // Whether a small paragraph for labelled children is open. In a footnote it is from the
        // start, because the branch below opens it together with the footnote's number.
        bool isLineOpen = form.hasFootnote;
        for (const ContentItem& child : item.children) {
            Form own = form;
            // Children of an item within running text would tear the paragraph apart, so they move
            // to a footnote. Containers are written in place.
            own.hasFootnote =
                !form.isSeparate && !child.children.empty() && child.type != ValueType::Container;
            if (const char* label = LabelOf(child.relationship, form)) {
                // The first labelled child opens the small paragraph, and those that follow
                // directly are parted by line breaks.
                page += std::exchange(isLineOpen, true) ? QStringLiteral("<br>\n")
                                                        : QStringLiteral("<p><small>\n");
                page += QStringLiteral("<u>%1</u>: ").arg(QLatin1String(label));
                WriteLabelled(page, appendix, child, own);
                continue;
            }
            // The small paragraph has to end before an unlabelled child begins.
            if (std::exchange(isLineOpen, false))
                page += QStringLiteral("</small></p>\n");
            if (form.isSeparate)
                page += QStringLiteral("<p>\n");
            if (own.hasFootnote) {
                // The value stays in the text with the footnote's number behind it; just the
                // children go to the footnote.
                WriteValue(page, child, 0, own);
                footnotes += QStringLiteral("<p><small>\n");
                // Footnote numbers begin at 1 again under each parent. The item's number in the
                // anchor, as in "footnote_src_12_1", keeps the links apart.
                AddFootnote(page, footnotes, child.number, footnote++);
                WriteChildren(footnotes, appendix, child, 0, own);
            } else {
                WriteItem(page, appendix, child, nesting + 1, own);
            }
            if (form.isSeparate)
                page += QStringLiteral("</p>\n");
        }
        if (isLineOpen)
            page += QStringLiteral("</small></p>\n");
        // Footnotes come after the last child, so that the running text isn't interrupted.
        page += footnotes;
    }

    void WriteLabelled(QString& page, QString& appendix, const ContentItem& item, Form form)
    {
        // A single value fits into the line, as in "name = value". A reference gets no name before
        // it.
        if (item.children.empty() && item.type != ValueType::Container) {
            if (item.type != ValueType::ByReference)
                page += NameOf(item) + QStringLiteral(" = ");
            form.isInline = true;
            return WriteItem(page, appendix, item, 0, form);
        }
        page += NameOf(item) + u' ';
        AddAppendix(page, appendix);
        // Collects the appendices that this one leads to. Added after it, they don't cut it in
        // two: if appendix 1 refers to 2, the text of 1 is finished before the heading of 2
        // appears.
        QString further;
        form.isInAppendix = true;
        // The appendix takes the place of the page here, so links to further appendices stand in
        // its own text.
        WriteItem(appendix, further, item, 0, form);
        appendix += further;
    }

    void AddAppendix(QString& page, QString& appendix)
    {
        // Numbers follow the order in which the links are written, through all levels of one
        // ContentWriter.
        const int number = m_appendix++;
        page += QStringLiteral("[<a name=\"appendix_src_%1\" href=\"#appendix_dst_%1\">Appendix %1</a>]\n")
                    .arg(number);
        appendix +=
            QStringLiteral("<h2><a name=\"appendix_dst_%1\" href=\"#appendix_src_%1\">Appendix %1</a></h2>\n")
                .arg(number);
    }

    static void AddFootnote(QString& page, QString& footnotes, int item, int number)
    {
        // The anchors in the text and at the footnote link to each other, so the reader can go
        // there and back.
        page += QStringLiteral("<sup><a name=\"footnote_src_%1_%2\" href=\"#footnote_dst_%1_%2\">%2"
                               "</a></sup>\n")
                    .arg(item)
                    .arg(number);
        footnotes += QStringLiteral("<b><a name=\"footnote_dst_%1_%2\" href=\"#footnote_src_%1_%2\">"
                                    "Footnote %2</a></b>\n")
                         .arg(item)
                         .arg(number);
    }

    int m_appendix = 1; // the number of the next appendix
};

// "Roe, Jane (female, *2 Mar 1960, #P1002)"
QString PatientText(const SRDocument& document)
{
    const QString& sex = document.patientSex;
    QStringList details;
    if (!sex.isEmpty())
        details << (sex == u'M' ? QStringLiteral("male")
                : sex == u'F'   ? QStringLiteral("female")
                : sex == u'O'   ? QStringLiteral("other")
                                : sex);
    if (!document.patientBirthDate.isEmpty())
        details << u'*' + DicomDateToDisplayText(document.patientBirthDate);
    if (!document.patientID.isEmpty())
        details << u'#' + document.patientID;
    const QString name = PersonNameToDisplayText(document.patientName);
    return details.isEmpty() ? name : name + QStringLiteral(" (%1)").arg(details.join(QStringLiteral(", ")));
}

QString ObserverText(const VerifyingObserver& observer)
{
    return DateTimeToDisplayText(observer.dateTime) + u' ' + PersonNameToDisplayText(observer.name)
        + QStringLiteral(", ") + observer.organization;
}

class HeadWriter
{
public:
    explicit HeadWriter(QString& page)
        : m_page(page)
    {
    }

    void AddRow(const char* name, const QString& text)
    {
        // One call of arg puts in both texts, so a "%1" or "%2" inside a value isn't taken for a
        // place to fill.
        m_page += QStringLiteral("<tr><td><b>%1</b></td><td>%2</td></tr>\n")
                      .arg(QLatin1String(name), ToMarkup(text));
    }
    void AddRowIfKnown(const char* name, const QString& text)
    {
        if (!text.isEmpty())
            AddRow(name, text);
    }

private:
    QString& m_page;
};

void WriteHead(QString& page, const SRDocument& document)
{
    HeadWriter head(page);
    page += QStringLiteral("<table cellspacing=\"2\">\n");
    // This row depends on the name: without one, sex, birth date and ID aren't shown either.
    if (!document.patientName.isEmpty())
        head.AddRow("Patient:", PatientText(document));
    head.AddRowIfKnown("Referring Physician:", PersonNameToDisplayText(document.referringPhysician));
    head.AddRowIfKnown("Manufacturer:", document.manufacturer);
    head.AddRow("Completion Flag:", document.completionFlag);
    // With no caption, the description stands right below the flag it belongs to.
    head.AddRowIfKnown("", document.completionFlagDescription);
    // The exchange leaves an empty caption behind, so that only the first predecessor's row has
    // one.
    const char* caption = "Predecessor Docs:";
    for (const QString& sopClass : document.predecessors)
        head.AddRow(std::exchange(caption, ""), UIDToName(sopClass));
    head.AddRow("Verification Flag:", document.verificationFlag);
    // Observers without a date or an organization are left out; a missing name doesn't matter
    // here.
    for (const VerifyingObserver& observer : document.verifyingObservers)
        if (!observer.dateTime.isEmpty() && !observer.organization.isEmpty())
            head.AddRow("", ObserverText(observer));
    if (!document.contentDate.isEmpty() && !document.contentTime.isEmpty())
        head.AddRow("Content Date/Time:",
            DicomDateToDisplayText(document.contentDate) + u' '
                + DicomTimeToDisplayText(document.contentTime));
    page += QStringLiteral("</table>\n");
}

}

QString RenderHTML(const SRDocument& document)
{
    QString page = QStringLiteral("<html>\n<head>\n<title>%1</title>\n</head>\n<body>\n")
                       .arg(UIDToName(document.sopClassUID).toHtmlEscaped());
    if (document.isIncomplete)
        page += QStringLiteral("<p><b>%1</b></p>\n").arg(ToMarkup(Text(text::ReportIncomplete)));
    WriteHead(page, document);
    QString appendix;
    // The root begins at nesting 1, so a named root container gets an h1 and named containers
    // directly in it an h2.
    ContentWriter().WriteItem(page, appendix, document.root, 1, {});
    // The heading appears only when an item was moved there; the single appendices stand below it
    // as h2.
    if (!appendix.isEmpty())
        page += QStringLiteral("<h1>Appendix</h1>\n") + appendix;
    return page + QStringLiteral("</body>\n</html>\n");
}
