#include <algorithm>

#include <plonix/appqueries.h>
#include <plonix/engine.h>
#include <plonix/job.h>
#include <plonix/jobfactory.h>
#include <plonix/jobhandlers.h>
#include <plonix/product.h>
#include <zelk/format.h>
#include <zelk/log.h>

#include "base/startup.h"

namespace plonix {
namespace {

/// Adapts a function of a job to a get handler, which a product can also attach to an engine option.
Product::GetHandler ReadFromJob(String (*read)(const Job&))
{
    return [read](const PlonixObject& object, const String&) {
        const Job* job = dynamic_cast<const Job*>(&object);
        return job ? read(*job) : String();
    };
}

/// Makes a get handler that describes the engine in "WorkEngine", falling back to its ID.
Product::GetHandler ReadFromWorkEngine(String (*read)(const Engine&))
{
    return [read](const PlonixObject& object, const String&) {
        UID id;
        if (!id.FromString(object.Get(p_WorkEngine)))
            return String();
        const String text = read(AppQueries::Current().GetEngineByID(id));
        return text.Empty() ? id.ToString() : text;
    };
}

String AddressOrHostname(const Engine& engine)
{
    const auto address = engine.FindAddress(std::chrono::seconds(1));
    return address ? address->AddressAsString() : engine.Hostname();
}

std::shared_ptr<const Parameter> DescriptionOf(const PlonixObject& job, const String& name)
{
    return JobFactory::GetTypeParameterInfo(UID(job.Get(p_Type), /*throwOnError=*/false), name);
}

void ShowInNote(PlonixObject& job, const String& name, const String& text)
{
    const auto parameter = DescriptionOf(job, name);
    job.SetNote((parameter ? parameter->GetNiceName() : name) + ": " + text);
}

void _SetNote(PlonixObject& job, const String& name, const String& value)
{
    job.Set(name, value);
    if (!value.Empty())
        ShowInNote(job, name, value);
}

void _SetNoteAsTime(PlonixObject& job, const String& name, const String& value)
{
    job.Set(name, value);
    if (!value.Empty() && job.Parent())
        ShowInNote(job, name, Time(value.Int64()).FormatSpan("%H:%m:%s"));
}

bool ListHolds(const Parameter& list, const String& items, const Path& wanted)
{
    const Path unquoted = wanted.Dequote();
    // Searching a list of thousands of images is much cheaper than splitting it. Most are new, but
    // a worker that returns after an interruption repeats all that it could not report.
    if (!items.Contains(unquoted))
        return false;
    const String separator = list.List_GetSeparator();
    if ((separator + items + separator).Contains(separator + unquoted.Enquote() + separator))
        return true;
    return std::ranges::any_of(list.List_Unpack(items),
                               [&](const Path& item) { return item.Dequote() == unquoted; });
}

void SetInsteadOfAdding(PlonixObject& job, const String& name, const String& value,
                        const String& error)
{
    job.Set(name, value);
    job.SetNote(value);
    LogError(error);
}

void _AddStringToList(PlonixObject& job, const String& name, const String& value)
{
    const auto parameter = DescriptionOf(job, name);
    if (!parameter) {
        return SetInsteadOfAdding(
            job, name, value,
            "Parameter '" + name
                + "' asked to add to a list but has no parameter info to "
                  "allow that to work. Falling back to directly setting value.");
    }

    const String listName = parameter->GetSetting(set_AddStringToList_ListName, name);
    const auto list = DescriptionOf(job, listName);
    if (!list) {
        return SetInsteadOfAdding(job, listName, value,
                                  "Parameter '" + name + "' tried to add to list '" + listName
                                      + "' that has no parameter info. Falling back to direclty "
                                        "seting value.");
    }

    String items = job.Get(listName);
    const bool allowDuplicates = parameter->GetSetting(set_AddStringToList_AllowDuplicates).Bool();
    if (!allowDuplicates && (value.Empty() || ListHolds(*list, items, value)))
        return;

    if (!items.Empty())
        items += list->List_GetSeparator();
    job.Set(listName, items + Path(value).Enquote());
    job.SetNote(value);
}

}

void InstallJobHandlers()
{
    Product::InstallGetHandler(get_ProductName,
                               ReadFromJob([](const Job& job) { return job.TypeString(); }));
    Product::InstallGetHandler(get_PercentDone, ReadFromJob([](const Job& job) {
                                   return SFormat("%g", job.PercentDone());
                               }));
    Product::InstallGetHandler(
        get_WorkEngineName, ReadFromWorkEngine([](const Engine& engine) { return engine.Name(); }));
    Product::InstallGetHandler(get_WorkEngineAddress, ReadFromWorkEngine(AddressOrHostname));
    Product::InstallSetHandler(set_Note, _SetNote);
    Product::InstallSetHandler(set_NoteAsTime, _SetNoteAsTime);
    Product::InstallSetHandler(set_AddStringToList, _AddStringToList);
}

}
