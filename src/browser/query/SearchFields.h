// The fields by which studies are searched: all of them, or the few that most searches need.
#pragma once

#include "browser/query/FindSearchOptions.h"
#include "foundation/texts/TextNumbers.h"

#include <QHash>
#include <QStackedWidget>

class QCheckBox;
class QComboBox;
class QGridLayout;
class QLineEdit;
class QRadioButton;
class TDateField;

enum class FieldSet
{
    Full,
    Simple
};

class TSearchFields : public QStackedWidget
{
    Q_OBJECT
public:
    explicit TSearchFields(QWidget* parent = nullptr);

    void ShowSet(FieldSet set);
    FieldSet GetSet() const { return static_cast<FieldSet>(currentIndex()); }

    // Nothing when a date doesn't exist or a range ends before it starts: the user is told, and the field has
    // the keyboard.
    std::optional<TFindSearchOptions> Read();
    void Clear();
    // Searches for this patient: all other fields are cleared.
    void SetPatient(
        const QString& lastName, const QString& firstName, const QString& patientID, QDate birthDate);
    // Called when a patient who was found has got another name or ID. What was typed and no longer fits him
    // is replaced.
    void FollowPatient(const QString& lastName, const QString& firstName, const QString& patientID);
    void FocusFirst();
    void FocusLast(); // the one in which the user has typed last, or the first if he has begun there
    void EnableStudyState(bool isEnabled); // only the image database knows it
    // Both read the choices of the configuration anew. What the user has chosen stays if it is still among
    // them.
    void LoadModalities();
    void LoadStudyDateRanges();
    // Works out the dates of choices like "Today" anew: they may have been made yesterday.
    void UpdateChosenDates();

Q_SIGNALS:
    void Fault(const QString& text); // empty when all is well again

protected:
    // Up and Down go from field to field.
    bool eventFilter(QObject* watched, QEvent* event) override;

private:
    // A choice of usual ranges, a first date, and a last one that is only asked for when it is wanted.
    struct DateRange
    {
        QComboBox* choice;
        TDateField* from;
        QCheckBox* isRange;
        TDateField* to;
        text::Number caption;

        void Set(const DateSpan& dates) const;
        void Read(QDate& first, QDate& last) const;
    };
    QWidget* MakeFull();
    QWidget* MakeSimple();
    QLineEdit* AddText(QGridLayout& grid, int row, int column, text::Number caption);
    QComboBox* AddChoice(QGridLayout& grid, int row, int column, text::Number caption);
    DateRange AddDates(QGridLayout& grid, int row, text::Number caption);
    QWidget* MakeSexes();
    void AddStates(QComboBox& choice) const;

    void ChooseBirthDates(int choice);
    std::optional<TDateRange> GetChosenStudyDates() const;
    void ShowChosenStudyDates();
    bool CheckDates(const DateRange& dates);
    bool Refuse(TDateField& field, const QString& text);
    void ForgetFault();
    void ForgetPatient(const QLineEdit& typed);

    struct Texts
    {
        QLineEdit* lastName;
        QLineEdit* firstName;
        QLineEdit* patientID;
        QComboBox* modality;
        QComboBox* state;
    };
    Texts m_full;
    Texts m_simple;
    QLineEdit* m_accessionNumber;
    QLineEdit* m_referringPhysician;
    std::vector<QRadioButton*> m_sexes;
    DateRange m_birthDates;
    DateRange m_studyDates;
    TDateField* m_simpleBirthDate;
    bool m_hasFault = false;
    QHash<const QLineEdit*, QString> m_patient; // what his fields hold, until another one is typed
};
