#include "farm/farmstatus.h"

#include <utility>

#include <zelk/format.h>

#include "farm/enginelist.h"
#include "farm/joblist.h"
#include "farm/worklist.h"

namespace plonix {
namespace {

int s_Changed = 0;
String s_Engines;
String s_Jobs;
String s_Work;

}

void FarmStatus::MarkChanged(Part part)
{
    s_Changed |= part;
}

bool FarmStatus::Update()
{
    const int changed = std::exchange(s_Changed, 0);
    if (changed & Engines) {
        const EngineList::Counts engines = EngineList::GetCounts();
        s_Engines = SFormat("%llu Engines (%llu Available, %llu Active)", engines.total,
                            engines.online, engines.active);
    }
    if (changed & Jobs) {
        const JobList::Counts jobs = JobList::GetCounts();
        s_Jobs = SFormat("%llu Jobs (%llu Active, %llu Finished)", jobs.total, jobs.active,
                         jobs.finished);
    }
    if (changed & Work)
        s_Work = SFormat("%zu Work", WorkList::GetCount());
    return changed;
}

String FarmStatus::GetText()
{
    String text;
    for (const String& part : {s_Engines, s_Jobs, s_Work}) {
        if (!text.Empty() && !part.Empty())
            text += "   |   ";
        text += part;
    }
    return text;
}

void FarmStatus::Clear()
{
    s_Changed = 0;
    s_Engines.Clear();
    s_Jobs.Clear();
    s_Work.Clear();
}

}
