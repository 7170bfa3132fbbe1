#pragma once

#include <plonix/values.h>
#include <zelk/guarded.h>
#include <zelk/uid.h>

namespace zelk {
class IniFile;
class InStream;
class OutStream;
}

namespace plonix {

inline constexpr const char* p_ID = "ID";
inline constexpr const char* p_Parent = "Parent";
inline constexpr const char* p_Name = "Name";
inline constexpr const char* p_Note = "Note";

/// An ID, a parent ID and named string values: the base of jobs and engines.
///
/// Names compare case-insensitively; "ID" and "Parent" address the two IDs. A value that the object
/// lacks is inherited from its parent, if that is in the process-wide registry.
///
/// Thread-safe: every operation is atomic. Copies are cheap, because they share the values.
class PlonixObject {
public:
    /// The whole state of an object at one moment.
    struct Snapshot {
        UID id;
        UID parent;
        Values values;
    };

    explicit PlonixObject(bool generateID = true, const UID& parent = UID::Null);
    explicit PlonixObject(const UID& id);
    explicit PlonixObject(Snapshot snapshot);
    PlonixObject(const PlonixObject& other);
    /// Calls `Clone`.
    PlonixObject& operator=(const PlonixObject& other);
    virtual ~PlonixObject() = default;

    /// Replaces both IDs and all values with those of `other`.
    virtual void Clone(const PlonixObject& other);
    /// Adds the values of `other`, replacing ours, and takes its parent if we have none.
    virtual void Merge(const PlonixObject& other);

    // Identity. Comparisons look only at the ID.

    UID ID() const;
    UID Parent() const;
    void SetID(const UID& id);
    void SetParent(const UID& parent);
    bool operator==(const PlonixObject& other) const { return ID() == other.ID(); }
    bool operator<(const PlonixObject& other) const { return ID() < other.ID(); }

    // Values

    /// Returns an empty string if there is no such value.
    virtual String Get(std::string_view name, bool inherit = true) const;
    /// A value that equals the parent's own is removed instead of stored, and false is returned.
    virtual bool Set(std::string_view name, const String& value);
    /// Returns false if there was nothing to remove.
    virtual bool Clear(std::string_view name);
    /// Ignores inherited values and the two IDs.
    bool Has(std::string_view name) const;

    String Name() const { return Get(p_Name); }
    String Note() const { return Get(p_Note); }
    void SetName(const String& name) { Set(p_Name, name); }
    void SetNote(const String& note) { Set(p_Note, note); }

    /// Returns true if the object has no values of its own.
    bool IsDefault() const { return GetValues().Empty(); }
    /// Returns the sorted names of the object's own values, with "ID" and "Parent" among them.
    vector<String> GetNames() const;
    /// Returns the object's own values. Later changes to the object do not affect the result.
    Values GetValues() const;
    Snapshot GetSnapshot() const;

    /// Replaces `from` with `to` in every value. Unless `exact`, case is ignored.
    void Replace(std::string_view from, std::string_view to, bool exact = true);

    // Serialisation. Secrets are not masked. A reader that throws leaves the object unchanged.

    virtual void Send(OutStream& out) const;
    /// Values that the object already holds take precedence over those in the stream.
    virtual void Read(InStream& in);

    virtual void Save(String& text, const vector<String>& names, OptionsToStringMode mode) const;
    virtual void Save(String& text, OptionsToStringMode mode) const;
    String ToString(OptionsToStringMode mode = OptionsToStringMode::Object) const;
    /// Replaces all values. An ID that the string does not mention stays as it is.
    virtual void Load(const String& text);

    /// Writes to the file's current section.
    virtual void Save(IniFile& file) const;
    /// Adds the keys of the file's current section, replacing values with the same name.
    virtual void Load(IniFile& file);

    // The registry of objects that others inherit from. It holds copies.

    /// Returns an object without values if the ID is not registered.
    static PlonixObject Find(const UID& id);
    /// Merges into an object that is already registered. Throws if the ID is null.
    static void Insert(const PlonixObject& object);
    /// Overwrites an object that is already registered. Throws if the ID is null.
    static void Replace(const PlonixObject& object);
    static bool Erase(const UID& id);
    /// Returns true if the registered object `parent` itself holds this value.
    static bool CompareToParent(const UID& parent, std::string_view name, const String& value,
                                bool exact = true);

protected:
    /// A class whose parent ID only names another object returns false, and inherits nothing.
    virtual bool Inherits() const { return true; }

    // These run `read(const Snapshot&)` and `change(Snapshot&)` under the object's lock, a leaf.

    template <class Reader>
    auto Inspect(Reader&& read) const
    {
        return m_State.With(std::forward<Reader>(read));
    }

    template <class Change>
    auto Modify(Change&& change)
    {
        return m_State.With(std::forward<Change>(change));
    }

private:
    Guarded<Snapshot> m_State;
};

}
