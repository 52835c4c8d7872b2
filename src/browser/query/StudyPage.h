// A list of studies with the thumbnails of its focused study, and what can be done with its rows.
#pragma once

#include "browser/list/DataSelector.h"
#include "browser/query/QueryPage.h"

class IViewerWindow;
class QCheckBox;
class QSplitter;
class QToolButton;
class QVBoxLayout;
class TPicList;
class TViewerInternalConfig;

class TStudyPage : public TQueryPage
{
    Q_OBJECT
public:
    ~TStudyPage() override;

    void ApplySettings() override;
    void FocusList();
    int GetRowWidth() const; // with all columns

Q_SIGNALS:
    // All that the user asked for is open, and nothing of it is lacking.
    void Retrieved();

protected:
    struct Kind
    {
        text::Number caption;
        BrowserID id;
        THeaders columns;
        bool mayDelete;
        text::Number open; // the button that opens the selected rows
        ConfigValue<int> TViewerInternalConfig::*stripHeight;
    };
    // What is retrieved comes into the window.
    TStudyPage(IViewerWindow& window, const Kind& kind);

    enum class SeriesNeeded
    {
        Any, // one or several
        One
    };
    // Beside the thumbnails, for the selected series.
    void AddSeriesButton(const char* icon, text::Number toolTip, const std::function<void()>& act,
        SeriesNeeded needed = SeriesNeeded::Any);
    // The last step of each constructor: the page is laid out with these widgets below the list.
    void Arrange(std::initializer_list<QWidget*> buttons);

    TDataSelector& GetList() const { return *m_list; }
    TPicList& GetStrip() const { return *m_strip; }
    QCheckBox& GetClosesLoaded() const { return *m_closesLoaded; }

private:
    void RetrieveEnded(bool isComplete);
    void UpdateSeriesButtons();

    TDataSelector* m_list;
    TPicList* m_strip;
    QSplitter* m_splitter;
    QVBoxLayout* m_seriesButtons;
    std::vector<std::pair<QToolButton*, SeriesNeeded>> m_needs;
    QCheckBox* m_closesLoaded;
    QPushButton* m_retrieve;
    bool m_lacksImages = false; // one of the retrieves that run at once was incomplete
    ConfigValue<int>& m_stripHeight;
};
