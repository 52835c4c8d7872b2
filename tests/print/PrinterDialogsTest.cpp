/*
 * Drives the print dialogs the way a user would and checks what they store. The fixture puts a
 * translation and a printer list in place as services, because the tests find buttons and fields
 * by the texts they show. Results are read back from the printers' file, from the callback of the
 * settings dialog or from the state of a button. What OK writes is removed after each test, so
 * that none finds the printers of another.
 */
#include "foundation/texts/Translation.h"
#include "frame/config/exchange/DicomserviceConfig.h"
#include "network/Provider.h"
#include "platform/DataFolder.h"
#include "print/dialogs/PresetDialogs.h"
#include "print/dialogs/PrintAddNewDialog.h"
#include "print/dialogs/PrintConfigDialog.h"
#include "print/film/DicomPrinters.h"
#include "print/preview/PresetList.h"
#include "support/ScopedService.h"
#include "support/TestLog.h"
#include "support/WaitFor.h"

#include <QApplication>
#include <QCheckBox>
#include <QComboBox>
#include <QLabel>
#include <QLineEdit>
#include <QListWidget>
#include <QMouseEvent>
#include <QPushButton>
#include <QSpinBox>

#include <gtest/gtest.h>

namespace {

class PrinterDialogs : public testing::Test
{
protected:
    PrinterDialogs()
    {
        m_translation->LoadLanguage(kTemplateFolder + kLanguageFile);
        QDir().mkpath(DataPath(kConfigFolder));
    }
    ~PrinterDialogs() override { QFile::remove(DataPath(kPrintDefIni)); }

    // Null if no widget has exactly this text. The callers use the result at once, so the texts in
    // the tests have to follow the language file.
    template <class Button> static Button* Find(const QWidget& dialog, const QString& text)
    {
        for (Button* button : dialog.findChildren<Button*>())
            if (button->text() == text)
                return button;
        return nullptr;
    }
    // The field beside a label.
    template <class Field> static Field* FieldOf(const QWidget& dialog, const QString& text)
    {
        // Works only for a label that was given a buddy, and gives null if that is of another type
        // than Field.
        return qobject_cast<Field*>(Find<QLabel>(dialog, text)->buddy());
    }
    static void SelectFilmSize(const QWidget& dialog, const QString& id)
    {
        for (auto* list : dialog.findChildren<QListWidget*>())
            if (const auto items = list->findItems(id, Qt::MatchExactly); !items.isEmpty())
                list->setCurrentItem(items.first());
    }
    static void Type(QLineEdit* field, const QString& text)
    {
        field->setText(text);
        // setText() clears the modified flag and doesn't emit editingFinished(), unlike typing.
        // Both are made up for here, the flag first, so that a handler finds it set.
        field->setModified(true);
        Q_EMIT field->editingFinished();
    }

    // Members are built in the order of their declaration, so each pointer has to stay above the
    // service that is made from it.
    std::shared_ptr<TTranslation> m_translation = std::make_shared<TTranslation>();
    ScopedService<ITranslation> m_texts{m_translation};
    std::shared_ptr<TDICOMPrinterList> m_printers = std::make_shared<TDICOMPrinterList>();
    ScopedService<TDICOMPrinterList> m_service{m_printers};
};

}

