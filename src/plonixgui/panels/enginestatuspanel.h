#pragma once

#include <plonix/infoclient.h>
#include <wx/wxtimed.h>

#include "farm/watcher.h"
#include "lists/infopanel.h"

class wxFlexGridSizer;

namespace plonix {

class wxBarHistoryCtrl;

/// Shows an engine's machine with its memory and processor load, which it asks the machine for.
class EngineStatusPanel : public InfoPanel, public EngineWatcher, public wxTimed {
public:
    explicit EngineStatusPanel(wxWindow* parent);

    void DoHide() override;

private:
    /// The latest two values of a quantity. A graph moves between them until the next answer.
    struct Sample {
        unsigned int previous = 0;
        unsigned int current = 0;

        void Push(unsigned int value) { previous = std::exchange(current, value); }
        unsigned int After(int ticks) const;
    };

    void AddRow(wxFlexGridSizer& grid, const wxString& label, wxWindow* value);
    void OnUpdate() override;
    void OnTimer() override;
    void Connect();
    void Disconnect();
    void ShowAnswer();

    wxpStaticText* m_Name;
    wxpStaticText* m_System;
    wxpStaticText* m_Hardware;
    wxpStaticText* m_Memory;
    wxpStaticText* m_Status;
    wxpStaticText* m_Physical;
    wxpStaticText* m_Virtual;
    wxBarHistoryCtrl* m_MemoryGraph;
    wxBarHistoryCtrl* m_ProcessorGraph;

    InfoClient m_Client;
    IPPeer m_Server; // not set while unconnected
    bool m_HasAnswer = false;
    int m_Ticks = 0; // since the last answer
    Sample m_UsedMemory;
    Sample m_ProcessorUse;
};

}
