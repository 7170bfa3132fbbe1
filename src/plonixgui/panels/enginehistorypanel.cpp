#include "panels/enginehistorypanel.h"

#include <wx/sizer.h>

#include <wx/listfilter.h>
#include <wx/wxdblistctrl.h>

#include "farm/engineinfo.h"
#include "panels/filterrow.h"

namespace plonix {
namespace {

constexpr const char* o_Section = "Window";
constexpr const char* o_Columns = "EngineHistoryCols";

}

/// The list has no selection.
class EngineHistoryPanel::EventList : public wxDBListCtrl {
public:
    explicit EventList(wxWindow* parent) : wxDBListCtrl(parent)
    {
        AddColumn(/*type=*/0, "Time");
        AddColumn(/*type=*/0, "Message");
        RestoreColumnSizes(o_Section, o_Columns);
        Bind(wxEVT_LIST_COL_END_DRAG,
             [this](wxListEvent&) { SaveColumnSizes(o_Section, o_Columns); });

        // The main window must not take these for its own lists.
        const auto ignore = [](wxListEvent&) {};
        Bind(wxEVT_LIST_ITEM_SELECTED, ignore);
        Bind(wxEVT_LIST_ITEM_DESELECTED, ignore);
        Bind(wxEVT_LIST_ITEM_RIGHT_CLICK, ignore);
    }

    void SetWords(const vector<String>& words) { m_Words = words; }

    /// The list stays at its end, or else where it is.
    void Show(const EngineInfo* engine)
    {
        const int position = GetScrollPos(wxVERTICAL);
        const bool atEnd = position >= LastPosition();
        Clear();
        if (engine) {
            for (const EngineHistoryElement& element : engine->History()) {
                if (ListItemPassesFilter({element.text, element.time.Format()}, m_Words))
                    m_Events.push_back(element);
            }
        }
        Insert(0, m_Events.size(), /*redraw=*/true);
        SetScrollPos(wxVERTICAL, atEnd ? LastPosition() : std::min(position, LastPosition()));
    }

    bool IsRowSelected(int) const override { return false; }
    std::vector<int> GetSelection() const override { return {}; }
    String GetDisplayText(int row, int column) const override
    {
        return column == 0 ? m_Events[row].time.Format() : m_Events[row].text;
    }

protected:
    wxColour GetRowColor(int row) const override
    {
        const EngineHistoryElement& event = m_Events[row];
        if (event.id != UID::Null) {
            return event.text.StartsWith("Requeue") ? wxpGetColor(ColorName::TextOrange)
                                                    : wxDBListCtrl::GetRowColor(row);
        }
        if (event.text.Contains("disconnected"))
            return wxpGetColor(ColorName::TextRed);
        return wxpGetColor(event.text.Contains("connected") ? ColorName::TextGreen
                                                            : ColorName::TextViolet);
    }

    void DoClear() override { m_Events.clear(); }

private:
    int LastPosition() const { return GetScrollRange(wxVERTICAL) - GetScrollThumb(wxVERTICAL); }

    vector<String> m_Words;
    vector<EngineHistoryElement> m_Events; // one for each row
};

EngineHistoryPanel::EngineHistoryPanel(wxWindow* parent)
    : InfoPanel(parent),
      m_List(new EventList(this))
{
    auto* const sizer = new wxBoxSizer(wxVERTICAL);
    sizer->Add(NewFilterRow(this, /*tooltip=*/"",
                            [this](const vector<String>& words) {
                                m_List->SetWords(words);
                                MarkForUpdate();
                            }),
               wxSizerFlags().Expand().Border(wxTOP | wxLEFT | wxRIGHT));
    sizer->Add(m_List, wxSizerFlags(1).Expand().Border());
    SetSizer(sizer);
}

void EngineHistoryPanel::DoHide()
{
    SetTo(nullptr);
    InfoPanel::DoHide();
}

void EngineHistoryPanel::Redraw()
{
    MarkForUpdate();
    InfoPanel::Redraw();
}

void EngineHistoryPanel::OnUpdate()
{
    if (Watched() && IsShownOnScreen())
        Watched()->RequestHistory();
    m_List->Show(Watched().get());
}

}
