#include "panels/enginehistorypanel.h"

#include <wx/intl.h>
#include <wx/sizer.h>

#include <wx/listfilter.h>
#include <wx/wxdblistctrl.h>
#include <wx/wxpstring.h>

#include "farm/engineinfo.h"
#include "lists/filterrow.h"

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
        AddColumn(/*type=*/0, FromWx(_("Time")), /*width=*/180);
        AddColumn(/*type=*/0, FromWx(_("Message")), /*width=*/600);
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
        const bool atEnd = GetScrollPos(wxVERTICAL) >= LastPosition();
        m_Events.clear();
        if (engine) {
            for (const EngineHistoryElement& element : engine->History()) {
                if (ListItemPassesFilter({element.text, element.time.Format()}, m_Words))
                    m_Events.push_back(element);
            }
        }
        SetItemCount(static_cast<int>(m_Events.size()));
        if (atEnd)
            SetScrollPos(wxVERTICAL, LastPosition());
        Redraw();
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

private:
    int LastPosition() const { return GetScrollRange(wxVERTICAL) - GetScrollThumb(wxVERTICAL); }

    vector<String> m_Words;
    vector<EngineHistoryElement> m_Events; // one for each row
};

EngineHistoryPanel::EngineHistoryPanel(wxWindow* parent)
    : RecordPanel(parent),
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

void EngineHistoryPanel::OnUpdate()
{
    if (Watched())
        Watched()->RequestHistory();
    m_List->Show(Watched().get());
}

}
