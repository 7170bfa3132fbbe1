#pragma once

#include <zelk/string.h>

#include <wx/textcompleter.h>

#include <set>

namespace plonix {
using namespace zelk;

using AutoCompleteChoices = std::set<String, String::ciless>;

/// The names and choices of all products' parameters, and other words that the farm knows. Collected
/// by the first call.
const AutoCompleteChoices& GetAutoCompleteChoices();

/// Completes the last word of a text box.
class wxpAutoCompleter : public wxTextCompleter {
public:
    bool Start(const wxString& prefix) override;
    wxString GetNext() override;

private:
    String m_Typed;
    String m_Word; ///< In upper case.
    wxString m_Lead;
    AutoCompleteChoices::const_iterator m_Current;
};

} // namespace plonix
