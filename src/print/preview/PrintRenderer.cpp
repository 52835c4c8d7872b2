/*
 * Turns a print order into a DICOM film job or a paper document. Both ways walk the fields in
 * order with ForEachField and draw through Render, which turns an image's failure into a line of
 * m_gaps, so one bad image doesn't end the print. AskForGaps then puts these lines to the user
 * before the job is submitted or the document printed. The patient, the count of drawn pictures
 * and the noted problems gather in members that no method here clears, so a second run would start
 * with those of the first. Cancelling leaves either path as EAbort.
 */
#include "print/preview/PrintRenderer.h"

#include "filters/measurements/MeasurementSetting.h"
#include "filters/transform/TransformationFilter.h"
#include "foundation/identity/PersonName.h"
#include "foundation/services/Messages.h"
#include "foundation/texts/DisplayText.h"
#include "foundation/texts/Texts.h"
#include "interfaces/DataItem.h"
#include "platform/Exception.h"
#include "print/PrintTexts.h"
#include "print/paper/PaperDocument.h"
#include "print/parameters/Placeholders.h"
#include "viewer/exchange/MakePicture.h"

#include <set>

namespace {

// The floor for the resolution that GetFilmPage reports: 150 becomes 175, while 300 stays. Field
// sizes in pixels and millimetres don't use it.
constexpr int kLeastFilmResolution = 175;

// Medium and copies are missing here because FillSession works them out separately.
constexpr std::pair<PrintList, DicomTag> kSessionChoices[] = {
    {PrintList::Priorities, tag::PrintPriority}, {PrintList::FilmDestinations, tag::FilmDestination}};
constexpr std::pair<PrintList, DicomTag> kFilmChoices[] = {{PrintList::Trimmings, tag::Trim},
    {PrintList::EmptyImageDensities, tag::EmptyImageDensity},
    {PrintList::BorderDensities, tag::BorderDensity}, {PrintList::MagnificationTypes, tag::MagnificationType},
    {PrintList::FilmSizes, tag::FilmSizeID}, {PrintList::FilmOrientations, tag::FilmOrientation},
    {PrintList::DisplayFormats, tag::ImageDisplayFormat}};
constexpr std::pair<PrintList, DicomTag> kImageChoices[] = {
    {PrintList::MagnificationTypes, tag::MagnificationType}, {PrintList::Polarities, tag::Polarity}};

// An empty choice leaves its attribute out, so that the printer falls back on its own setting.
template <class Choices> void SetChoices(TDataset& data, const TPrintParam& params, const Choices& choices)
{
    for (const auto& [list, tag] : choices)
        if (const QString& chosen = params[list].current; !chosen.isEmpty())
            data.SetString(tag, chosen);
}

// Some printers take no pictures with an odd width.
QSize RoundedUpToEven(QSize size)
{
    // 511 x 400 becomes 512 x 400; even sizes stay as they are.
    return {size.width() + size.width() % 2, size.height() + size.height() % 2};
}

bool IsLandscape(const TPrintParam& params)
{
    return params[PrintList::FilmOrientations].current == QLatin1String("LANDSCAPE");
}

bool IsColor(const IViewItem& view)
{
    return view.GetImageItem()->GetPixelDescription().IsColour();
}

// The size in millimetres of what a picture of the whole image shows; empty when it isn't known.
QSizeF GetTrueSize(const IViewItem& view, QSize picture)
{
    // The pixels of the picture are square, and as small as the short side of those of the image.
    const double pixel =
        PixelSizeOf(view).width() / GetPixelAspect(*view.GetImageItem(), view.GetFrameIndex()).x();
    // Expanding keeps the scale when the picture was rounded up to even: with pixels of 0.1 mm,
    // 511 x 400 drawn as 512 x 400 gives 51.2 x 40 mm, so the added column counts too. A pixel
    // size of zero gives an empty size, which HasRoomForTrueSize reports as unknown.
    return QSizeF(picture).scaled(GetPictureSize(view), Qt::KeepAspectRatioByExpanding) * pixel;
}

// Expects a picture with 32 bits per pixel, as DrawOnFilm converts it. Rows are copied one by one
// because the result has no padding between them.
QByteArray GrayPixels(const QImage& picture)
{
    QByteArray pixels(static_cast<qsizetype>(picture.width()) * picture.height(), Qt::Uninitialized);
    char* pixel = pixels.data();
    for (int y = 0; y < picture.height(); ++y) {
        const auto* row = reinterpret_cast<const QRgb*>(picture.constScanLine(y));
        pixel = std::transform(row, row + picture.width(), pixel, [](QRgb color) {
            // The weights add up to 256, so the shift by 8 divides by their sum: white stays 255,
            // and pure red gives 255 * 77 >> 8 = 76.
            return static_cast<char>((77 * qRed(color) + 151 * qGreen(color) + 28 * qBlue(color)) >> 8);
        });
    }
    return pixels;
}

QByteArray ColorPixels(const QImage& picture)
{
    // The cast comes first so that the whole product is computed in the wide type and can't
    // overflow an int.
    QByteArray pixels(static_cast<qsizetype>(picture.width()) * picture.height() * 3, Qt::Uninitialized);
    char* pixel = pixels.data();
    for (int y = 0; y < picture.height(); ++y) {
        const auto* row = reinterpret_cast<const QRgb*>(picture.constScanLine(y));
        for (int x = 0; x < picture.width(); ++x)
            for (const int part : {qRed(row[x]), qGreen(row[x]), qBlue(row[x])})
                *pixel++ = static_cast<char>(part);
    }
    return pixels;
}

}

