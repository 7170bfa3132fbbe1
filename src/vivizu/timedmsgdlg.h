#pragma once

#include <chrono>

#include <wx/windowhelpers.h>
#include <wx/wxplonixframe.h>
#include <wx/wxtimed.h>
#include <zelk/time.h>

namespace plonix {
using namespace zelk;

class wxpStaticText;
class wxpTextCtrl;

/// A box that shows a message until the user closes it or its time is up. It destroys itself.
class TimedMsgDlg : public wxPlonixFrame, public wxTimed {
public:
    /// With this many boxes open, further messages are added to the newest one.
    static constexpr size_t k_MaxBoxes = 100;

    /// The null time means that the message stays until the user closes it.
    static void ShowMessage(const wxString& text, const Time& closeTime);

    ~TimedMsgDlg() override;

    void OnTimer() override { Tick(Time::CurrentTime()); }
    /// Does what is due at this time.
    void Tick(const Time& now);
    /// The base class would move the box when it becomes active, which is not when it appears.
    bool Show(bool show = true) override { return wxFrame::Show(show); }

private:
    TimedMsgDlg(const wxString& text, const Time& closeTime);

    void CreateControls(const wxString& text);
    void KeepPlace();
    void MakeWayForDialog();
    void AddMessage(const wxString& text, const Time& closeTime);

    static inline std::vector<TimedMsgDlg*> s_Boxes; // that are not closing, the newest last

    const CascadeIndex m_CascadeIndex;
    int m_Offset = 0; // from the place that the first box has
    Time m_CloseTime; // moves on while the box lies below a dialog
    Time m_LastTick = Time::CurrentTime();
    wxRect m_Place; // as the program or the user has last set it
    bool m_Corrected = false;
    const std::chrono::steady_clock::time_point m_Opened = std::chrono::steady_clock::now();
    bool m_BelowDialog = false;
    wxpTextCtrl* m_Text = nullptr;
    wxpStaticText* m_CountDown = nullptr; // null without a close time
};

}