TEST_F(PrinterDialogs, ANewPrinterIsTestedAndAdded)
{
    REQUIRE_PROVIDER();
    DicomserviceConfig().ServerAeTitle = QStringLiteral("TESTS");
    const TProvider provider("0000");
    TfrmPrintAddNew dialog;
    // Gives a check that can be repeated while waiting. It keeps its own copy of the text, as the
    // argument is gone by then, and asks for the labels anew each time.
    const auto says = [&](const QString& text) {
        return [&dialog, text] {
            const auto labels = dialog.findChildren<QLabel*>();
            return std::ranges::any_of(
                labels, [&](const QLabel* label) { return label->text().contains(text); });
        };
    };
    FieldOf<QSpinBox>(dialog, "Port")->setValue(provider.Node().port);
    Find<QPushButton>(dialog, "Test the connection")->click();
    EXPECT_TRUE(WaitFor(says("The printer answers.")));
    FieldOf<QSpinBox>(dialog, "Port")->setValue(9); // nobody listens there
    // Checked without waiting: a new port has to take back the answer of the old one at once.
    EXPECT_FALSE(says("The printer answers.")());
    Find<QPushButton>(dialog, "Test the connection")->click();
    EXPECT_TRUE(WaitFor(says("No Response")));

    auto* name = FieldOf<QLineEdit>(dialog, "Description");
    auto* ok = Find<QPushButton>(dialog, "OK");
    for (const char* unusable : {" ", "default PARAMETERS", ".."}) {
        name->setText(unusable);
        EXPECT_FALSE(ok->isEnabled()) << unusable;
    }
    name->setText(" Lab ");
    ok->click();
    EXPECT_EQ(dialog.result(), QDialog::Accepted);

    // A second list reads the file, so this proves what was stored and not what the dialog held.
    TDICOMPrinterList again;
    again.LoadPrinters();
    ASSERT_TRUE(again.FindPrinter("Lab"));
    const TPrintParam params = again.FindPrinter("Lab")->GetParams();
    // This port gave no answer above and is stored all the same: a failed test of the connection
    // doesn't keep a printer from being added.
    EXPECT_EQ(params.port, 9);
    ASSERT_EQ(params.presets.size(), 3u);
    EXPECT_EQ(params.presets[1].ToText(),
        "STANDARD\\2,2; STANDARD\\2,2; PORTRAIT; 14INX17IN; ; CUBIC; BLACK; BLACK; MED; NORMAL; YES; 1");
    TfrmPrintAddNew second;
    // Differs from the stored "Lab" in case only, so the name counts as taken.
    FieldOf<QLineEdit>(second, "Description")->setText("LAB");
    EXPECT_FALSE(Find<QPushButton>(second, "OK")->isEnabled());
}

TEST_F(PrinterDialogs, AFileThatCantBeReadIsToldOfAfterOkOnly)
{
    const auto log = std::make_shared<TestLog>();
    const ScopedService<ILogMessage> service{log};
    QDir().mkpath(DataPath(kPrintDefIni)); // a folder in its place
    TfrmPrintAddNew dialog;
    FieldOf<QLineEdit>(dialog, "Description")->setText("Lab");
    // Neither opening the dialog nor typing a name may report the unreadable file.
    EXPECT_EQ(log->errors, QStringList());
    Find<QPushButton>(dialog, "OK")->click();
    EXPECT_EQ(log->errors.size(), 1);
    EXPECT_NE(dialog.result(), QDialog::Accepted);
    // The fixture removes a file only, so a folder would stay for the next test.
    QDir().rmdir(DataPath(kPrintDefIni));
}