// The film size is kept upright, so landscape swaps its sides: 2000 x 2500 becomes 2500 x 2000.
PrintPage GetFilmPage(const TPrintParam& params)
{
    const TFilmSizeID film = params.GetFilmSize(params[PrintList::FilmSizes].current);
    const QSizeF size(film.width, film.height);
    return {IsLandscape(params) ? size.transposed() : size, std::max(film.resolution, kLeastFilmResolution)};
}

// The format is parsed from m_order, since the parameter has been moved from by then. This needs
// m_order to be declared before m_format.
TPrintRenderer::TPrintRenderer(PrintOrder order, std::stop_token stop, ProgressEvent onProgress)
    : m_order(std::move(order))
    , m_format(ParseDisplayFormat(m_order.params[PrintList::DisplayFormats].current))
    , m_stop(std::move(stop))
    , m_onProgress(std::move(onProgress))
{
    // All studies are joined before the first picture is drawn, so Render compares patients with
    // the details of the whole order at hand.
    for (const auto& view : m_order.fields)
        if (const auto image = view ? view->GetImageItem() : nullptr)
            JoinStudy(m_studies, PatientOf(*image));
}

void TPrintRenderer::RenderDICOMPrint(TDicomPrinter& printer)
{
    auto job = printer.NewJob();
    FillSession(*job);
    ForEachField([&](const Field& field) {
        // The film box has to precede the image boxes of its page, so it is written at the first
        // field even when that field is empty.
        if (field.index == 0)
            job->WriteFilmBox(*MakeFilm(), MakeTexts(field.page));
        if (field.view)
            DrawOnFilm(*job, field);
    });
    // If this throws, the job is dropped without having been submitted.
    AskForGaps();
    printer.SubmitJob(std::move(job));
}

void TPrintRenderer::RenderWindowsPrint(const TPaperSetup& setup, const QString& title)
{
    constexpr int kGap = 2;
    TPaperDocument document(setup, title);
    const bool isWhite = m_order.params[PrintList::EmptyImageDensities].current == QLatin1String("WHITE");
    const QRect page(QPoint(), document.GetPageSize());
    const int resolution =
        GetLetterResolution({page.size(), TPaperDocument::kResolution}, m_order.fieldCount);
    ForEachField([&](const Field& field) {
        // The document starts with a page of its own, so a new one is begun from the second page
        // on.
        if (field.index == 0 && field.page > 0)
            document.NewPage();
        const QRect place = GetDisplayFormatCellRect(m_format, field.index, page, kGap);
        const QImage picture = field.view
            ? Render(field, [&] { return RenderCopy(*field.view, place.size(), resolution); })
            : QImage();
        // Empty fields and failed images are both painted over, in black unless the chosen density
        // is WHITE. On film such fields get no image box instead.
        if (picture.isNull())
            document.GetPainter().fillRect(place, isWhite ? Qt::white : Qt::black);
        else
            document.GetPainter().drawImage(place, picture);
    });
    AskForGaps();
    try {
        document.Print(m_stop);
    } catch (const Exception&) {
        // Printing may fail because the user has cancelled it. Then EAbort replaces the error; any
        // other failure goes on unchanged.
        CheckStop();
        throw;
    }
}

void TPrintRenderer::ForEachField(const std::function<void(const Field& field)>& draw)
{
    const int count = static_cast<int>(m_order.fields.size());
    for (int i = 0; i < count; ++i) {
        // Progress is reported before the check, so a stop requested during the report takes
        // effect before the field is drawn.
        m_onProgress(i, count);
        CheckStop();
        // With 4 fields to a page, field 9 is index 1 on page 2, both counted from zero. The field
        // count must not be zero.
        draw({i / m_order.fieldCount, i % m_order.fieldCount, m_order.fields[i]});
    }
    m_onProgress(count, count);
    // Catches a stop requested during the last picture, before the user is asked anything.
    CheckStop();
}

