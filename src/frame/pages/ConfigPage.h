// A page of the configuration window: fields for the values of one configuration object, and what may happen
// to changes.
#pragma once

#include "foundation/texts/TextNumbers.h"
#include "frame/config/ConfigBase.h"
#include "frame/pages/Editor.h"

#include <QWidget>

class QGridLayout;
class QTabWidget;

class TConfigPage : public QWidget, private IConfigChangeNotification
{
    Q_OBJECT
public:
    // The fields edit the first object. With a second one, that is the one which the program works by: it
    // takes changes over when they are saved, and no sooner.
    explicit TConfigPage(TConfigBase& edited, TConfigBase* inForce = nullptr);

    void AddHeading(text::Number text);
    void AddField(text::Number label, const Editor& editor);
    void AddWide(const Editor& editor); // over the whole width
    // Each has a title, and adds its fields when it is asked to.
    QTabWidget* AddTabs(const std::vector<std::pair<text::Number, std::function<void()>>>& tabs);

    const TConfigBase& GetConfig() const { return m_config; }

    // Begins an edit with what the file holds now.
    void Open();
    // Ends the edit. What isn't saved is taken back.
    void Close();
    // Asks about changes. False when the page is to stay.
    bool MayClose();

    // Shows all values anew, after a change of something else that fields depend on.
    void ShowValues();

    bool HasChanges() const { return m_hasTyped || m_config.IsModified(); }
    bool Save(); // false after it has told why not
    void Cancel();
    void SetDefaults();

Q_SIGNALS:
    void Changed();

protected:
    bool eventFilter(QObject* watched, QEvent* event) override;

private:
    void ConfigurationChanged(TConfigBase& sender, const QString& key) override;
    void Add(const Editor& editor);
    void WatchTyping(QWidget& widget);
    void Typed();
    void StoreTyped();

    TConfigBase& m_config;
    TConfigBase* const m_inForce;
    QGridLayout* m_layout; // of the fields that are added
    std::vector<Editor> m_editors;
    bool m_isShowing = false;
    bool m_hasTyped = false; // something that no field has stored yet
    Subscription m_changes;
};
