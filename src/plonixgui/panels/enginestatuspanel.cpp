#include "panels/enginestatuspanel.h"

#include <algorithm>

#include <wx/intl.h>
#include <wx/sizer.h>
#include <wx/statline.h>
#include <wx/wupdlock.h>

#include <wx/wxbarhistoryctrl.h>
#include <wx/wxpstatictext.h>
#include <wx/wxpstring.h>
#include <zelk/format.h>
#include <zelk/log.h>

#include "farm/engineinfo.h"

namespace plonix {
namespace {

constexpr int k_Mac = 2;

wxString Usage(unsigned int used, unsigned int total, bool gigabytes)
{
    if (gigabytes)
        return ToWx(SFormat("%.3f GB of %.3f GB", used / 1024.0, total / 1024.0));
    return ToWx(SFormat("%u MB of %u MB", used, total));
}

}

EngineStatusPanel::EngineStatusPanel(wxWindow* parent) : InfoPanel(parent)
{
    auto* const sizer = new wxBoxSizer(wxVERTICAL);
    m_Name = NewStatic(this, "", /*bold=*/true, /*italic=*/false, /*sizeChange=*/2);
    sizer->Add(m_Name, wxSizerFlags().Expand().Border());
    for (wxpStaticText** const line : {&m_System, &m_Hardware, &m_Memory}) {
        *line = NewStatic(this, "");
        sizer->Add(*line, wxSizerFlags().Expand().Border(wxLEFT, 15));
        sizer->AddSpacer(3);
    }
    sizer->Add(new wxStaticLine(this), wxSizerFlags().Expand().Border());

    auto* const grid = new wxFlexGridSizer(/*cols=*/2, /*vgap=*/3, /*hgap=*/5);
    grid->AddGrowableCol(1);
    m_Status = NewStatic(this, "");
    m_Physical = NewStatic(this, "");
    m_Virtual = NewStatic(this, "");
    m_MemoryGraph = new wxBarHistoryCtrl(this, wxID_ANY);
    m_ProcessorGraph = new wxBarHistoryCtrl(this, wxID_ANY);
    for (wxBarHistoryCtrl* const graph : {m_MemoryGraph, m_ProcessorGraph})
        graph->SetMinSize(wxSize(10, 50));
    AddRow(*grid, _("Status "), m_Status);
    AddRow(*grid, _("Used Physical Memory "), m_Physical);
    AddRow(*grid, _("Used Virtual Memory "), m_Virtual);
    AddRow(*grid, _("Memory Usage "), m_MemoryGraph);
    AddRow(*grid, _("CPU Usage "), m_ProcessorGraph);
    sizer->Add(grid, wxSizerFlags(1).Expand().Border(wxLEFT | wxRIGHT, 10));
    SetSizer(sizer);
}

void EngineStatusPanel::AddRow(wxFlexGridSizer& grid, const wxString& label, wxWindow* value)
{
    grid.Add(NewStatic(this, label, /*bold=*/false, /*italic=*/true), wxSizerFlags().Right());
    grid.Add(value, wxSizerFlags(1).Expand());
}

void EngineStatusPanel::DoHide()
{
    SetTo(nullptr);
    Disconnect();
    InfoPanel::DoHide();
}

void EngineStatusPanel::OnUpdate()
{
    const std::shared_ptr<EngineInfo>& engine = Watched();
    if (!engine)
        return Disconnect();

    const wxWindowUpdateLocker freeze(this);
    m_Name->SetLabelText(ToWx(engine->Name()));
    m_System->SetLabelText(ToWx(engine->OperatingSystem()));
    m_Hardware->SetLabelText(ToWx(engine->Hardware()));
    m_Memory->SetLabelText(ToWx(engine->Memory()));
    m_Status->SetLabelText(ToWx(engine->StatusString(Time::CurrentTime())));
    Layout();
    Connect();
}

void EngineStatusPanel::Connect()
{
    const IPPeer server = Watched()->InfoPeer();
    if (m_Server.IsValidAddress() && m_Server == server)
        return;
    Disconnect();
    if (!Watched()->Online() || !server.IsValidAddress())
        return;
    m_Client = InfoClient(server);
    m_Server = server;
}

void EngineStatusPanel::Disconnect()
{
    if (!m_Server.IsValidAddress())
        return;
    m_Client = InfoClient();
    m_Server = IPPeer();
    m_HasAnswer = false;
    m_UsedMemory = m_ProcessorUse = Sample();
    m_MemoryGraph->Clear(/*refresh=*/true);
    m_ProcessorGraph->Clear(/*refresh=*/true);
    m_Physical->SetLabel("");
    m_Virtual->SetLabel("");
}

unsigned int EngineStatusPanel::Sample::After(int ticks) const
{
    const unsigned int part = std::clamp(ticks - 1, 0, 4); // the next answer comes a tick late
    return (previous * (4 - part) + current * part) / 4;
}

void EngineStatusPanel::OnTimer()
{
    if (!Watched() || !Watched()->Online() || !m_Server.IsValidAddress())
        return;
    if (m_Client.Receive(/*timeout=*/0))
        ShowAnswer();
    if (!m_HasAnswer)
        return;
    m_MemoryGraph->PushValue(m_UsedMemory.After(m_Ticks));
    m_ProcessorGraph->PushValue(m_ProcessorUse.After(m_Ticks));
    m_Ticks++;
}

void EngineStatusPanel::ShowAnswer()
{
    const unsigned int physical = m_Client.TotalPhysicalMemoryMB();
    const unsigned int usedPhysical = physical - m_Client.AvailPhysicalMemoryMB();
    unsigned int total = m_Client.TotalVirtualMemoryMB();
    unsigned int used = total - m_Client.AvailVirtualMemoryMB();
    if (!std::exchange(m_HasAnswer, true)) {
        m_MemoryGraph->SetBounds(0, total, /*refresh=*/false);
        m_MemoryGraph->SetMidBound(physical, /*refresh=*/false);
        m_ProcessorGraph->SetBounds(0, 100, /*refresh=*/false);
        m_ProcessorGraph->SetMidBound(50, /*refresh=*/false);
    }
    m_Ticks = 0;
    m_UsedMemory.Push(used);
    m_ProcessorUse.Push(m_Client.CPU());

    if (Watched()->Platform() == k_Mac) { // whose virtual memory includes the physical one
        total -= std::min(physical, total);
        used -= std::min(usedPhysical, used);
    }
    const bool gigabytes = physical >= 4000;
    m_Physical->SetLabel(Usage(usedPhysical, physical, gigabytes));
    m_Virtual->SetLabel(Usage(used, total, gigabytes));
}

}
