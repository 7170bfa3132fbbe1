#pragma once

#include <functional>
#include <limits>
#include <memory>

#include <zelk/string.h>

namespace plonix {

using namespace zelk;

class Job;

/// A menu entry that clients offer on the jobs of a product.
///
/// Any number of threads can read a command that is not being edited.
class Command {
public:
    enum Flag : int {
        ForParent = 0x1, // offered on jobs
        ForChild = 0x2, // offered on units of work
        ForHistory = 0x4, // offered on history entries
        Separator = std::numeric_limits<int>::min() // a separator line; bit 31
    };

    /// Returns the sub-menu items of the named command for a job, separated by ';'.
    using Itemizer = std::function<String(const String& command, const Job& job)>;

    explicit Command(int flags = 0) : m_Flags(flags) {}
    void Clone(const std::shared_ptr<const Command>& other) { *this = *other; }

    const String& GetName() const { return m_Name; }
    void SetName(const String& name) { m_Name = name; }

    int GetFlags() const { return m_Flags; }
    void SetFlags(int flags) { m_Flags = flags; }
    bool IsForParent() const { return m_Flags & ForParent; }
    bool IsForChild() const { return m_Flags & ForChild; }
    bool IsForHistory() const { return m_Flags & ForHistory; }
    bool IsSeparator() const { return m_Flags & Separator; }

    String GetHelp() const;
    void SetHelp(const String& text);
    /// The help as it is stored and serialised: either a help ID or the full string.
    const String& GetStoredHelp() const { return m_Help; }
    void SetStoredHelp(const String& help) { m_Help = help; }
    void ExpandHelp() { m_Help = GetHelp(); }
    void SimplifyHelp() { SetHelp(m_Help); }

    const String& GetRestrictionName() const { return m_Restriction; }
    void SetRestrictionName(const String& name) { m_Restriction = name; }

    const String& GetItemizer() const { return m_Itemizer; }
    void SetItemizer(const String& name) { m_Itemizer = name; }
    /// Returns an empty string if the command's itemizer is not installed.
    String Itemize(const Job& job) const;

    // The process-wide itemizers. Thread-safe; names are case-sensitive.

    static void InstallSubMenuItemizer(const String& name, Itemizer itemizer);
    static vector<String> GetAllItemizers();

private:
    String m_Name;
    int m_Flags;
    String m_Help;
    String m_Restriction;
    String m_Itemizer;
};

}
