#include "configdlg.h"

#include <wx/sizer.h>

#include <plonix/plonixapp.h>
#include <wx/wxpcheckbox.h>
#include <wx/wxpstatictext.h>
#include <wx/wxpstring.h>
#include <wx/wxptextctrl.h>

#include "analysis.h"

namespace plonix {

ConfigDlg::ConfigDlg(wxWindow* parent)
    : wxPlonixDlg(parent, _("Analysis Settngs"), "ConfigDlg", /*modal=*/true)
{
    const AnalysisSettings settings = AnalysisSettings::Read(PlonixApp::GetOptions());
    const struct {
        const char* key;
        wxString label, before, after; // the last two surround the text box
        double value;
    } rows[] = {
        {o_MinSize, _("Minimum Image Size: "), "", _("Bytes"), double(settings.minSize)},
        {o_FrameOffset, _("Frame Offset: "), _("Compare with"), _("frames before and after"),
         double(settings.frameOffset)},
        {o_SizeVariation, _("Size Variation: "), _("Allow"), _("% variation from neighbors"),
         settings.sizeVariation},
        {o_Refresh, _("Refresh: "), _("Scan files every"), _("milliseconds"),
         double(settings.refresh.count())},
    };
    static_assert(std::size(rows) == std::tuple_size_v<decltype(m_Numbers)>);

    constexpr int k_Gap = 3;
    const auto centered = wxSizerFlags().CenterVertical();
    auto* grid = new wxFlexGridSizer(2, wxSize(8, 5));
    grid->AddGrowableCol(1);
    for (size_t i = 0; i < std::size(rows); ++i) {
        const auto& row = rows[i];
        const wxString text = wxString::Format("%.10g", row.value);
        m_Numbers[i] = {row.key, new wxpTextCtrl(this, wxID_ANY, text), text};
        UseASCIIDigits(m_Numbers[i].control);

        auto* controls = new wxBoxSizer(wxHORIZONTAL);
        if (!row.before.empty())
            controls->Add(NewStatic(row.before), wxSizerFlags(centered).Border(wxRIGHT, k_Gap));
        controls->Add(m_Numbers[i].control, wxSizerFlags(centered).Proportion(1));
        controls->Add(NewStatic(row.after), wxSizerFlags(centered).Border(wxLEFT, k_Gap));

        grid->Add(NewStatic(row.label), wxSizerFlags(centered).Right());
        grid->Add(controls, wxSizerFlags().Expand());
    }

    m_ShowedProgress = settings.showProgress;
    m_ShowProgress = new wxpCheckBox(this, wxID_ANY, _("Show file scan progress"));
    m_ShowProgress->SetValue(m_ShowedProgress);
    grid->Add(NewStatic(_("Display: ")), wxSizerFlags(centered).Right());
    grid->Add(m_ShowProgress, centered);

    wxBoxSizer* sizer = StartControls();
    sizer->Add(grid, wxSizerFlags(1).Expand().Border(wxALL, 8));
    AddButtons(sizer);
    sizer->SetSizeHints(this);
}

void ConfigDlg::SetOptions() const
{
    OptionsFile& options = PlonixApp::GetOptions();
    const OptionsFile::PauseAutoWrite pause(options);
    for (const Number& number : m_Numbers) {
        if (const wxString text = number.control->GetValue(); text != number.before)
            options.SetValue(o_Analysis, number.key, FromWx(text));
    }
    if (m_ShowProgress->GetValue() != m_ShowedProgress)
        options.SetValue(o_Analysis, o_ShowProgress, m_ShowProgress->GetValue());
}

}
