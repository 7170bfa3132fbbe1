#include <cwctype>

#include <wx/filedlg.h>

#include <wx/filedialogs.h>
#include <wx/wxpchoice.h>
#include <wx/wxpstring.h>

#include "support/input.h"

// The toolkit calls these. They follow the rules of Turkish, whose locale the machine may not have. A
// program with all tests of this directory calls them in the other tests, too.
extern "C" wint_t towlower(wint_t c) noexcept
{
    return c == 'I' ? L'ı' : c >= 'A' && c <= 'Z' ? c + 'a' - 'A' : c;
}
extern "C" wint_t towupper(wint_t c) noexcept
{
    return c == 'i' ? L'İ' : c >= 'a' && c <= 'z' ? c + 'A' - 'a' : c;
}

namespace plonix {
namespace {

using LetterCase = test::Gui;

TEST_F(LetterCase, IsThatOfTheNamesAndNotOfTheDesktop)
{
    ASSERT_EQ(wxString("I").Lower(), L"ı");
    for (const char* const text : {"çizgi indigo", "ÇİZGİ INDIGO", "Çizgi Indigo", "çızgı ındıgo"})
        EXPECT_EQ(ToLower(text), "çizgi indigo") << text;
}

TEST_F(LetterCase, DoesNotMatterWhenAnEntryIsTyped)
{
    auto* const choice = test::ShowInFrame([](wxWindow* parent) {
        const wxString entries[] = {"Generic Script", "imgcvt", "Indigo Renderer"};
        return new wxpChoice(parent, wxID_ANY, wxDefaultPosition, wxDefaultSize,
                             wxArrayString(std::size(entries), entries));
    });
    choice->SetFocus();
    wxUIActionSimulator().Text("indigo");
    EXPECT_TRUE(test::PumpUntil([&] { return choice->GetStringSelection() == "Indigo Renderer"; }));
}

TEST_F(LetterCase, DoesNotHideFiles)
{
    struct Dialog : wxModalDialogHook {
        int Enter(wxDialog* dialog) override
        {
            wildcard = dynamic_cast<wxFileDialog&>(*dialog).GetWildcard();
            return wxID_CANCEL;
        }
        wxString wildcard;
    } dialog;
    dialog.Register();
    AskForFile(nullptr, FilePurpose::Open, {.wildcard = "Scenes|*.mi"});
    EXPECT_EQ(dialog.wildcard, "Scenes|*.mi;*.MI");
}

}
}
