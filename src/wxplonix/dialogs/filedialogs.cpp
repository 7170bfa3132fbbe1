#include <wx/filedialogs.h>

#include <gtk/gtk.h>
#include <wx/dirdlg.h>
#include <wx/filedlg.h>
#include <wx/msgdlg.h>
#include <wx/tokenzr.h>

#include <wx/wxpstring.h>
#include <zelk/file.h>

namespace plonix {
namespace {

/// GTK compares names exactly: "*.*" would hide files without an extension, and "*.pj" a file that
/// was saved as "SHOT.PJ".
wxString ForGTK(const wxString& wildcard)
{
    wxArrayString parts = wxStringTokenize(wildcard, "|", wxTOKEN_RET_EMPTY_ALL);
    for (size_t i = 1; i < parts.size(); i += 2)
        parts[i] = parts[i] == "*.*" ? "*" : parts[i] + ";" + ToWx(FromWx(parts[i]).MakeUpper());
    return wxJoin(parts, '|', '\0');
}

bool ShowsAllFiles(const wxFileDialog& dialog)
{
    const wxArrayString parts = wxStringTokenize(dialog.GetWildcard(), "|", wxTOKEN_RET_EMPTY_ALL);
    const size_t pattern = 2 * std::max(dialog.GetFilterIndex(), 0) + 1;
    return pattern >= parts.size() || parts[pattern] == "*";
}

/// "shot.v003" has no extension. But with all files in view, the user may want another one.
Path WithExtension(const Path& path, const String& extension, bool allFiles)
{
    if (extension.Empty() || (allFiles && path.Leaf().Contains(".")))
        return path;
    const String ending = extension.StartsWith(".") ? extension : "." + extension;
    if (path.Right(ending.Length()) %= ending)
        return path;
    return path + ending;
}

/// "Save" would make the user fear for an existing file.
void RenameSaveButton(const wxFileDialog& dialog)
{
    GtkWidget* const button =
        gtk_dialog_get_widget_for_response(GTK_DIALOG(dialog.GetHandle()), GTK_RESPONSE_ACCEPT);
    gtk_button_set_label(GTK_BUTTON(button), _("Select").utf8_str());
}

bool MayReplace(wxWindow* parent, const Path& path)
{
    if (!File::Exists(path))
        return true;
    const wxString question = wxString::Format(
        _("The file already exists:\n\n%s\n\nDo you want to replace it?"), ToWx(path));
    return wxMessageBox(question, _("Save"), wxYES_NO | wxNO_DEFAULT | wxICON_WARNING, parent)
        == wxYES;
}

}

Path AskForFile(wxWindow* parent, FilePurpose purpose, const FileDialogOptions& options)
{
    // In a dialog that opens files, GTK would search for a name that is typed.
    const int style = purpose == FilePurpose::Open ? wxFD_OPEN | wxFD_FILE_MUST_EXIST : wxFD_SAVE;
    Path folder = options.folder;
    String name = options.name;
    for (;;) {
        wxFileDialog dialog(parent, options.prompt.empty() ? _("Select a file") : options.prompt,
                            ToWx(folder), ToWx(name),
                            options.wildcard.empty() ? "*" : ForGTK(options.wildcard), style);
        if (purpose == FilePurpose::Name)
            RenameSaveButton(dialog);
        if (dialog.ShowModal() != wxID_OK)
            return {};
        const Path chosen = FromWx(dialog.GetPath());
        if (purpose != FilePurpose::Save)
            return chosen;
        const Path path = WithExtension(chosen, options.extension, ShowsAllFiles(dialog));
        if (MayReplace(parent, path))
            return path;
        folder = chosen.Branch();
        name = chosen.Leaf();
    }
}

Path AskForFolder(wxWindow* parent, const wxString& prompt, const Path& folder)
{
    wxDirDialog dialog(parent, prompt, ToWx(folder));
    return dialog.ShowModal() == wxID_OK ? Path(FromWx(dialog.GetPath())) : Path();
}

}
