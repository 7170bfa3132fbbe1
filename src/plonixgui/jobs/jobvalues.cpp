#include "jobs/jobvalues.h"

#include <algorithm>
#include <ranges>

#include <plonix/commonvalues.h>
#include <plonix/job.h>
#include <plonix/jobfactory.h>
#include <plonix/jobnames.h>
#include <plonix/parametervalues.h>
#include <plonix/product.h>
#include <plonix/rendernames.h>
#include <plonix/repeatmergejob.h>

#include "properties/propertydisplay.h"
#include "properties/replacement.h"

namespace plonix {
namespace {

using Names = std::initializer_list<const char*>;

constexpr Names k_ProgramValues = {p_Executable,  p_MergeExecutable, p_CommandString, p_Output,
                                   p_ImageOutput, p_ImageFormat,     p_SceneFormats};
/// Values of each job that no row shows.
constexpr Names k_HiddenValues = {p_IncludeEngines, p_ExcludeEngines, p_SceneFormats};

bool IsOneOf(const String& name, Names names)
{
    return std::ranges::any_of(names, [&](const char* other) { return name %= other; });
}

/// Removes a value, and those that follow from it.
void Forget(DetectedValues& detected, const String& name)
{
    detected.erase(name);
    vector<String> following;
    for (const auto& [other, found] : detected) {
        if (found.source %= name)
            following.push_back(other);
    }
    for (const String& other : following)
        Forget(detected, other);
}

bool HasRow(const Parameter& parameter)
{
    return parameter.GetType() == Parameter::Parameters
        || (parameter.IsParameter() && !parameter.HasNoInputDisplay() && !IsGroup(parameter));
}

}

String InOneLine(String options)
{
    return options.ReplaceAny("\r\n", " ");
}

// The product

UID JobValues::Type() const
{
    return m_Product ? m_Product->GetType() : UID::Null;
}

const Parameter* JobValues::FindRow(const String& name) const
{
    const Parameter* const parameter = m_Product ? m_Product->FindParam(name) : nullptr;
    return parameter && HasRow(*parameter) ? parameter : nullptr;
}

String JobValues::GetProgram() const
{
    const Parameter* const program = m_Product ? m_Product->FindParam(p_Executable) : nullptr;
    return program && !program->GetDefault().Empty() ? program->GetDefault() : Type().ToString();
}

String JobValues::GetProgramOf(const String& name) const
{
    const Parameter* const row = FindRow(name);
    const bool isGroup = row && row->GetType() == Parameter::Parameters;
    return isGroup || IsOneOf(name, k_ProgramValues) ? GetProgram() : String();
}

void JobValues::SetProduct(std::shared_ptr<const Product> product)
{
    const UID type = Type();
    const String program = GetProgram();
    m_Product = std::move(product);
    if (type != Type()) {
        for (Entered& each : m_Entered) {
            std::erase_if(each.detected,
                          [](const auto& found) { return !(found.first %= p_Name); });
            each.detection = Entered::k_Due;
        }
    } else if (program != GetProgram()) { // an administrator has moved it
        m_Loaded[GetProgram()] = m_Loaded[program];
        for (Entered& each : m_Entered) {
            if (each.program == program)
                each.program = GetProgram();
        }
    }
}

// Values

void JobValues::Load(const OptionMap& values)
{
    m_Entered.clear();
    m_Loaded.clear();
    for (const auto& [name, value] : values)
        Set(name, value);
}

OptionMap JobValues::Read(const Job& job) const
{
    JobValues read;
    read.m_Product = JobFactory::GetProduct(job.Type());
    const Job::RawValuesScope storedValues;
    for (const auto& [name, value] : read.GetAll())
        read.Set(name, job.GetParameterString(name));
    if (job.IsFinished())
        read.Set(p_Status, "0"); // a copy of the job would be pending
    read.Set(p_IncludeEngines, UIDsToString(job.IncludeEngines()));
    read.Set(p_ExcludeEngines, UIDsToString(job.ExcludeEngines()));
    read.Set(p_SceneFormats,
             Path(job.Get(p_SceneFormats)).TranslateToLocal()); // like "ImageFormat"
    read.SetProduct(m_Product);
    return read.GetAll();
}

OptionMap JobValues::GetAll() const
{
    OptionMap values;
    if (!m_Product)
        return values;
    for (const Parameter& parameter : m_Product->GetParams()) {
        if (HasRow(parameter))
            values[parameter.GetName()] = Get(parameter.GetName());
    }
    for (const char* const name : k_HiddenValues)
        values[name] = Get(name);
    return values;
}

const String* JobValues::Find(const String& name) const
{
    for (const Entered& each : m_Entered | std::views::reverse) {
        const auto found = each.detected.find(name);
        const bool isDetected = found != each.detected.end();
        if ((isDetected || (each.name %= name)) && IsVisible(each))
            return isDetected ? &found->second.value : &each.value;
    }
    const auto values = m_Loaded.find(GetProgramOf(name));
    if (values == m_Loaded.end())
        return nullptr;
    const auto found = values->second.find(name);
    return found == values->second.end() ? nullptr : &found->second;
}

String* JobValues::Find(const String& name)
{
    return const_cast<String*>(std::as_const(*this).Find(name));
}

String JobValues::Get(const String& name) const
{
    const String* const value = Find(name);
    if (value && !value->Empty())
        return *value;
    const Parameter* const row = FindRow(name);
    return row && !row->HasNoParamDefault() ? row->GetDefault() : String();
}

void JobValues::Set(const String& name, const String& value)
{
    if (value == Get(name))
        return; // otherwise an entered default would no longer count as entered
    const Parameter* const row = FindRow(name);
    String* const old = Find(name);
    String& stored = old ? *old : m_Loaded[GetProgramOf(name)][name];
    stored = row && value == row->GetDefault() ? String() : value;
    if (row && row->GetType() == Parameter::Parameters)
        stored = InOneLine(stored);
}

void JobValues::Replace(const String& from, const String& to, bool exact)
{
    const OptionMap before = GetAll(); // with the defaults
    vector<std::shared_ptr<const Product>> products = {m_Product};
    std::ranges::transform(JobFactory::ListProducts(), std::back_inserter(products),
                           JobFactory::GetProduct);
    const auto replace = [&](const String& name, String& value) {
        const auto owner = std::ranges::find_if(
            products, [&](const auto& each) { return each && each->FindParam(name); });
        if (owner == products.end() || IsReplaceable(*(*owner)->FindParam(name)))
            value.Replace(from, to, exact);
    };

    OptionMap shown = before;
    for (auto& [name, value] : shown)
        replace(name, value);
    for (auto& [program, values] : m_Loaded) {
        for (auto& [name, value] : values)
            replace(name, value);
    }
    for (Entered& each : m_Entered) {
        replace(each.name, each.value);
        for (auto& [name, found] : each.detected)
            replace(name, found.value);
        if (each.detection == Entered::k_Running)
            each.detection = Entered::k_Due; // the result would have the old text
    }
    for (const auto& [name, value] : shown)
        Set(name, value);

    if (!shown.contains(p_Scene) || shown.at(p_Scene) == before.at(p_Scene))
        return;
    // Another scene has other frames. What was replaced stays, and so does an output or a project that
    // the user has chosen.
    Enter(p_Scene, shown.at(p_Scene));
    shown.erase(p_Scene);
    vector<String>& kept = m_Entered.back().kept;
    const bool hasGuess = !shown.at(p_SceneFormats).Empty();
    for (const auto& [name, value] : shown) {
        const bool isImage = IsOneOf(name, {p_ImageFormat, p_SceneFormats});
        const bool isFound = IsOneOf(name, k_ValuesOfScene) || (name %= p_SceneNameFormat);
        if (value.Empty() || (isImage && hasGuess) || (isFound && value == before.at(name)))
            continue;
        Set(name, value);
        kept.push_back(name);
        if (isImage)
            kept.push_back(p_SceneFormats); // they are no guess
    }
}

// What the user has entered

/// An output that was entered since the last submission is that of the next job, whatever renders it.
bool JobValues::IsVisible(const Entered& entered) const
{
    return entered.program == GetProgramOf(entered.name)
        || (!entered.isSubmitted && IsOneOf(entered.name, {p_Output, p_ImageOutput}));
}

void JobValues::Remove(const String& name)
{
    std::erase_if(m_Entered,
                  [&](const Entered& each) { return (each.name %= name) && IsVisible(each); });
    for (Entered& each : m_Entered)
        Forget(each.detected, name);
}

void JobValues::Enter(const String& name, const String& value)
{
    Remove(name);
    if (name %= p_ImageFormat)
        Enter(p_SceneFormats, k_Empty);
    if (name %= p_Scene) { // another one has other images and files
        Set(p_SceneNameFormat, k_Empty);
        for (auto& [program, values] : m_Loaded) {
            String& images = values[p_ImageFormat];
            String& named = values[p_SceneFormats];
            if (!named.Empty() && images.StartsWith(named)) // the farm appends those that it learns
                images = named = k_Empty;
        }
    }
    m_Entered.push_back({.name = name,
                         .value = {},
                         .program = GetProgramOf(name),
                         .product = Type(),
                         .kept = {},
                         .detected = {}});
    Set(name, value);
    if (value == Get(name))
        m_Entered.back().value = value; // also the default, which can be another one later
}

bool JobValues::IsLost(const Entered& entered) const
{
    return !entered.isSubmitted && entered.product == Type() && !FindRow(entered.name)
        && !IsOneOf(entered.name, k_HiddenValues);
}

vector<String> JobValues::GetLost() const
{
    vector<String> names;
    for (const Entered& each : m_Entered) {
        if (IsLost(each))
            names.push_back(each.name);
    }
    return names;
}

void JobValues::OnSubmitted()
{
    std::erase_if(m_Entered, [this](const Entered& each) { return IsLost(each); });
    OptionMap kept;
    for (Entered& each : m_Entered) {
        if (!IsVisible(each))
            continue;
        if (FindRow(each.name))
            each.program = GetProgramOf(each.name);
        each.isSubmitted = true;
        for (const auto& [name, found] : each.detected) {
            // Another scene has other images, even if none are detected from it.
            const bool isImage = IsOneOf(name, {p_ImageFormat, p_SceneFormats});
            if (!(name %= each.name) && !(isImage && (found.source %= each.name)))
                kept[name] = found.value;
        }
    }
    for (const auto& [name, value] : kept) {
        Remove(name);
        Set(name, value);
    }
}

// Detection

std::optional<Detection> JobValues::StartDetection()
{
    const auto source = std::ranges::find_if(m_Entered, [this](const Entered& each) {
        return each.detection == Entered::k_Due && IsVisible(each) && FindRow(each.name)
            && JobFactory::CanAutoDetect(Type(), each.name);
    });
    if (source == m_Entered.end())
        return std::nullopt;

    source->detection = Entered::k_Running;
    source->id = ++m_LastID;
    Detection detection = {.id = source->id,
                           .type = Type(),
                           .source = source->name,
                           .values = GetAll(),
                           .kept = source->kept};
    // Another program may still lack what was kept, such as an output.
    std::erase_if(detection.kept, [this](const String& name) {
        return Get((name %= p_SceneFormats) ? p_ImageFormat : name).Empty();
    });
    for (auto other = m_Entered.begin(); other != m_Entered.end(); ++other) {
        // Another scene names the next job, but another product renders the same one.
        const bool stays = IsOneOf(other->name, k_ValuesOfScene) && !other->value.Empty()
            && (!other->isSubmitted || source->isSubmitted);
        if (IsVisible(*other) && (other > source || stays))
            detection.kept.push_back(other->name);
    }
    return detection;
}

bool JobValues::IsDetecting() const
{
    return std::ranges::count(m_Entered, Entered::k_Running, &Entered::detection) > 0;
}

bool JobValues::AddDetected(unsigned id, DetectedValues detected)
{
    const auto source = std::ranges::find(m_Entered, id, &Entered::id);
    if (source == m_Entered.end() || source->detection != Entered::k_Running)
        return false;
    source->detection = Entered::k_Done;
    for (auto later = source + 1; later != m_Entered.end(); ++later) {
        if (IsVisible(*later))
            Forget(detected, later->name);
    }
    detected.merge(source->detected); // the name that was found for another product
    source->detected = std::move(detected);
    return true;
}

void JobValues::CopyDetected(const JobValues& edited, unsigned id)
{
    const auto source = std::ranges::find(edited.m_Entered, id, &Entered::id);
    const auto same = std::ranges::find_if(m_Entered, [&](const Entered& each) {
        return source->isSubmitted && (each.name %= source->name)
            && each.program == source->program;
    });
    if (same != m_Entered.end())
        same->detected = source->detected;
}

}
