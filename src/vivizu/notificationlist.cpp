#include "notificationlist.h"

#include <algorithm>

#include <wx/translation.h>

#include <wx/wxpstring.h>
#include <zelk/calltrace.h>
#include <zelk/log.h>

#include "notification.h"

namespace plonix {
namespace {

void LogChange(const char* what, const Notification& rule)
{
    LogStatus(what + rule.Describe() + (rule.OneTime ? " One Time" : " Repeating"));
}

}

void NotificationList::Load()
{
    try {
        m_Store.Load(m_Rules);
    } catch (const Exception& e) {
        Fail(wxTRANSLATE("The notification file did not load correctly.\n\n"), e);
    }
    std::ranges::for_each(m_Rules, m_Callbacks.added);
}

void NotificationList::Save()
{
    try {
        m_Store.Save(m_Rules);
    } catch (const Exception& e) {
        Fail(wxTRANSLATE("The notification file did not save correctly.\n\n"), e);
    }
}

void NotificationList::Fail(const char* problem, const Exception& e) const
{
    const String& reason = e.DebugMessage().Empty() ? e.Message() : e.DebugMessage();
    m_Callbacks.failed(FromWx(wxGetTranslation(problem)) + reason);
}

void NotificationList::Add(const std::shared_ptr<Notification>& rule)
{
    LogChange("Adding Notification: ", *rule);
    m_Rules.push_back(rule);
    m_Callbacks.added(rule);
    Save();
}

void NotificationList::Remove(int index)
{
    if (index < 0 || index >= std::ssize(m_Rules))
        return;
    LogChange("Removing Notification: ", *m_Rules[index]);
    Erase(index);
    Save();
}

void NotificationList::Erase(int index)
{
    m_Rules.erase(m_Rules.begin() + index);
    m_Callbacks.removed(index);
}

int NotificationList::Find(const std::shared_ptr<Notification>& rule) const
{
    const auto found = std::ranges::find(m_Rules, rule);
    return found == m_Rules.end() ? -1 : static_cast<int>(found - m_Rules.begin());
}

void NotificationList::Process(int event, const std::shared_ptr<Job>& job, const FarmMirror& farm)
{
    _CallEntry here;

    const size_t before = m_Rules.size();
    for (int i = 0; i < std::ssize(m_Rules);) {
        const std::shared_ptr<Notification> rule = m_Rules[i];
        if (!rule->Notify(event, job, farm) || !rule->OneTime) {
            ++i;
            continue;
        }
        LogInfo("... Deleting One-Time Event");
        Erase(i);
    }
    if (m_Rules.size() != before)
        Save();
}

}
