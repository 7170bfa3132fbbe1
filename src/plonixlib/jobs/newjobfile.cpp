// Reads job files that people and their scripts have written.

#include <algorithm>
#include <ranges>

#include <plonix/job.h>
#include <plonix/jobdependencies.h>
#include <plonix/jobfactory.h>
#include <plonix/jobfile.h>
#include <plonix/mergenames.h>
#include <plonix/product.h>
#include <plonix/rendernames.h>
#include <plonix/utf8.h>
#include <zelk/calltrace.h>
#include <zelk/filefinder.h>
#include <zelk/format.h>

namespace plonix {
namespace {

/// Remembers the order of the jobs that its user has written. Also counts those in sections that it
/// merges or skips.
class OrderedJobFile : public JobFile {
public:
    size_t TypeCount() const { return m_TypeCount; }
    const map<UID, size_t>& Places() const { return m_Places; }

private:
    void ChangingKey(const String& section, const String& key, bool) override
    {
        if (!(key %= p_Type))
            return;
        if (UID id; id.FromString(section))
            m_Places.try_emplace(id, m_TypeCount);
        ++m_TypeCount;
    }

    map<UID, size_t> m_Places;
    size_t m_TypeCount = 0;
};

/// The scene of a job, and the places of its images. Other parameters that can hold paths can also hold
/// commands, or paths of another machine.
constexpr const char* k_SceneAndImages[] = {
    p_Scene,     p_SceneNameFormat,  "Project",     p_Output,     p_ImageOutput,
    "RenderDir", "RenderOutputPath", p_ImageFormat, "InSequence", "OutSequence"};

/// Returns whether a scene exists whose name can contain references to the frame.
bool HasAnyFrame(String scene)
{
    scene.RegexReplace(R"(\$\([^)]*\))", "*");
    return FileFinder().Find(scene);
}

/// Looks only for the first name that is not UTF-8, because the rest of the path may not exist yet.
bool ExistsInLatin1(const Path& path)
{
    const auto begin = std::ranges::mismatch(path, ConvertLatin1(path)).in1 - path.begin();
    const String name = path.Left(path.FindOneOf(k_AnySlash, begin));
    return HasAnyFrame(name) && !HasAnyFrame(ConvertLatin1(name));
}

/// Does so for each path in a value, which can be a command or a list.
bool HasPathInLatin1(String value, const Path& directory)
{
    // Puts each path on a line of its own. Only the first one, and those in quotes, can contain blanks.
    value.RegexReplace("'(/[^']*)'", R"("$1")"); // a shell takes either quotes
    value.RegexReplace(R"re([\s=;]((\w:)?[/\\][^\s;"]*))re", "\n$1\n");
    value.Replace("\"", "\n");
    for (const auto line : std::views::split(std::string_view(value), '\n')) {
        const Path path = Path(std::string_view(line.begin(), line.end())).TranslateToLocal();
        if (path != ConvertLatin1(path)
            && ExistsInLatin1(path.IsAbsolute() ? path : directory / path))
            return true;
    }
    return false;
}

/// Python on Windows writes Latin-1. All values stay as they are if the disk has such names, too.
void ConvertValues(const list<std::shared_ptr<Job>>& jobs, const Path& directory)
{
    vector<std::tuple<Job*, String, String>> converted;
    for (const std::shared_ptr<Job>& job : jobs) {
        for (const auto& [name, text] : job->GetValues()) {
            const String value = ConvertLatin1(text);
            if (value == text)
                continue;
            if (HasPathInLatin1(text, directory))
                return;
            converted.emplace_back(job.get(), name, value);
        }
    }
    for (const auto& [job, name, value] : converted)
        job->Set(name, value);
}