TEST_F(PrinterDialogs, ChangesAreInForceAfterOkOnly)
{
    TPrintParam stored("Lab");
    // The same edits are made twice. Cancel goes first and has to leave the stored parameters as
    // they were, so the values checked at the end can only come from OK.
    for (const char* button : {"Cancel", "OK"}) {
        TfrmPrintConfig dialog(
            PrinterKind::Film, stored, [&](const TPrintParam& params) { stored = params; });
        const TPrintParam before = stored;
        FieldOf<QComboBox>(dialog, "Unit")->setCurrentIndex(1);
        // setCurrentIndex() doesn't emit activated(), which a user's choice would.
        Q_EMIT FieldOf<QComboBox>(dialog, "Unit")->activated(1);
        SelectFilmSize(dialog, "A4");
        EXPECT_EQ(FieldOf<QLineEdit>(dialog, "Height")->text(), "29.7");
        Type(FieldOf<QLineEdit>(dialog, "Height"), "25.4");
        Find<QCheckBox>(dialog, "PORTRAIT")->click();
        // The last one stays.
        for (const char* syntax :
            {"Implicit VR Little Endian", "Explicit VR Little Endian", "Explicit VR Big Endian"})
            Find<QCheckBox>(dialog, syntax)->click();
        FieldOf<QSpinBox>(dialog, "Largest density")->setValue(100);
        FieldOf<QSpinBox>(dialog, "Smallest density")->setValue(200);
        Type(FieldOf<QLineEdit>(dialog, "Host"), " film.clinic ");
        Type(FieldOf<QLineEdit>(dialog, "AE title"), " ");
        auto* add = Find<QPushButton>(dialog, "Add");
        for (auto* line : add->parentWidget()->findChildren<QLineEdit*>())
            line->setText("ROW\\ 1, 2");
        add->click();
        EXPECT_FALSE(add->isEnabled());
        EXPECT_EQ(stored, before);
        Find<QPushButton>(dialog, button)->click();
        EXPECT_EQ(stored == before, dialog.result() == QDialog::Rejected);
    }
    // 25.4 cm are 10 inches, which gives 3000 at 300 dots per inch. The untouched width of 21 cm
    // gives 2480.
    EXPECT_EQ(stored.GetFilmSize("A4").height, 3000);
    EXPECT_EQ(stored.GetFilmSize("A4").width, 2480);
    EXPECT_EQ(stored[PrintList::FilmOrientations].current, "LANDSCAPE");
    EXPECT_EQ(stored[PrintList::TransferSyntaxes].allowed, QStringList("1.2.840.10008.1.2.2"));
    EXPECT_EQ(stored[PrintList::DisplayFormats].allowed.last(), "ROW\\1,2");
    // The smallest density was set to 200, above the largest, and is brought down to that.
    EXPECT_EQ(stored.minDensity, 100);
    EXPECT_EQ(stored.host, "film.clinic");
    // A blank title falls back to the default one.
    EXPECT_EQ(stored.aeTitle, "DEFAULT_AE_TITLE");
}

TEST_F(PrinterDialogs, PresetNamesAreNewOnes)
{
    TfrmPrintAddPreset dialog({"Lung"});
    auto* ok = Find<QPushButton>(dialog, "OK");
    // Blanks around a name and its case don't count, so " lung " is the "Lung" that exists.
    const std::pair<const char*, bool> names[] = {{"Lung 2", true}, {" lung ", false}, {" ", false}};
    for (const auto& [name, isNew] : names) {
        dialog.findChild<QLineEdit*>()->setText(name);
        EXPECT_EQ(ok->isEnabled(), isNew) << name;
    }
}

TEST_F(PrinterDialogs, PresetsAreMovedWithinTheirListOnly)
{
    TPresetList list;
    list.resize(300, 200);
    list.Show({{.name = "Lung"}, {.name = "Bone"}});
    int moves = 0;
    QObject::connect(&list, &TPresetList::Moved, &list, [&] { ++moves; });
    // The rectangles are in coordinates of the viewport, so the events below are sent to that and
    // not to the list.
    const QPoint first = list.visualItemRect(list.item(0)).center();
    const QPoint second = list.visualItemRect(list.item(1)).center();
    for (const QPoint& end : {QPoint(900, 20), second}) {
        for (const auto& [type, place] :
            {std::pair(QEvent::MouseButtonPress, first), std::pair(QEvent::MouseButtonRelease, end)}) {
            QMouseEvent event(type, place, list.viewport()->mapToGlobal(place), Qt::LeftButton,
                Qt::LeftButton, Qt::NoModifier);
            QApplication::sendEvent(list.viewport(), &event);
        }
        // The count isn't reset between the rounds: it is 0 after the release outside the list,
        // which is 300 wide, and 1 after the one on the second item.
        EXPECT_EQ(moves, end == second);
    }
}
