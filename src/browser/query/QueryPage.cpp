/*
 * Gives the pages what they share: a panel of choices that stands outside the page, and two makers
 * of widgets in one style. AddChoices must run before the window takes the panel, as m_choices is
 * null afterwards.
 */
#include "browser/query/QueryPage.h"

#include "foundation/texts/Texts.h"

#include <QComboBox>
#include <QHBoxLayout>
#include <QPushButton>

TQueryPage::TQueryPage(QWidget* parent)
    : QWidget(parent)
    , m_choices(std::make_unique<QWidget>())
{
    auto* layout = new QHBoxLayout(m_choices.get());
    layout->setContentsMargins({});
    layout->addStretch();
}

void TQueryPage::AddChoices(std::initializer_list<QWidget*> fields)
{
    for (QWidget* field : fields)
        m_choices->layout()->addWidget(field);
}

QPushButton* MakePageButton(text::Number caption, text::Number toolTip)
{
    auto* button = new QPushButton(Text(caption));
    button->setAutoDefault(false); // Enter searches in the fields
    button->setToolTip(Text(toolTip));
    return button;
}

QComboBox* MakePlaceChoice(text::Number toolTip)
{
    auto* choice = new QComboBox;
    choice->setMinimumContentsLength(18);
    // The width follows the 18 characters, not the entries, so a long name can't widen the row.
    choice->setSizeAdjustPolicy(QComboBox::AdjustToMinimumContentsLengthWithIcon);
    choice->setToolTip(Text(toolTip));
    return choice;
}
