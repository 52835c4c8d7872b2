#pragma once

#include "foundation/identity/ImagedPatient.h"
#include "print/film/DicomPrinter.h"
#include "print/paper/PaperSetup.h"
#include "print/preview/FilmPages.h"
#include "viewer/grid/DisplayFormat.h"

// What is printed, and how.
struct PrintOrder
{
    PrintFields fields; // of all pages
    int fieldCount = 1; // of a page
    TPrintParam params;
    bool wholeImages = false; // only on film: each image is printed with all its pixels
    bool trueSize = false;    // only for whole images
};

PrintPage GetFilmPage(const TPrintParam& params);

// Turns the fields into a job, each as the preview shows it. It runs in a thread of its own. A stop ends it
// with an EAbort, and no job is left.
class TPrintRenderer
{
public:
    using ProgressEvent = std::function<void(int done, int all)>;

    TPrintRenderer(PrintOrder order, std::stop_token stop, ProgressEvent onProgress);

    // Asks the user whether to print without the images that can't be rendered, and those that another
    // workstation has given to somebody else since they were chosen; and whether to print those smaller that
    // can't be in true size.
    void RenderDICOMPrint(TDicomPrinter& printer);
    void RenderWindowsPrint(const TPaperSetup& setup, const QString& title);

private:
    struct Field
    {
        int page;
        int index; // on its page
        std::shared_ptr<IViewItem> view;
    };
    void ForEachField(const std::function<void(const Field& field)>& draw);
    void CheckStop() const;
    // Answers null when the image can't be rendered, and notes that for the question to the user.
    QImage Render(const Field& field, const std::function<QImage()>& render);
    void AskForGaps() const;

    std::unique_ptr<TDataset> MakeFilm() const;
    FilmTexts MakeTexts(int page) const;
    void FillSession(TFilmSessionWriter& job) const;
    void DrawOnFilm(TFilmSessionWriter& job, const Field& field);
    bool HasRoomForTrueSize(const Field& field, QSize picture);
    QSize GetFilmFieldSize(int index) const;

    const PrintOrder m_order;
    const DisplayFormat m_format;
    const std::stop_token m_stop;
    const ProgressEvent m_onProgress;
    std::vector<ImagedPatient> m_studies;   // of the images, with their patients
    std::optional<ImagedPatient> m_patient; // of the first image
    QStringList m_gaps;                     // images that are left out, and why
    QStringList m_fitted;                   // images that aren't in true size, and why
    int m_drawn = 0;
};
