// Images, views and areas for tests of the patient tree.
#pragma once

#include "data/container/ViewsList.h"
#include "support/TestImageItem.h"
#include "support/TestViews.h"

// The pixel format is fixed, so these images differ only in the number they report, and a sort by
// instance number depends on that alone.
class NumberedImage : public TestImageItem
{
public:
    explicit NumberedImage(int instanceNumber = 0)
        : TestImageItem({.rows = 2,
            .columns = 2,
            .bitsAllocated = 16,
            .bitsStored = 16,
            .highBit = 15,
            .photometricInterpretation = "MONOCHROME2"})
        , m_instanceNumber(instanceNumber)
    {
    }
    int GetInstanceNumber() const override { return m_instanceNumber; }

private:
    int m_instanceNumber;
};

class StatefulView : public TestView
{
public:
    int savedStates = 0;
    bool destroying = false;

    void SaveState() override { ++savedStates; }
    void InitDestroy() override { destroying = true; }
};

class TestViewFactory : public IViewFactory
{
public:
    QString GetServiceName() const override { return QStringLiteral("Test views"); }
    int Accepts(const IDataItem&) const override { return 1; }
    // Makes a StatefulView, so a test can cast the result back to read savedStates and destroying.
    // The last argument has no effect.
    std::shared_ptr<IViewItem> CreateViewItem(const std::shared_ptr<IDataItem>& item, int) override
    {
        auto view = std::make_shared<StatefulView>();
        view->item = item;
        return view;
    }
};

// Remembers what it was told.
class ConnectedArea : public TestSeriesArea
{
public:
    // Grows in call order, and no method here empties it.
    QStringList events;

    // No connection and a connection without views both count as empty. The null test has to come
    // first, since the count is asked through the pointer.
    bool IsEmpty() const override { return !m_connection || m_connection->GetViews().GetCount() == 0; }
    std::shared_ptr<ISeries2SAConnection> GetConnection() const override { return m_connection; }
    // Null is a valid argument: it drops the connection held so far and is written down as "empty"
    // instead of "attached".
    void AttachConnection(const std::shared_ptr<ISeries2SAConnection>& connection) override
    {
        m_connection = connection;
        events << (connection ? "attached" : "empty");
    }
    void ViewAdded(int index) override { events << QStringLiteral("added %1").arg(index); }
    void ViewRemoved(int index) override { events << QStringLiteral("removed %1").arg(index); }
    void ViewsChanged() override { events << "changed"; }
    void ViewsCleared() override { events << "cleared"; }

private:
    std::shared_ptr<ISeries2SAConnection> m_connection;
};
