#pragma once

#include "frame/config/ConfigBase.h"

// How the viewer marks the focused and the selected views, and the look of image annotations.
class TColorFontConfig : public TConfigBase
{
public:
    TColorFontConfig();

    ConfigValue<QColor> FocusColor{this, "GUIPreferences", "FocusColor", Qt::red};
    ConfigValue<int> FocusWidth{this, "GUIPreferences", "FocusWidth", 4, FrameWidth()};
    ConfigValue<Qt::PenStyle> FocusStyle{this, "GUIPreferences", "FocusStyle", Qt::SolidLine, LineStyle()};
    ConfigValue<QColor> SelectedColor{this, "GUIPreferences", "SelectedColor", Qt::blue};
    ConfigValue<int> SelectedWidth{this, "GUIPreferences", "SelectedWidth", 4, FrameWidth()};
    ConfigValue<Qt::PenStyle> SelectedStyle{
        this, "GUIPreferences", "SelectedStyle", Qt::SolidLine, LineStyle()};
    ConfigValue<QColor> AnnotationColor{
        this, "GUIPreferences", "AnnotationColor", QColor(231, 147, 29), {.initial = Qt::blue}};
    ConfigValue<double> AnnotationScale{
        this, "GUIPreferences", "AnnotationScale", 1.0, {.limit = Clamp(0.6, 5.0)}};

    // The colour of annotations on images of a study that was loaded as "PRIMARY", "PRIOR1", "PRIOR2" or
    // "PRIOR3".
    QColor GetAnnotationColor(const QString& studyRelation) const;

protected:
    void Migrate(IDataReader& reader, IDataWriter& writer) override;

private:
    static ConfigRules<int> FrameWidth();
    static ConfigRules<Qt::PenStyle> LineStyle();

    // These colours are invalid where the file has none.
    ConfigValue<QColor> m_primaryColor{this, "GUIPreferences", "AnnotationColorPRIMARY", {}, {ReadOnly}};
    ConfigValue<QColor> m_prior1Color{this, "GUIPreferences", "AnnotationColorPRIOR1", {}, {ReadOnly}};
    ConfigValue<QColor> m_prior2Color{this, "GUIPreferences", "AnnotationColorPRIOR2", {}, {ReadOnly}};
    ConfigValue<QColor> m_prior3Color{this, "GUIPreferences", "AnnotationColorPRIOR3", {}, {ReadOnly}};
};

TColorFontConfig& ColorFontConfig();
