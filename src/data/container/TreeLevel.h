// What all levels of the patient tree have in common.
#pragma once

#include "data/container/KeyedList.h"
#include "foundation/identity/DicomIdfrs.h"
#include "interfaces/DataContainer.h"

// The numbers by which the identifier service knows a node and those above it; -1 for the levels below it.
struct NodeKeys
{
    int patient = -1;
    int study = -1;
    int series = -1;
    int instance = -1;

    friend bool operator==(const NodeKeys&, const NodeKeys&) = default;
};

NodeKeys KeysOf(const TDicomIdfrs& identifiers);
// Looks up the texts of the keys.
TDicomIdfrs IdentifiersOf(const NodeKeys& keys);

// The part of a node that looks up: its keys and its parent. A node keeps both after it was taken out of the
// tree.
template <class Parent, int NodeKeys::*OwnKey> class TTreeNode
{
public:
    int GetKey() const { return m_key; }
    NodeKeys GetKeys() const
    {
        const std::lock_guard lock(m_nodeMutex);
        return m_keys;
    }
    TDicomIdfrs GetIdentifiers() const { return IdentifiersOf(GetKeys()); }
    std::shared_ptr<Parent> GetParent() const
    {
        const std::lock_guard lock(m_nodeMutex);
        return m_parent.lock();
    }
    // Null while the node hangs in no tree.
    std::shared_ptr<TPatientsList> GetRoot() const
    {
        const auto parent = GetParent();
        return parent ? parent->GetRoot() : nullptr;
    }

    // Called by the parent that takes the node in.
    void SetParent(const std::shared_ptr<Parent>& parent)
    {
        NodeKeys keys = parent->GetKeys();
        keys.*OwnKey = m_key;
        const std::lock_guard lock(m_nodeMutex);
        m_parent = parent;
        m_keys = keys;
    }

protected:
    explicit TTreeNode(const NodeKeys& keys)
        : m_key(keys.*OwnKey)
        , m_keys(keys)
    {
    }

private:
    const int m_key;
    mutable std::mutex m_nodeMutex;
    std::weak_ptr<Parent> m_parent;
    NodeKeys m_keys;
};

// The part of a node that looks down: its children, in the order in which they came. The main thread changes
// the tree and is told of it, any thread may read it. No lock is held while listeners are told.
//
// Self makes children (MakeChild), names the events that tell of them (kAdded, kRemoved, kCleared), and may
// do its own part by ChildAdded, ChildRemoved and ChildrenCleared.
template <class Self, class Child>
class TTreeLevel : public KeyedList<Child>, public std::enable_shared_from_this<Self>
{
public:
    using ChildPtr = std::shared_ptr<Child>;

    ChildPtr GetOrAdd(int key)
    {
        ChildPtr child = this->Find(key);
        if (!child) {
            child = This().MakeChild(key);
            Add(child);
        }
        return child;
    }
    // Gives the child's index.
    int Add(const ChildPtr& child)
    {
        const int index = this->GetCount();
        Insert(index, child);
        return index;
    }
    void Insert(int index, const ChildPtr& child)
    {
        if (!child)
            throw Exception(QStringLiteral("Invalid Type"));
        child->SetParent(this->shared_from_this()); // first, since readers may find the child at once
        child->ParentChanged();
        KeyedList<Child>::Insert(index, child->GetKey(), child);
    }

    // Empties everything below this node, which itself stays where it is.
    void ClearAll()
    {
        for (const ChildPtr& child : this->GetReadAccess())
            child->ClearAll();
        this->Clear();
    }

    template <class Action> void ForEachInstance(const Action& action) const
    {
        for (const ChildPtr& child : this->GetReadAccess())
            child->ForEachInstance(action);
    }

    // Called when this node hangs in another place, as the keys of all nodes below it change, too.
    void ParentChanged()
    {
        for (const ChildPtr& child : this->GetReadAccess()) {
            child->SetParent(this->shared_from_this());
            child->ParentChanged();
        }
    }

protected:
    void ChildAdded(const ChildPtr&) { }
    void ChildRemoved(const ChildPtr&) { }
    void ChildrenCleared() { }

    template <class Call> void WithRoot(Call call)
    {
        if (const auto root = This().GetRoot())
            call(*root);
    }

private:
    void ItemAdded(const ChildPtr& child, int index) final
    {
        WithRoot([&](auto& root) { root.Register(*child); });
        This().ChildAdded(child);
        WithRoot([&](auto& root) { root.Tell(Self::kAdded, child, index); });
    }
    // Without children this node leaves its own parent as well.
    void ItemRemoved(const ChildPtr& child, int formerIndex) final
    {
        const auto self = this->shared_from_this();
        WithRoot([&](auto& root) {
            root.Unregister(*child);
            root.Tell(Self::kRemoved, child, formerIndex);
        });
        This().ChildRemoved(child);
        if (this->GetCount() == 0)
            This().LeaveParent();
    }
    void ItemsCleared(const SharedList<ChildPtr>& children) final
    {
        WithRoot([&](auto& root) {
            for (const ChildPtr& child : children)
                root.Unregister(*child);
            root.Tell(Self::kCleared, This());
        });
        This().ChildrenCleared();
    }

    Self& This() { return static_cast<Self&>(*this); }
};
