#include "farm/watcher.h"

#include <algorithm>

#include "farm/engineinfo.h"
#include "farm/jobinfo.h"

namespace plonix {
namespace {

template <class Info>
vector<Watcher<Info>*>& AllWatchers()
{
    static auto& watchers = *new vector<Watcher<Info>*>;
    return watchers;
}

template <class Info>
bool IsAlive(const Watcher<Info>* watcher)
{
    return std::ranges::find(AllWatchers<Info>(), watcher) != AllWatchers<Info>().end();
}

}

template <class Info>
Watcher<Info>::Watcher()
{
    AllWatchers<Info>().push_back(this);
}

template <class Info>
Watcher<Info>::~Watcher()
{
    std::erase(AllWatchers<Info>(), this);
}

template <class Info>
bool Watcher<Info>::SetTo(std::shared_ptr<Info> record)
{
    if (record == m_Record)
        return false;
    m_Record = std::move(record);
    m_Changed = true;
    return true;
}

template <class Info>
void Watcher<Info>::MarkChanged(const UID& id)
{
    for (Watcher* watcher : AllWatchers<Info>()) {
        if (watcher->m_Record && watcher->m_Record->ID() == id)
            watcher->m_Changed = true;
    }
}

template <class Info>
void Watcher<Info>::MarkAll()
{
    for (Watcher* watcher : AllWatchers<Info>())
        watcher->m_Changed = true;
}

template <class Info>
void Watcher<Info>::UpdateMarked()
{
    // An update may create or destroy watchers. New ones are updated at the next tick.
    const vector<Watcher*> watchers = AllWatchers<Info>();
    for (Watcher* watcher : watchers) {
        if (!IsAlive(watcher) || !watcher->m_Changed || !watcher->IsVisible())
            continue;
        watcher->m_Changed = false;
        watcher->OnUpdate();
    }
}

template class Watcher<JobInfo>;
template class Watcher<EngineInfo>;

}
