// Named combinations of enhancement filters, applied with one click.
#pragma once

#include "filters/enhancement/PropertiesFilter.h"

struct FilterMakro
{
    // One filter with its strength.
    struct Step
    {
        int number; // in the file, which may have steps that this program doesn't know
        std::shared_ptr<TPropertiesFilter> filter;
        FilterProperties properties;
    };

    QString sectionName; // identifies the macro in the file
    QString name;
    QString hint{};
    QString category{}; // the page of its button
    int lutNumber = -1; // of the curve that goes with it; others than 1 to 8: the straight line
    std::vector<Step> steps{};
};

using FilterMakroPtr = std::shared_ptr<const FilterMakro>;

// The macros of this workstation, one a section of their file. Main thread only.
class TFilterMakroList : public IRegisteredInterface
{
public:
    static constexpr char IID[] = "{1E3F7F4D-0375-4B04-B090-E169B89B4A1F}";

    QString GetServiceName() const override { return QStringLiteral("Filter macros"); }

    // Raises when the file is missing. A macro that is damaged has the filters that could be read.
    void LoadFromFile(const QString& fileName);

    const std::vector<FilterMakroPtr>& GetMakros() const { return m_makros; }
    FilterMakroPtr FindByName(const QString& name) const;
    FilterMakroPtr FindBySectionName(const QString& name) const;

    // The macro that the user has put onto an image last; null when he took it off again.
    FilterMakroPtr GetLastChosen() const { return FindBySectionName(m_lastChosen); }
    void SetLastChosen(const QString& sectionName) { m_lastChosen = sectionName; }

    // Takes the place of the macro with the same section, and keeps its strengths in the file.
    void Replace(const FilterMakroPtr& makro);
    void Save(const FilterMakro& makro) const;

private:
    QString m_fileName;
    QString m_lastChosen;                 // section of the macro that was chosen last
    std::vector<FilterMakroPtr> m_makros; // in the order of the file
};

std::shared_ptr<TFilterMakroList> GetFilterMakroList();