void TPrintRenderer::CheckStop() const
{
    if (m_stop.stop_requested())
        throw EAbort(QStringLiteral("Printing was cancelled."));
}

QImage TPrintRenderer::Render(const Field& field, const std::function<QImage()>& render)
{
    try {
        if (!field.view->GetImageItem())
            throw Exception(Text(text::ImageUnreadable));
        const ImagedPatient patient = m_studies[JoinStudy(m_studies, PatientOf(*field.view->GetDataItem()))];
        // The first image with readable data sets the patient, even if drawing it then fails.
        // Images of someone else become gaps, so a print never mixes patients.
        if (!m_patient)
            m_patient = patient;
        if (!IsSamePatient(*m_patient, patient))
            throw Exception(
                Text(text::ImageOfOther)
                    .arg(PatientToDisplayText(patient.identity, DateOfDicomText(patient.birthDate))));
        QImage picture = render();
        // Counted after render() has returned, so AskForGaps can tell a print with some pictures
        // from one with none.
        ++m_drawn;
        return picture;
    } catch (const Exception& error) {
        m_gaps << Text(text::PageAndField).arg(field.page + 1).arg(field.index + 1).arg(error.Message());
        return {};
    }
}

void TPrintRenderer::AskForGaps() const
{
    const auto listOf = [](const QStringList& images) {
        constexpr int kMostLines = 10;
        return QStringLiteral("\n\n") + images.mid(0, kMostLines).join(u'\n');
    };
    // With no picture at all there is nothing to decide, so the reasons are raised as an error
    // instead of a question. An order of empty fields has no gaps and passes.
    if (!m_gaps.isEmpty() && m_drawn == 0)
        throw Exception(Text(text::NothingToPrint) + listOf(m_gaps));
    // Up to two questions follow each other, and a No to either cancels the print. m_fitted is
    // filled for films alone.
    for (const auto& [images, question] :
        {std::pair(&m_gaps, text::PrintWithGaps), std::pair(&m_fitted, text::NotInTrueSize)})
        if (!images->isEmpty() && !AskYesNo(Text(question) + listOf(*images)))
            throw EAbort(QStringLiteral("Printing was cancelled."));
}

void TPrintRenderer::FillSession(TFilmSessionWriter& job) const
{
    TDataset& session = job.Session();
    const TPrintParam& params = m_order.params;
    SetChoices(session, params, kSessionChoices);
    if (const QString medium = params.GetMedium(); !medium.isEmpty())
        session.SetString(tag::MediumType, medium);
    if (params.numberOfCopies >= 1)
        session.SetString(tag::NumberOfCopies, QString::number(params.numberOfCopies));

    // The session names a patient when all views agree on both name and ID. Two spellings of a
    // name under one ID count as two, and the session then stays without a patient.
    std::set<std::pair<QString, QString>> patients;
    QStringList studies;
    for (const auto& view : m_order.fields)
        if (const auto item = view ? view->GetDataItem() : nullptr) {
            patients.emplace(item->GetPatientName(), item->GetPatientID());
            studies << item->GetStudyInstanceUID();
        }
    studies.removeDuplicates();
    job.SetStudies(studies);
    if (patients.size() == 1)
        job.SetPatient(patients.begin()->first, patients.begin()->second);
}

std::unique_ptr<TDataset> TPrintRenderer::MakeFilm() const
{
    auto film = std::make_unique<TDataset>();
    const TPrintParam& params = m_order.params;
    SetChoices(*film, params, kFilmChoices);
    // A minimum density of zero means not set and is left out, whereas the maximum is sent in any
    // case.
    if (params.minDensity > 0)
        film->SetInt(tag::MinDensity, params.minDensity);
    film->SetInt(tag::MaxDensity, params.maxDensity);
    if (!params.annotationDisplayFormatID.isEmpty())
        film->SetString(tag::AnnotationDisplayFormatID, params.annotationDisplayFormatID);
    return film;
}

FilmTexts TPrintRenderer::MakeTexts(int page) const
{
    if (m_order.params.annotationDisplayFormatID.isEmpty())
        return {};
    // The fields must fill whole pages, with null for empty places, because every place of the
    // page is read here, the last page included.
    std::vector<const TDataset*> headers;
    for (int i = 0; i < m_order.fieldCount; ++i)
        if (const auto& view = m_order.fields[page * m_order.fieldCount + i])
            if (const TDataset* header = DatasetOf(view->GetDataItem().get()))
                headers.push_back(header);
    FilmTexts texts = m_order.params.annotationBoxes;
    for (QString& text : texts)
        text = FillPlaceholders(text, headers, page + 1, kLongestFilmText);
    return texts;
}

