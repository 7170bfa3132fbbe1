#include <plonix/plonixobject.h>

#include <algorithm>
#include <optional>

#include <zelk/exception.h>
#include <zelk/format.h>
#include <zelk/inifile.h>
#include <zelk/instream.h>
#include <zelk/log.h>
#include <zelk/outstream.h>

namespace plonix {
namespace {

using ObjectState = PlonixObject::Snapshot;

/// The first byte of the binary form.
enum ObjectForm : unsigned char { k_NameAndNoteForm = 0, k_ValuesForm = 1 };

/// Ends the search for an inherited value when the parents form a cycle.
constexpr int k_MaxAncestors = 64;

SharedGuarded<map<UID, ObjectState>>& ObjectRegistry()
{
    static auto& registry = *new SharedGuarded<map<UID, ObjectState>>;
    return registry;
}

std::optional<ObjectState> FindRegistered(const UID& id)
{
    const auto registry = ObjectRegistry().Read();
    const auto found = registry->find(id);
    return found == registry->end() ? std::nullopt : std::optional(found->second);
}

ObjectState StateToRegister(const PlonixObject& object, const char* method)
{
    ObjectState state = object.GetSnapshot();
    if (!state.id) {
        Exception::Throw("PlonixObject", method, Err::BadArgument,
                         "you must supply an object with a valid ID to merge");
    }
    return state;
}

String InheritedValue(UID parent, std::string_view name)
{
    for (int i = 0; parent && i < k_MaxAncestors; ++i) {
        const std::optional<ObjectState> ancestor = FindRegistered(parent);
        if (!ancestor)
            break;
        if (const String* value = ancestor->values.Find(name))
            return *value;
        parent = ancestor->parent;
    }
    return {};
}

/// Returns the ID that a reserved name addresses, or null for the name of a value.
UID ObjectState::* ReservedMember(std::string_view name)
{
    if (EqualNoCase(name, p_ID))
        return &ObjectState::id;
    return EqualNoCase(name, p_Parent) ? &ObjectState::parent : nullptr;
}

void MergeState(ObjectState& target, const ObjectState& source)
{
    if (!target.parent)
        target.parent = source.parent;
    target.values = target.values.With(source.values);
}

void LogTransfer(const char* operation, const ObjectState& state)
{
    if (WouldLog(LogLevel::Debug)) {
        LogDebug(SFormat("%s PlonixObject: %s %s with %zu values", operation,
                         state.id.ToString().c_str(), state.parent.ToString().c_str(),
                         state.values.Size()));
    }
}

void ReadNameAndNoteForm(InStream& in, PlonixObject& object)
{
    UID id;
    String name, note;
    in.Get(id);
    in.Get(name);
    in.Get(note);

    object.SetID(id);
    object.SetName(name);
    object.SetNote(note);
}

ObjectState ReadValuesForm(InStream& in)
{
    constexpr unsigned k_MaxReserved = 64; // the count is untrusted

    ObjectState state;
    unsigned count = 0;
    in.Get(state.id);
    in.Get(state.parent);
    in.Get(count);

    vector<Values::Entry> entries;
    entries.reserve(std::min(count, k_MaxReserved));
    while (entries.size() < count) {
        auto& [name, value] = entries.emplace_back();
        in.Get(name);
        in.Get(value);
    }
    state.values = Values(std::move(entries));
    return state;
}

bool Take(std::string_view& text, char c)
{
    const bool found = text.starts_with(c);
    text.remove_prefix(found);
    return found;
}

/// Reads a string in quotes, with its escaped quotes and backslashes.
std::optional<String> TakeQuoted(std::string_view& text)
{
    const auto isSpecial = [](char c) { return c == '"' || c == '\\'; };

    if (!Take(text, '"'))
        return std::nullopt;
    for (String inner;;) {
        const size_t length = std::ranges::find_if(text, isSpecial) - text.begin();
        inner += text.substr(0, length);
        text.remove_prefix(length);
        if (Take(text, '"'))
            return inner;
        if (text.size() < 2 || !isSpecial(text[1]))
            return std::nullopt;
        inner += text[1];
        text.remove_prefix(2);
    }
}

/// Reads options in the form that Save writes, into an object that keeps its IDs if the text has none.
/// Returns nothing for another form. This is several times as fast as StringToOptions, and a client
/// of a large farm reads a million options when it connects.
std::optional<ObjectState> ReadSavedOptions(std::string_view text, ObjectState state)
{
    if (!Take(text, '{'))
        return std::nullopt;

    vector<Values::Entry> entries;
    do {
        std::optional<String> name = TakeQuoted(text);
        std::optional<String> value = name && Take(text, ':') ? TakeQuoted(text) : std::nullopt;
        if (!value)
            return std::nullopt;
        if (const auto member = ReservedMember(*name))
            (state.*member).FromString(*value);
        else if (entries.empty() || String::ciless()(entries.back().first, *name))
            entries.emplace_back(std::move(*name), std::move(*value));
        else
            return std::nullopt; // of several with the same name, the last one counts
    } while (Take(text, ','));
    if (text != "}")
        return std::nullopt;
    entries.shrink_to_fit();
    state.values = Values(std::move(entries));
    return state;
}

}

PlonixObject::PlonixObject(bool generateID, const UID& parent)
    : m_State({UID(generateID), parent, {}})
{
}

PlonixObject::PlonixObject(const UID& id) : m_State({id, UID::Null, {}}) {}

PlonixObject::PlonixObject(Snapshot snapshot) : m_State(std::move(snapshot)) {}

PlonixObject::PlonixObject(const PlonixObject& other) : m_State(other.GetSnapshot()) {}

PlonixObject& PlonixObject::operator=(const PlonixObject& other)
{
    Clone(other);
    return *this;
}

void PlonixObject::Clone(const PlonixObject& other)
{
    if (&other != this)
        m_State.Exchange(other.GetSnapshot());
}

void PlonixObject::Merge(const PlonixObject& other)
{
    const Snapshot source = other.GetSnapshot();
    Modify([&](Snapshot& state) { MergeState(state, source); });
}

UID PlonixObject::ID() const
{
    return m_State.Lock()->id;
}

UID PlonixObject::Parent() const
{
    return m_State.Lock()->parent;
}

void PlonixObject::SetID(const UID& id)
{
    m_State.Lock()->id = id;
}

void PlonixObject::SetParent(const UID& parent)
{
    m_State.Lock()->parent = parent;
}

String PlonixObject::Get(std::string_view name, bool inherit) const
{
    if (const auto member = ReservedMember(name))
        return Inspect([&](const Snapshot& state) { return state.*member; }).ToString();

    // A snapshot would contend for the reference count that all copies of this object share.
    UID parent;
    {
        const auto state = m_State.Lock();
        if (const String* value = state->values.Find(name))
            return *value;
        parent = state->parent;
    }
    return inherit && Inherits() ? InheritedValue(parent, name) : String();
}

bool PlonixObject::Set(std::string_view name, const String& value)
{
    if (const auto member = ReservedMember(name)) {
        Modify([&](Snapshot& state) { (state.*member).FromString(value); });
        return true;
    }

    const bool inherited = Inherits() && CompareToParent(Parent(), name, value);
    Modify([&](Snapshot& state) {
        state.values = inherited ? state.values.Without(name) : state.values.With(name, value);
    });
    return !inherited;
}

bool PlonixObject::Clear(std::string_view name)
{
    return Modify([&](Snapshot& state) {
        if (const auto member = ReservedMember(name))
            return static_cast<bool>(std::exchange(state.*member, UID::Null));

        const size_t before = state.values.Size();
        state.values = state.values.Without(name);
        return state.values.Size() < before;
    });
}

bool PlonixObject::Has(std::string_view name) const
{
    return m_State.Lock()->values.Find(name);
}

vector<String> PlonixObject::GetNames() const
{
    set<String, String::ciless> names = {p_ID, p_Parent};
    for (const auto& [name, value] : GetValues())
        names.insert(name);
    return {names.begin(), names.end()};
}

Values PlonixObject::GetValues() const
{
    return m_State.Lock()->values;
}

PlonixObject::Snapshot PlonixObject::GetSnapshot() const
{
    return m_State.Copy();
}

void PlonixObject::Replace(std::string_view from, std::string_view to, bool exact)
{
    Modify([&](Snapshot& state) {
        vector<Values::Entry> entries(state.values.begin(), state.values.end());
        for (auto& [name, value] : entries)
            value.Replace(from, to, exact);
        state.values = Values(std::move(entries));
    });
}

void PlonixObject::Send(OutStream& out) const
{
    const Snapshot state = GetSnapshot();
    out.Put(static_cast<unsigned char>(k_ValuesForm));
    out.Put(state.id);
    out.Put(state.parent);
    out.Put(static_cast<unsigned>(state.values.Size()));
    for (const auto& [name, value] : state.values) {
        out.Put(name);
        out.Put(value);
    }
}

void PlonixObject::Read(InStream& in)
{
    unsigned char form = 0;
    in.Get(form);

    if (form == k_NameAndNoteForm) {
        ReadNameAndNoteForm(in, *this);
    } else if (form == k_ValuesForm) {
        const Snapshot read = ReadValuesForm(in);
        Modify([&](Snapshot& state) {
            state = {read.id, read.parent, read.values.With(state.values)};
        });
    } else {
        Exception::Throw("PlonixObject", "Read", Err::ReadFailed,
                         "binary data does not contain correct magic value");
    }
    LogTransfer("Read", GetSnapshot());
}

void PlonixObject::Save(String& text, const vector<String>& names, OptionsToStringMode mode) const
{
    const Snapshot state = GetSnapshot();
    text = OptionsToString(state.values.ToMap(), names, mode, state.id, state.parent);
}

void PlonixObject::Save(String& text, OptionsToStringMode mode) const
{
    const Snapshot state = GetSnapshot();
    text = OptionsToString(state.values, mode, state.id, state.parent);
}

String PlonixObject::ToString(OptionsToStringMode mode) const
{
    String text;
    Save(text, mode);
    return text;
}

void PlonixObject::Load(const String& text)
{
    Snapshot state = GetSnapshot();
    if (std::optional<Snapshot> saved = ReadSavedOptions(text, state))
        state = std::move(*saved);
    else
        state.values = Values(StringToOptions(text, &state.id, &state.parent));
    m_State.Exchange(std::move(state));
}

void PlonixObject::Save(IniFile& file) const
{
    const Snapshot state = GetSnapshot();
    OptionsToFile(state.values.ToMap(), file);
    file.SetValue(p_ID, state.id.ToString());
    file.SetValue(p_Parent, state.parent.ToString());
    LogTransfer("Save", state);
}

void PlonixObject::Load(IniFile& file)
{
    OptionMap keys;
    file.ResetCurrentKey();
    for (String name, value; file.GetNextValue(name, value);)
        keys[name] = value;

    Modify([&](Snapshot& state) {
        for (const char* name : {p_ID, p_Parent}) {
            if (UID id; id.FromString(keys[name]))
                state.*ReservedMember(name) = id;
            keys.erase(name);
        }
        state.values = state.values.With(Values(keys));
    });
}

PlonixObject PlonixObject::Find(const UID& id)
{
    return PlonixObject(FindRegistered(id).value_or(Snapshot{id, UID::Null, {}}));
}

void PlonixObject::Insert(const PlonixObject& object)
{
    const Snapshot state = StateToRegister(object, "Insert");
    const auto registry = ObjectRegistry().Lock();
    if (const auto [entry, added] = registry->emplace(state.id, state); !added)
        MergeState(entry->second, state);
}

void PlonixObject::Replace(const PlonixObject& object)
{
    const Snapshot state = StateToRegister(object, "Replace");
    ObjectRegistry().Lock()->insert_or_assign(state.id, state);
}

bool PlonixObject::Erase(const UID& id)
{
    return ObjectRegistry().Lock()->erase(id) > 0;
}

bool PlonixObject::CompareToParent(const UID& parent, std::string_view name, const String& value,
                                   bool exact)
{
    const std::optional<Snapshot> state = parent ? FindRegistered(parent) : std::nullopt;
    const String* held = state ? state->values.Find(name) : nullptr;
    return held && (exact ? *held == value : *held %= value);
}

}
