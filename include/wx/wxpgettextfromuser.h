#pragma once

#include <optional>

#include <wx/string.h>

class wxWindow;

namespace plonix {

enum class TextKind { Any, Numbers };

/// Asks for one line of text. Returns nothing if the user cancels.
std::optional<wxString> wxpAskForText(const wxString& prompt, const wxString& title,
                                      const wxString& value = wxString(),
                                      wxWindow* parent = nullptr, TextKind kind = TextKind::Any);

/// Does the same, but returns an empty string if the user cancels.
wxString wxpGetTextFromUser(const wxString& prompt, const wxString& title,
                            const wxString& value = wxString(), wxWindow* parent = nullptr);

}
