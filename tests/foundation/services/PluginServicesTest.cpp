/*
 * Registers services under interfaces, finds them again and takes them through initialisation,
 * finalisation and destruction. The sample services write each step to a shared list, from which
 * the order of a whole life cycle can be compared at once.
 */
#include "foundation/services/PluginServices.h"

#include <gtest/gtest.h>

namespace {

QStringList events;

class IGreeter : public IRegisteredInterface
{
public:
    static constexpr char IID[] = "{70C5A1CE-5C61-4B8A-9C0B-6C4B8A2F3E11}";
};

// Unlike IGreeter this doesn't derive from IRegisteredInterface, so an object that has only this
// interface is no service.
class ICounter
{
public:
    static constexpr char IID[] = "{1F3C2C55-0B1E-4F0E-8E0B-1D5B6A7C8D22}";
    virtual ~ICounter() = default;
};

class Greeter : public IGreeter
{
public:
    explicit Greeter(const QString& name)
        : m_name(name)
    {
    }
    ~Greeter() override { events << "gone " + m_name; }

    QString GetServiceName() const override { return m_name; }
    void Initialize() override { events << "init " + m_name; }
    void Finalize() override
    {
        events << "final " + m_name;
        // The exception comes after the event is noted, so the list shows the attempt as well.
        if (m_name == "bad")
            throw Exception("broken");
    }

private:
    QString m_name;
};

class CountingGreeter : public Greeter, public ICounter
{
    using Greeter::Greeter;
};

class PluginServices : public testing::Test
{
protected:
    // The list is global and also receives the events of services destroyed at the end of the test
    // before, so it is emptied here.
    PluginServices() { events.clear(); }

    TPluginServices m_registry;
};

}

TEST_F(PluginServices, FindsTheFirstAndListsAllInOrder)
{
    const auto first = std::make_shared<Greeter>("first");
    const auto second = std::make_shared<CountingGreeter>("second");
    EXPECT_FALSE(m_registry.Find<IGreeter>());
    m_registry.Register<IGreeter>(first);
    m_registry.Register<IGreeter>(second);
    EXPECT_EQ(m_registry.Find<IGreeter>(), first);
    EXPECT_EQ(m_registry.All<IGreeter>(), (std::vector<std::shared_ptr<IGreeter>>{first, second}));

    EXPECT_FALSE(m_registry.Find<ICounter>()) << "not registered under this interface";
    // FindService also looks at services registered under other interfaces, and finds this one
    // through its second base class.
    EXPECT_EQ(m_registry.FindService<ICounter>(), second);

    m_registry.Unregister<IGreeter>(first);
    EXPECT_EQ(m_registry.Find<IGreeter>(), second);
    m_registry.Unregister<IGreeter>(second);
    EXPECT_TRUE(m_registry.AllServices().empty());
}

TEST_F(PluginServices, RefusesWhatIsNoService)
{
    struct Plain : ICounter
    {
    };
    m_registry.Register<ICounter>(std::make_shared<Plain>());
    EXPECT_FALSE(m_registry.Find<ICounter>());
}

TEST_F(PluginServices, ShutdownFinalisesEveryServiceOnceBeforeAnyGoes)
{
    // The registry is the only owner, so its shutdown destroys the services.
    m_registry.Register<IGreeter>(std::make_shared<Greeter>("bad"));
    m_registry.Register<ICounter>(std::make_shared<CountingGreeter>("late"));
    m_registry.InitializeAll();
    m_registry.FinalizeAll();
    m_registry.Shutdown();
    m_registry.Shutdown();
    // The failure of "bad" doesn't keep "late" from being finalised. FinalizeAll and two shutdowns
    // finalise each service once, in order of registration, and the services then go in reverse
    // order.
    EXPECT_EQ(
        events, (QStringList{"init bad", "init late", "final bad", "final late", "gone late", "gone bad"}));
}

TEST(RequireService, NamesWhatIsMissing)
{
    try {
        // This asks the shared registry, not one of a fixture, and relies on no IGreeter being
        // registered there.
        RequireService<IGreeter>("IGreeter");
        FAIL();
    } catch (const Exception& error) {
        EXPECT_EQ(error.Message(), "IGreeter not registered.");
    }
}