/// Makes the paths of a job's scene and images absolute if they are relative to the directory of its job
/// file, because engines do not know where that was.
void MakePathsAbsolute(Job& job, const Product& product, const Path& file)
{
    const Path directory = file.MakeAbsolute().Branch();
    const auto makeAbsolute = [&directory](const String& path) -> String {
        const bool isFixed = path.Empty() || Path(path).IsAbsolute() || path.StartsWith("$(");
        return isFixed ? path : (directory / path).MakeAbsolute();
    };

    const String start = job.Get(p_StartDirectory);
    if (!start.Empty()) {
        job.Set(p_StartDirectory, makeAbsolute(start));
        // Without a scene here, the names are relative to the start directory, as in a saved job.
        const String scene = makeAbsolute(job.Get(p_Scene));
        if (scene == job.Get(p_Scene) || !HasAnyFrame(scene))
            return;
    }
    // The renderer writes such images into its own directory.
    const bool keepsImages = !start.Empty() || job.Get(p_ImageFormat) == job.Get(p_SceneFormats);
    // Maya looks for its output directory in the project.
    const bool keepsRenderDir = !job.Get("Project").Empty();

    for (const auto& parameter : product.PathParameters()) {
        const String& name = parameter->GetName();
        const String value = job.Get(name);
        if (value.Empty() || std::ranges::count(k_SceneAndImages, name) == 0
            || (keepsImages && name == p_ImageFormat) || (keepsRenderDir && name == "RenderDir"))
            continue;

        if (parameter->GetType() == Parameter::FileList) {
            vector<String> paths = parameter->List_Unpack(value);
            std::ranges::transform(paths, paths.begin(), makeAbsolute);
            job.Set(name, parameter->List_Pack(paths));
        } else {
            job.Set(name, makeAbsolute(value));
        }
    }
}

/// Calls ReadJobValue for all values of a job, and gives them the spelling of their parameters, because
/// Python's configparser writes names in lowercase. Removes those that cannot be read, and returns the
/// reasons.
vector<String> ReadJobValues(Job& job, const map<UID, String>& pools)
{
    vector<String> reasons;
    vector<Values::Entry> values;
    for (const auto& [name, text] : job.GetValues()) {
        try {
            const auto parameter = JobFactory::GetTypeParameterInfo(job.Type(), name);
            // A switch is also found under its alternate name, which means the opposite.
            const bool hasName = parameter && (parameter->GetName() %= name);
            values.emplace_back(hasName ? parameter->GetName() : name,
                                ReadJobValue(job, name, text, pools));
        } catch (const Exception& e) {
            reasons.push_back(e.Message());
        }
    }
    job.Clone(PlonixObject({job.ID(), job.Parent(), Values(std::move(values))}));
    return reasons;
}

}

list<std::shared_ptr<Job>> ReadNewJobs(const Path& path, const map<UID, String>& pools,
                                       vector<String>* unreadable)
{
    _CallEntry here;

    OrderedJobFile jobs;
    jobs.ReadJobs(path, /*keepIDs=*/true);
    const map<UID, size_t>& places = jobs.Places();

    const auto refuse = [&path](const String& reason) {
        FileException::Throw(path, "JobFile", "ReadNewJobs", Err::BadArgument, reason,
                             LogLevel::Info);
    };
    if (places.size() < jobs.TypeCount()) {
        refuse(SFormat("%zu of %zu jobs cannot be read. Each \"Type\" needs a section of its own, "
                       "named by an ID such as 00000000-0000-0000-0000-000000000001",
                       jobs.TypeCount() - places.size(), jobs.TypeCount()));
    }
    if (jobs.empty())
        refuse("The file contains no jobs");
    jobs.sort(
        [&](const auto& a, const auto& b) { return places.at(a->ID()) < places.at(b->ID()); });

    ConvertValues(jobs, path.MakeAbsolute().Branch());
    vector<String> reasons;
    for (const std::shared_ptr<Job>& job : jobs) {
        std::ranges::copy(ReadJobValues(*job, pools), std::back_inserter(reasons));
        try {
            CheckDependencies(*job);
        } catch (const Exception& e) {
            reasons.push_back(e.Message());
        }
    }
    if (unreadable)
        *unreadable = std::move(reasons);
    else if (!reasons.empty())
        refuse(JoinStrings(reasons, "\n"));

    PrepareCopies(jobs); // drops whatever is no ID from the dependencies
    for (const std::shared_ptr<Job>& job : jobs) {
        // Checked last, because all earlier steps need it, too.
        const auto product = JobFactory::GetProduct(job->Type());
        if (!product)
            refuse("The connection to the Master was lost while the file was read");
        MakePathsAbsolute(*job, *product, path);
    }
    return jobs;
}

}
