/*
 * Finds the factory that can read a file by asking one after another until an item comes back.
 * CreateItem sorts the factories, with the last successful one in front, and collects their
 * refusals through RefuseItem. These are logged only if every factory asked has failed, so a file
 * that one refuses and another reads leaves no error.
 */
#include "data/items/FactoryLookup.h"

#include "foundation/services/Log.h"
#include "foundation/services/PluginServices.h"

#include <QFileInfo>

namespace {

std::shared_ptr<IDataItem> Ask(IDataItemFactory& factory, const ItemSource& source)
{
    try {
        // An exception counts as null, so that one failing factory doesn't end the search.
        return factory.CreateItem(source);
    } catch (const std::exception& error) {
        LogMessage(factory.GetServiceName(), QStringLiteral("File Access"),
            source.fileName + QStringLiteral(": ") + QString::fromUtf8(error.what()), LogLevel::Debug);
        return nullptr;
    }
}

void LogRefusal(const QString& fileName, const ItemRefusal& refusal)
{
    LogMessage(refusal.factory, QStringLiteral("File Access"),
        '\'' + QFileInfo(fileName).fileName() + QStringLiteral("' ") + refusal.reason, LogLevel::Error);
}

bool IsUsual(const IDataItemFactory& factory)
{
    return factory.IsImageFactory() || factory.IsDicomFactory();
}

}

void RefuseItem(const ItemSource& source, const QString& factory, const QString& reason)
{
    // Without a list, as when a factory is called directly, the refusal is logged at once.
    if (source.refusals)
        source.refusals->push_back({factory, reason});
    else
        LogRefusal(source.fileName, {factory, reason});
}

std::shared_ptr<IDataItem> FactoryLookup::CreateItem(const ItemSource& source, Scope scope)
{
    std::vector<ItemRefusal> refusals;
    // A copy, so that the refusals go to the list of this search and the caller's source stays as
    // it is.
    ItemSource asked = source;
    asked.refusals = &refusals;
    auto factories = TPluginServices::Instance().All<IDataItemFactory>();
    if (scope == Scope::Usual)
        std::erase_if(factories, [](const auto& factory) { return !IsUsual(*factory); });
    // The last factory is loaded once, as a change by another thread during the sort would upset
    // the ranks. With usual A and B, unusual C and B last, the order is B, A, C. C stays behind
    // even when it was last; equal ranks keep their order.
    std::ranges::stable_sort(factories, [last = m_last.load()](const auto& a, const auto& b) {
        const auto rank = [=](const auto& factory) {
            return !IsUsual(*factory) ? 2 : factory.get() == last ? 0 : 1;
        };
        return rank(a) < rank(b);
    });

    for (const auto& factory : factories)
        if (auto item = Ask(*factory, asked)) {
            // Kept for comparison only: the pointer is never followed.
            m_last = factory.get();
            return item;
        }
    for (const ItemRefusal& refusal : refusals)
        LogRefusal(source.fileName, refusal);
    return nullptr;
}
