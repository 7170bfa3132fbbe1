#pragma once

#include <functional>

#include <zelk/exception.h>

#include "notificationstore.h"

namespace plonix {

class FarmMirror;
class Job;

/// The rules of this machine's user, in the order in which the window shows them. Every change is
/// stored. For the GUI thread only.
class NotificationList {
public:
    /// What the owner does when rules come and go. The problem is a message for the user.
    struct Callbacks {
        std::function<void(const std::shared_ptr<Notification>& rule)> added;
        std::function<void(int index)> removed;
        std::function<void(const String& problem)> failed;
    };

    explicit NotificationList(Callbacks callbacks) : m_Callbacks(std::move(callbacks)) {}

    void Load();
    /// Stores the rules. Call it after changing one.
    void Save();

    void Add(const std::shared_ptr<Notification>& rule);
    /// Ignores an index that does not exist.
    void Remove(int index);
    /// Returns -1 if the rule has been removed.
    int Find(const std::shared_ptr<Notification>& rule) const;
    const Notifications& Rules() const { return m_Rules; }

    /// Runs the rules that match the event, and removes those of them that fire only once.
    void Process(int event, const std::shared_ptr<Job>& job, const FarmMirror& farm);
    void Clear() { m_Rules.clear(); }

private:
    void Erase(int index);
    void Fail(const char* problem, const Exception& e) const;

    const Callbacks m_Callbacks;
    NotificationStore m_Store;
    Notifications m_Rules;
};

}
