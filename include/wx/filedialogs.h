#pragma once

#include <wx/string.h>

#include <zelk/path.h>

class wxWindow;

namespace plonix {
using namespace zelk;

enum class FilePurpose {
    Open,
    Name, ///< The file need not exist: it may be written later, or be on another machine.
    Save
};

struct FileDialogOptions {
    wxString prompt{}; ///< The toolkit's own if empty.
    Path folder{};
    String name{};
    /// Pairs of label and pattern: "Job Files (*.pj)|*.pj|All Files (*.*)|*.*". The pattern "*.*"
    /// matches all files, also those without an extension.
    wxString wildcard{};
    /// Appended to the name of a new file that does not end with it. With or without the dot. If the
    /// user has chosen to see all files, only a name without any extension gets it.
    String extension{};
};

/// Asks for the path of a file. For saving, an existing file is only returned if the user agrees to
/// replace it. Returns an empty path on Cancel.
Path AskForFile(wxWindow* parent, FilePurpose purpose, const FileDialogOptions& options = {});

/// Asks for a directory. Returns an empty path on Cancel.
Path AskForFolder(wxWindow* parent, const wxString& prompt, const Path& folder = Path());

}
