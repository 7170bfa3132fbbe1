#include "menus/aboutdlg.h"

#include <algorithm>

#include <wx/intl.h>
#include <wx/sizer.h>

#include <plonix/messenger.h>
#include <wx/wxpbutton.h>
#include <wx/wxppanel.h>
#include <wx/wxpstatictext.h>
#include <wx/wxpstring.h>
#include <zelk/application.h>
#include <zelk/platform.h>

namespace plonix {
namespace {

constexpr const char* k_DateFormat = "%Y-%m-%d";

/// Returns one number and its unit, at least a minute.
wxString TimeSince(Time start)
{
    using namespace std::chrono;
    const Time passed = std::max(Time::CurrentTime() - start, Time(minutes(1)));
    return ToWx(passed.FormatDuration(Time::Minutes, Time::Days, Time::Minutes, /*space=*/true,
                                      /*width=*/0, ' ', Time(hours(1000 * 24))));
}

}

AboutDlg::AboutDlg(wxWindow* parent)
    : wxPlonixDlg(parent, _("About Plonix"), "About", /*modal=*/true)
{
    const wxSizerFlags row = wxSizerFlags().Expand().Border(wxALL, 10);
    wxBoxSizer* const sizer = StartControls();
    auto* const heading = new wxBoxSizer(wxVERTICAL);
    heading->Add(NewStatic(_("Plonix GUI"), /*bold=*/true, /*italic=*/true, /*sizeChange=*/6),
                 wxSizerFlags().Centre().Border(wxALL, 10));
    heading->Add(NewStatic(ToWx(VER_STRING(k_PlonixVersion))), wxSizerFlags().Centre());
    heading->Add(
        NewStatic(ToWx("Released " + k_ReleaseDate.Format(k_DateFormat, /*toLocal=*/false))),
        wxSizerFlags().Centre());
    heading->SetMinSize(280, -1); // for the dialog's title
    sizer->Add(heading, row);
    sizer->Add(NewLine(), row);
    if (Messenger::IsConnected()) {
        AddMaster(*sizer);
    } else {
        sizer->AddStretchSpacer();
        sizer->Add(NewStatic(_("Not Connected")), wxSizerFlags().Centre());
        sizer->AddStretchSpacer();
    }

    sizer->Add(NewLine(), row);
    auto* const close = new wxpButton(this, wxID_CANCEL, _("Close"));
    close->SetDefault();
    sizer->Add(close, wxSizerFlags().Centre().Border(wxALL, 10));
}

void AboutDlg::AddMaster(wxSizer& sizer)
{
    const wxSizerFlags sides = wxSizerFlags().Border(wxLEFT | wxRIGHT, 10);
    auto* const machine = new wxBoxSizer(wxHORIZONTAL);
    machine->Add(NewStatic(_("Connected to:")));
    machine->AddSpacer(5);
    machine->Add(NewStatic(ToWx(Messenger::MasterMachineName()), /*bold=*/true));
    sizer.Add(machine, sides);

    auto* const grid = new wxFlexGridSizer(/*cols=*/2, /*vgap=*/3, /*hgap=*/3);
    grid->AddGrowableCol(1);
    const auto add = [&](const wxString& label, const wxString& value) {
        grid->Add(NewStatic(label));
        grid->Add(NewStatic(value));
    };
    add(_("Version:"), ToWx(VER_STRING(Messenger::MasterVersion())));
    add(_("Released:"),
        ToWx(Messenger::MasterReleaseDate().Format(k_DateFormat, /*toLocal=*/false)));
    add(_("Port:"), wxString::Format("%u", Messenger::MasterPort()));
    add(_("Online:"), TimeSince(Messenger::MasterStartTime()));
    add(_("Connected:"), TimeSince(Messenger::ConnectedTime()));
    sizer.Add(grid, wxSizerFlags(sides).Expand());

    sizer.Add(NewLine(), wxSizerFlags().Expand().Border(wxALL, 10));
    sizer.AddStretchSpacer();
    wxpStaticText* const message = NewStatic(ToWx(Messenger::MasterMessage()));
    message->Wrap(400);
    sizer.Add(message, sides);
}

}