void TPrintRenderer::DrawOnFilm(TFilmSessionWriter& job, const Field& field)
{
    const TPrintParam& params = m_order.params;
    // Whole images are drawn at their own size, others as a copy of the view at the size of the
    // field. The conversion gives the pixel functions the 32-bit layout they read; a null picture
    // stays null, and Render has already noted why.
    const QImage picture = Render(field, [&] {
        return m_order.wholeImages ? RenderWhole(*field.view, RoundedUpToEven(GetPictureSize(*field.view)))
                                   : RenderCopy(*field.view, GetFilmFieldSize(field.index),
                                       GetLetterResolution(GetFilmPage(params), m_order.fieldCount));
    }).convertToFormat(QImage::Format_RGB32);
    if (picture.isNull())
        return;

    // Colour needs both a colour image and a printer that allows the colour class; otherwise a
    // colour image is sent in gray. The null check above also ensures that the view has an image
    // item here.
    const bool isColor = IsColor(*field.view)
        && params[PrintList::MetaSOPClasses].allowed.contains(QLatin1String(kColorPrintClass));
    TDataset image;
    SetChoices(image, params, kImageChoices);
    image.SetInt(tag::ImageBoxPosition, field.index + 1);
    image.SetInt(tag::SamplesPerPixel, isColor ? 3 : 1);
    image.SetString(
        tag::PhotometricInterpretation, isColor ? QStringLiteral("RGB") : QStringLiteral("MONOCHROME2"));
    image.SetInt(tag::Rows, picture.height());
    image.SetInt(tag::Columns, picture.width());
    image.SetString(tag::PixelAspectRatio, QStringLiteral("1\\1"));
    image.SetInt(tag::BitsAllocated, 8);
    image.SetInt(tag::BitsStored, 8);
    image.SetInt(tag::HighBit, 7);
    image.SetInt(tag::PixelRepresentation, 0);
    // The order matters: HasRoomForTrueSize notes a problem as a side effect, so it must be asked
    // last, when true size is really wanted.
    if (m_order.wholeImages && m_order.trueSize && HasRoomForTrueSize(field, picture.size())) {
        const double width = GetTrueSize(*field.view, picture.size()).width();
        // The printer is asked for this width in millimetres. Eight digits keep the text within
        // the 16 characters of a DICOM decimal string.
        image.SetString(tag::RequestedImageSize, QString::number(width, 'g', 8));
        // Cutting keeps the scale, which shrinking to fit would lose.
        image.SetString(tag::RequestedDecimateCropBehavior, QStringLiteral("CROP"));
    }
    job.WriteImageBox(image, isColor ? ColorPixels(picture) : GrayPixels(picture));
}

// Notes an image that has no room, for the question to the user. It is printed as large as it fits.
bool TPrintRenderer::HasRoomForTrueSize(const Field& field, QSize picture)
{
    constexpr double kTolerance = 1;
    constexpr double kMillimetersPerInch = 25.4;
    const TPrintParam& params = m_order.params;
    const int resolution = params.GetFilmSize(params[PrintList::FilmSizes].current).resolution;
    // A field of 2000 pixels at 300 per inch has 2000 * 25.4 / 300 = 169.3 mm of room. With the
    // tolerance, an image of 170 mm still passes and one of 171 mm doesn't.
    const QSizeF room = QSizeF(GetFilmFieldSize(field.index)) * kMillimetersPerInch / resolution;
    const QSizeF size = GetTrueSize(*field.view, picture);
    const bool isTooWide = size.width() > room.width() + kTolerance;
    QString problem;
    // An unknown size is tested first, since an empty size would otherwise pass as small enough.
    // When both sides are too large, the message gives the width.
    if (size.isEmpty())
        problem = Text(text::SizeUnknown);
    else if (isTooWide || size.height() > room.height() + kTolerance)
        problem = Text(text::LargerThanField)
                      .arg(qRound(isTooWide ? size.width() : size.height()))
                      .arg(qRound(isTooWide ? room.width() : room.height()));
    if (!problem.isEmpty())
        m_fitted << Text(text::PageAndField).arg(field.page + 1).arg(field.index + 1).arg(problem);
    return problem.isEmpty();
}

// The size of a field as the user sees it: on a landscape film rows and columns have changed places.
QSize TPrintRenderer::GetFilmFieldSize(int index) const
{
    const TPrintParam& params = m_order.params;
    const TFilmSizeID film = params.GetFilmSize(params[PrintList::FilmSizes].current);
    const QSize size = GetDisplayFormatCellRect(
        m_format, index, QRect(0, 0, film.width, film.height), 1, IsLandscape(params))
                           .size();
    // Swapped first, then rounded: on a landscape film a cell of 800 x 1001 becomes 1002 x 800.
    return RoundedUpToEven(IsLandscape(params) ? size.transposed() : size);
}
