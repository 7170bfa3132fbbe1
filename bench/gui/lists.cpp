#include <benchmark/benchmark.h>
#include <wx/app.h>
#include <wx/evtloop.h>
#include <wx/frame.h>
#include <wx/init.h>
#include <wx/listctrl.h>
#include <wx/sizer.h>
#include <wx/wxdblistctrl.h>

// Scrolls a table of 50,000 rows and 12 columns by whole pages, compared with the toolkit's virtual
// list. Needs a display: tests/xrun.sh build/release/bench/lists_bench

namespace {

using namespace plonix;

constexpr int k_Rows = 50'000;
constexpr int k_Columns = 12;
constexpr int k_ColumnWidth = 90;

std::string TextOf(long row, long column)
{
    return std::to_string(row) + " / " + std::to_string(column);
}

class Table : public wxDBListCtrl {
public:
    explicit Table(wxWindow* parent) : wxDBListCtrl(parent)
    {
        for (int i = 0; i < k_Columns; ++i)
            AddColumn(i, std::to_string(i), k_ColumnWidth);
        Insert(0, k_Rows, /*redraw=*/true);
    }

    bool IsRowSelected(int) const override { return false; }
    std::vector<int> GetSelection() const override { return {}; }
    String GetDisplayText(int row, int column) const override { return TextOf(row, column); }

    /// Returns the number of visible rows.
    int ShowPage(int row)
    {
        const int height = GetCellRect(0, 0).height;
        SetScrollPos(wxVERTICAL, row * height);
        GetBody()->Update();
        return GetBody()->GetClientSize().y / height;
    }
};

class ToolkitTable : public wxListCtrl {
public:
    explicit ToolkitTable(wxWindow* parent)
        : wxListCtrl(parent, wxID_ANY, wxDefaultPosition, wxDefaultSize, wxLC_REPORT | wxLC_VIRTUAL)
    {
        for (int i = 0; i < k_Columns; ++i)
            AppendColumn(std::to_string(i), wxLIST_FORMAT_LEFT, k_ColumnWidth);
        SetItemCount(k_Rows);
    }

    wxString OnGetItemText(long row, long column) const override { return TextOf(row, column); }

    int ShowPage(int row)
    {
        const int page = GetCountPerPage();
        EnsureVisible(row + page - 1);
        Refresh();
        Update();
        return page;
    }
};

template <class List>
void ScrollByPages(benchmark::State& state)
{
    auto* frame = new wxFrame(nullptr, wxID_ANY, "List", wxDefaultPosition, {1200, 1000});
    auto* list = new List(frame);
    frame->Show();
    while (!frame->IsActive())
        wxYield();

    int row = 0;
    int page = 0;
    for (auto _ : state) {
        page = list->ShowPage(row);
        row = (row + page) % (k_Rows - 100);
    }
    state.counters["rows"] = page;
    delete frame;
}
BENCHMARK_TEMPLATE(ScrollByPages, Table)->Unit(benchmark::kMillisecond);
BENCHMARK_TEMPLATE(ScrollByPages, ToolkitTable)->Unit(benchmark::kMillisecond);

}

int main(int argc, char** argv)
{
    benchmark::Initialize(&argc, argv);
    wxApp::SetInstance(new wxApp);
    const wxInitializer toolkit(argc, argv);
    wxEventLoopBase::SetActive(new wxGUIEventLoop);
    benchmark::RunSpecifiedBenchmarks();
}
