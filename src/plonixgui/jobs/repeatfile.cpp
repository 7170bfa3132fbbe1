#include "jobs/repeatfile.h"

#include <algorithm>

#include <wx/clntdata.h>
#include <wx/translation.h>

#include <plonix/errors.h>
#include <plonix/job.h>
#include <plonix/jobfactory.h>
#include <plonix/newjob.h>
#include <plonix/product.h>
#include <plonix/rendernames.h>
#include <plonix/secrets.h>
#include <wx/wxplistbox.h>
#include <wx/wxplonixmessagebox.h>
#include <wx/wxpstring.h>
#include <zelk/calltrace.h>
#include <zelk/log.h>

#include "lists/questions.h"

namespace plonix {
namespace {

/// A repeated job is a new job of the user who repeats it.
constexpr const char* k_Omitted[] = {p_ID, p_Parent, p_Creator, p_Created};

bool IsOmitted(const String& name)
{
    return std::ranges::any_of(k_Omitted,
                               [&](const char* omitted) { return EqualNoCase(name, omitted); });
}

OptionMap ValuesToRepeat(const Job& job)
{
    const Job::RawValuesScope raw;
    OptionMap values{{p_Type, job.Type().ToString()},
                     {p_JobSummary, job.GetParameterString(p_JobSummary)}};
    const auto product = JobFactory::GetProduct(job.Type());
    for (size_t i = 0; product && i < product->GetParamCount(); i++) {
        const std::shared_ptr<const Parameter> parameter = product->GetParam(i);
        const String name = parameter->GetName();
        String value;
        if (!IsOmitted(name) && !IsSecret(*parameter) && job.GetParameter(name, value))
            values[name] = value;
    }
    if (job.Has(p_SceneFormats))
        values[p_SceneFormats] = job.Get(p_SceneFormats);
    return values;
}

/// The name and summary of a section, by which the user recognises it.
String Describe(const OptionMap& values)
{
    const auto summary = values.find(p_JobSummary);
    return values.at(p_Name) + (summary == values.end() ? String() : "  :  " + summary->second);
}

void ReportFailure(const Exception& e, const UID& type)
{
    wxString text = _("The selected Job could not be retrieved because ");
    if (e.Error() == FarmErr::UnknownProduct)
        text += _("the Product with ID\n\n") + ToWx(type.ToString()) + _("\n\ncould not be found.");
    else
        text += _("an error has occurred. Check the History.log file for more information.");
    text += _("\n\nPlease check with your system administrator to verify that the") + " "
        + _("Plonix Modules have been configured correctly.");
    wxPlonixMessageBox(text, "Bad Repeat");
}

}

RepeatFile::RepeatFile() = default;

RepeatFile& RepeatFile::Get()
{
    static auto& file = *new RepeatFile;
    return file;
}

void RepeatFile::LoadJobs()
{
    const Path path = Path(File::GetUserDir()) / "RepeatJobs.ini";
    try {
        const SetExceptionLevel level(this, LogLevel::Info);
        Load(path);
    } catch (const Exception&) {
        LogInfo("There are no jobs to repeat in " + path);
    }
}

void RepeatFile::PushJob(const Job& job)
{
    _CallEntry here;

    LoadJobs(); // another client of the same user can have added some
    const std::shared_ptr<Job> repeated = SDuplicateJob(job, /*copyDistributor=*/false);
    BeginAnew(*repeated, job);
    const OptionMap values = ValuesToRepeat(*repeated);
    const auto same = std::ranges::find_if(AllSections(), [&](const auto& section) {
        const auto matches = [&](const char* name) {
            const auto stored = section.second.find(name);
            const auto pushed = values.find(name);
            return stored != section.second.end() && pushed != values.end()
                && stored->second == pushed->second;
        };
        return matches(p_Name) && matches(p_JobSummary);
    });
    if (same != AllSections().end())
        ClearSection(String(same->first));

    // Times sort like their sections, so the first section is always the oldest.
    Time time = Time::CurrentTime();
    while (HasSection(std::to_string(time.TotalMilliseconds())))
        time += Time(1);
    InsertSection(std::to_string(time.TotalMilliseconds()));
    OptionsToFile(values, *this);

    SetRepeatCount(m_RepeatCount);
    Save();
}

void RepeatFile::SetRepeatCount(uint64 count)
{
    m_RepeatCount = count;
    while (AllSections().size() > count)
        ClearSection(String(AllSections().begin()->first));
}

void RepeatFile::FillList(wxpListBox& list) const
{
    for (const auto& [name, values] : std::views::reverse(AllSections())) {
        if (values.contains(p_Name))
            list.Append(ToWx(Describe({values.begin(), values.end()})),
                        new wxStringClientData(ToWx(name)));
    }
}

std::shared_ptr<Job> RepeatFile::RepeatJob(const wxpListBox& list, int entry) const
{
    _CallEntry here;

    const auto* section = dynamic_cast<wxStringClientData*>(list.GetClientObject(entry));
    if (!section || !ConfirmProducts(/*parent=*/nullptr))
        return nullptr;
    const Keys values = GetSection(FromWx(section->GetData()));
    const auto found = values.find(p_Type);
    const UID type = found == values.end() ? UID::Null : UID(found->second, /*throwOnError=*/false);
    if (!type)
        return nullptr;

    try {
        const std::shared_ptr<Job> job = JobFactory::CreateJob(type);
        for (const auto& [name, value] : values) {
            if (name %= p_SceneFormats) // which no parameter describes
                job->Set(p_SceneFormats, value);
            else if (!IsOmitted(name)) // older programs have stored some of them
                job->SetParameter(name, value);
        }
        return job;
    } catch (const Exception& e) {
        ReportFailure(e, type);
        return nullptr;
    }
}

}
