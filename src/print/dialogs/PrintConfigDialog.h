#pragma once

#include "frame/pages/Editor.h"
#include "print/parameters/PrintParam.h"

#include <QDialog>

class QGridLayout;
class QListWidget;
class QTabWidget;

enum class PrinterKind
{
    Film,
    Paper // has fewer pages
};

// What a printer can do. The user works on a copy.
class TfrmPrintConfig : public QDialog
{
    Q_OBJECT
public:
    // Stores the copy before the dialog closes. When that raises, the dialog stays open.
    using Store = std::function<void(const TPrintParam&)>;

    TfrmPrintConfig(PrinterKind kind, const TPrintParam& params, Store store, QWidget* parent = nullptr);

    void accept() override;

private:
    void AddPage(text::Number title, text::Number heading, QLayout* content);
    QLayout* MakeConnection();
    QLayout* MakeFilmSizes();
    QWidget* MakeSizeFields();
    QLayout* MakeDisplayFormats();
    QLayout* MakeServices();
    QLayout* MakeFilmBox();
    QLayout* MakeAnnotations();

    // The check boxes of a list, and one for numbers where they are possible.
    QWidget* MakeGroup(PrintList list, int columns = 1, bool needsOne = false);
    void AddField(QGridLayout& grid, text::Number label, const Editor& editor);
    QWidget* Add(const Editor& editor);
    void ShowValues();

    template <class T> Binding<T> BindingOf(T TPrintParam::*value);
    // The film size that is selected; nothing when the printer doesn't have it.
    std::optional<TFilmSizeID> GetSelectedSize() const;
    void SetMeasures(double height, double width, int resolution);
    Binding<QString> MeasureBinding(double (TFilmSizeID::*measure)(FilmUnit) const,
        std::function<void(const TFilmSizeID&, double)> change);

    TPrintParam m_params;
    const Store m_store;
    std::vector<Editor> m_editors;
    QTabWidget* m_pages;
    QListWidget* m_filmSizes = nullptr;
    QWidget* m_sizeFields = nullptr;
    FilmUnit m_unit = FilmUnit::Pixel;
};
