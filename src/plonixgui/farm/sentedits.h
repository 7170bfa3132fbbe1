#pragma once

#include <algorithm>

#include <zelk/string.h>
#include <zelk/types.h>

namespace plonix {
using namespace zelk;

/// The values that the user has changed and sent, until the master reports them. A report can be older
/// than the latest edit.
template <class Value>
class SentEdits {
public:
    /// The value before the edits, followed by those that were sent.
    using Values = vector<Value>;

    /// `before` is what the master has reported. Later edits of the same value ignore it.
    void Add(const String& name, const Value& before, const Value& sent)
    {
        Values& values = m_Edits[name];
        if (values.empty())
            values.push_back(before);
        if (values.back() != sent)
            values.push_back(sent);
    }

    /// Forgets the edits up to the one that was reported, or all of them if it is somebody else's value.
    void OnReported(const String& name, const Value& reported)
    {
        const auto edit = m_Edits.find(name);
        if (edit == m_Edits.end())
            return;
        Values& values = edit->second;
        values.erase(values.begin(), std::ranges::find(values, reported));
        if (values.size() < 2)
            m_Edits.erase(edit);
    }

    bool Contains(const String& name) const { return m_Edits.contains(name); }
    auto begin() const { return m_Edits.begin(); }
    auto end() const { return m_Edits.end(); }

private:
    map<String, Values, String::ciless> m_Edits;
};

}
