#pragma once

#include <wx/string.h>

class wxWindow;

namespace plonix {

/// Asks for one line of text. Returns an empty string if the user cancels.
wxString wxpGetTextFromUser(const wxString& prompt, const wxString& title,
                            const wxString& value = wxString(), wxWindow* parent = nullptr);

}
