// What every service of the registry answers, and how to ask an object for another of its interfaces.
#pragma once

#include <QString>

#include <memory>

class IRegisteredInterface
{
public:
    virtual ~IRegisteredInterface() = default;

    virtual QString GetServiceName() const = 0;

    // Called once, after start-up has registered everything.
    virtual void Initialize() { }
    // Called once, at shut-down.
    virtual void Finalize() { }
};

// The object as another of its interfaces; null when it lacks it.
template <class I, class T> std::shared_ptr<I> Supports(const std::shared_ptr<T>& object)
{
    return std::dynamic_pointer_cast<I>(object);
}

template <class I, class T> I* Supports(T* object)
{
    return dynamic_cast<I*>(object);
}
