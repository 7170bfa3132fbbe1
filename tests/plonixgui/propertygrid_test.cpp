#include <gmock/gmock.h>
#include <wx/filedlg.h>
#include <wx/frame.h>
#include <wx/modalhook.h>

#include <plonix/jobnames.h>
#include <plonix/jobstatus.h>
#include <plonix/mergenames.h>
#include <plonix/processnames.h>
#include <plonixlib/testjobs.h>
#include <support/application.h>
#include <support/input.h>
#include <support/print.h>
#include <wx/uiaction.h>
#include <wx/wxpbutton.h>
#include <wx/wxpcheckbox.h>
#include <wx/wxpchoice.h>
#include <wx/wxpdatepickerctrl.h>
#include <wx/wxpdatetimectrl.h>
#include <wx/wxpstring.h>
#include <wx/wxptextctrl.h>

#include "findwindow.h"
#include "properties/paramdlg.h"
#include "properties/propertydisplay.h"
#include "properties/propertyeditor.h"
#include "properties/propertygrid.h"

using namespace plonix;
using namespace testing;

namespace {

constexpr int k_GridFlags = Parameter::JobParameter;

constexpr ParameterRow k_GridRows[] = {
    {.name = "Scene", .type = Parameter::File, .flags = k_GridFlags},
    {.name = "Quoted", .flags = k_GridFlags | Parameter::Enquote},
    {.name = "Range", .flags = k_GridFlags, .defaultValue = "1-10"},
    {.name = "CustomRange", .flags = k_GridFlags},
    {.name = "Threads", .type = Parameter::Int, .flags = k_GridFlags, .defaultValue = "4"},
    {.name = "Gamma", .type = Parameter::Float, .flags = k_GridFlags},
    {.name = "Verbose", .type = Parameter::Bool, .flags = k_GridFlags},
    {.name = "Deadline", .type = Parameter::Time, .flags = k_GridFlags},
    {.name = "Login", .type = Parameter::Password, .flags = k_GridFlags},
    {.name = "Layers", .type = Parameter::TextList, .flags = k_GridFlags},
    {.name = "Slices",
     .type = Parameter::Multi,
     .flags = k_GridFlags,
     .fields = {"Horizontal", "Vertical"}},
    {.name = "Target", .type = Parameter::File, .flags = k_GridFlags},
    {.name = p_ElapsedRealTime,
     .type = Parameter::Uint,
     .flags = k_GridFlags | Parameter::NoInputDisplay},
};

/// Ignores an open editor.
String ValueIn(const PropertyGrid& grid, const char* name)
{
    OptionMap values;
    grid.AddStoredValues(values);
    return values[name];
}

class PropertyGrids : public test::Gui {
protected:
    void SetUp() override
    {
        Gui::SetUp();
        m_Frame = new wxFrame(nullptr, wxID_ANY, "Values", wxDefaultPosition, wxSize(600, 500));
        m_Grid = new PropertyGrid(m_Frame, "TestGrid");
        m_Frame->SetSizer(m_Grid->GetLayout());
        m_Grid->FillParameters(JobFactory::GetProduct(m_Type), Parameter::JobParameter);
        test::Show(*m_Frame); // keys would not reach it before
    }

    void TearDown() override
    {
        Filter(""); // the next grid would start with it
        delete m_Frame;
    }

    static bool IsListOpen()
    {
        for (wxWindow* window = wxWindow::FindFocus(); window; window = window->GetParent()) {
            const auto* const choice = dynamic_cast<wxpChoice*>(window);
            if (choice && choice->IsPopupShown())
                return true;
        }
        return false;
    }

    /// Narrows the grid to the rows that match.
    void Filter(const char* words)
    {
        for (wxWindow* const child : m_Frame->GetChildren()) {
            if (auto* const filter = dynamic_cast<wxpTextCtrl*>(child))
                return filter->SetValue(words);
        }
        FAIL() << "There is no filter";
    }

    /// Clicks a value, `x` pixels from its left edge, or from its right one if negative.
    void ClickValue(const char* name, int x)
    {
        Filter(name);
        const auto cell = [this] { return m_Grid->GetCellRect(/*row=*/1, /*column=*/1); };
        // The columns get their widths after the window has its size.
        ASSERT_TRUE(test::PumpUntil([&] { return cell().width > 200; }));
        const int offset = x < 0 ? cell().width + x : x;
        test::Click(*m_Grid->GetBody(), cell().GetTopLeft() + wxPoint(offset, cell().height / 2));
    }

    /// Opens the list of the row "Status".
    void OpenList()
    {
        for (int line = 0; line < m_Grid->GetItemCount(); line++) {
            if (m_Grid->GetDisplayText(line, 0) == p_Status)
                m_Grid->Select(line, 1);
        }
        ASSERT_TRUE(test::PumpUntil(IsListOpen));
    }

    const UID m_Type = test::InstallProduct(k_GridRows);
    wxFrame* m_Frame = nullptr;
    PropertyGrid* m_Grid = nullptr;
};

TEST_F(PropertyGrids, ReturnTheJobThatTheyWereGiven)
{
    const auto job = test::NewJob(m_Type,
                                  {{p_Name, "shot"},
                                   {p_Priority, "70"},
                                   {"Scene", "/a b/x.scene"},
                                   {"Quoted", "\"/a b\""},
                                   {"Threads", "007"},
                                   {"Gamma", "2.20"},
                                   {"Layers", "a,b"}});
    const auto copy = test::NewJob(m_Type);
    m_Grid->FromJob(*job);
    OptionMap values;
    m_Grid->ToMap(values);
    for (const auto& [name, value] : values)
        copy->SetParameter(name, value);
    for (const ParameterRow& row : k_GridRows)
        EXPECT_EQ(copy->GetParameterString(row.name), job->GetParameterString(row.name))
            << row.name;
    EXPECT_EQ(copy->Name(), "shot");
    EXPECT_EQ(copy->Priority(), 70);
}

TEST_F(PropertyGrids, ForgetTheLastJobWhenTheyShowAnother)
{
    m_Grid->FromJob(*test::NewJob(m_Type, {{"Scene", "old"}, {"Range", "5"}}));
    m_Grid->FromJob(*test::NewJob(m_Type));
    EXPECT_EQ(ValueIn(*m_Grid, "Scene"), "");
    EXPECT_EQ(ValueIn(*m_Grid, "Range"), "1-10");
}

TEST_F(PropertyGrids, ChangeOnlyTheEditedOptionOfAGroup)
{
    const auto group = std::make_shared<Parameter>(Parameter::Parameters);
    AddRows(MutableParameterInfo(*group),
            std::array{ParameterRow{.name = "-cam", .flags = Parameter::Enquote},
                       ParameterRow{.name = "-x", .type = Parameter::Int}});
    auto* const grid = new PropertyGrid(m_Frame, "TestGroup", PropertyGrid::k_CheckBoxes);
    m_Frame->GetSizer()->Add(grid->GetLayout());
    grid->FillParameters(group, ~0u);

    const struct {
        const char* typed;
        OptionMap shown; // after the edit
        const char* expected;
    } cases[] = {
        {"-cam persp -proj /mnt/show",
         {{"-cam", "persp"}, {"-x", "1920"}},
         "-cam persp -proj /mnt/show -x 1920"},
        {"-x 1  -mine \"a b\" -cam \"c  d\" -cam e",
         {{"-cam", "f g"}, {"-x", "1"}},
         "-x 1  -mine \"a b\" -cam \"c  d\" -cam \"f g\""},
        {"-x 1 -x 2 -other -cam e", {{"-cam", "e"}}, "-other -cam e"},
        {"-other -x 007", {}, "-other"},
    };
    for (const auto& [typed, shown, expected] : cases) {
        grid->FromParametersString(*group, typed);
        EXPECT_EQ(grid->ToParametersString(*group), typed);
        grid->FromMap(shown);
        EXPECT_EQ(grid->ToParametersString(*group), expected);
    }
}

TEST_F(PropertyGrids, KeepAnEditorOpenWhileTheirStoredValuesAreRead)
{
    wxpTextCtrl* editor = nullptr;
    m_Grid->EditFirst();
    ASSERT_TRUE(test::PumpUntil([&] {
        editor = dynamic_cast<wxpTextCtrl*>(wxWindow::FindFocus());
        return editor && m_Grid->IsDescendant(editor);
    }));
    editor->SetValue("shot 7");

    OptionMap values;
    m_Grid->AddStoredValues(values);
    EXPECT_EQ(values[p_Name], "");
    m_Grid->ToMap(values);
    EXPECT_EQ(values[p_Name], "shot 7");
}

TEST_F(PropertyGrids, TakeOverAChoiceThatWasMadeWithTheKeyboard)
{
    m_Grid->FromMap({{p_Status, "0"}});
    ASSERT_NO_FATAL_FAILURE(OpenList());

    wxUIActionSimulator user;
    user.Char(WXK_UP);
    user.Char(WXK_RETURN);
    EXPECT_TRUE(test::PumpUntil([&] { return ValueIn(*m_Grid, p_Status) == "-1"; }));
    EXPECT_TRUE(test::PumpUntil([this] { return m_Grid->IsDescendant(wxWindow::FindFocus()); }));
}

TEST_F(PropertyGrids, KeepAListOpenWhileTheUserTypes)
{
    m_Grid->FromMap({{p_Status, "0"}});
    ASSERT_NO_FATAL_FAILURE(OpenList());

    wxUIActionSimulator user;
    // The toolkit forgets letters after a second, but "P" alone selects the same value.
    for (const char key : {'P', 'A', 'U'}) {
        user.Char(key);
        wxYield();
        EXPECT_TRUE(IsListOpen()) << "Enter would now press the window's default button";
    }
    user.Char(WXK_RETURN);
    EXPECT_TRUE(test::PumpUntil([&] { return ValueIn(*m_Grid, p_Status) == "-1"; }));
}

TEST_F(PropertyGrids, LeaveAnotherWindowActiveWhenTheirOpenListCloses)
{
    ASSERT_NO_FATAL_FAILURE(OpenList());
    test::ShowAnother(*m_Frame);
    bool activated = false;
    m_Frame->Bind(wxEVT_ACTIVATE, [&](wxActivateEvent& event) { activated |= event.GetActive(); });
    EXPECT_TRUE(test::PumpUntil([this] { return m_Grid->GetBody()->GetChildren().empty(); }));
    test::ShowAnother(*m_Frame); // the window manager has answered earlier requests by then
    EXPECT_FALSE(activated);
}

TEST_F(PropertyGrids, LeaveAValueAloneThatTheUserHasOnlyLookedAt)
{
    const std::pair<const char*, const char*> values[] = {
        {"Scene", "relative/ä.scene"}, {"Quoted", "\"a b\""}, {"Threads", "007"},
        {"Threads", "many"},           {"Gamma", "2.20"},     {"Gamma", "1e3"},
        {"Verbose", "true"},           {"Layers", "a, b,,c"}, {"Deadline", "0"}};
    for (const auto& [name, value] : values) {
        const auto parameter = JobFactory::GetProduct(m_Type)->GetParam(name);
        PropertyEditor* const editor = PropertyEditor::Create(
            m_Frame, parameter, value, 200, {.section = "TestGrid", .commit = {}});
        ASSERT_TRUE(editor) << name;
        EXPECT_FALSE(editor->HasChanged()) << name << " = " << value;
        editor->Destroy();
    }
}

TEST_F(PropertyGrids, DropTheLineBreaksAroundAPastedPath)
{
    const struct {
        const char *name, *before, *expected;
    } cases[] = {{"Scene", "old", "/a b/c.scene"},
                 {"Scene", "/a b/c.scene\n", "/a b/c.scene"}, // stored by an older version
                 {"Quoted", "old", "\"/a b/c.scene\""}};
    for (const auto& [name, before, expected] : cases) {
        PropertyEditor* const editor =
            PropertyEditor::Create(m_Frame, JobFactory::GetProduct(m_Type)->GetParam(name), before,
                                   200, {.section = "TestGrid", .commit = {}});
        test::FindIn(*editor, [](wxWindow& window) {
            auto* const box = dynamic_cast<wxpTextCtrl*>(&window);
            if (box)
                box->SetValue("\n/a b/c.scene\r\n");
            return box != nullptr;
        });
        EXPECT_TRUE(editor->HasChanged()) << before;
        EXPECT_EQ(editor->GetValue(), expected);
        editor->Destroy();
    }
}

TEST_F(PropertyGrids, ReadNumbersAsPeopleWriteThem)
{
    const struct {
        const char *name, *typed, *expected;
    } cases[] = {{p_RAM, "24 GB", "22800"},
                 {p_RAM, "0,5 GB", "475"},
                 {p_RAM, "1500 MB", "1500"},
                 {p_RAM, "-1", "-1"},
                 {p_OvertimeKill, "0,5", "0.5"},
                 {p_OvertimeKill, "۰٫۵", "0.5"},
                 {p_RAM, "−１", "-1"},
                 {p_Priority, "８０", "80"},
                 {"Threads", "１６", "16"},
                 {"Slices", "２", "2 "},
                 {"Slices", "レイヤー２", "レイヤー２ "},
                 {"Range", "１-１０，２０", "1-10,20"},
                 {"CustomRange", "۱-۱۰", "1-10"}};
    for (const auto& [name, typed, expected] : cases) {
        PropertyEditor* const editor =
            PropertyEditor::Create(m_Frame, JobFactory::GetProduct(m_Type)->GetParam(name), "7",
                                   200, {.section = "TestGrid", .commit = {}});
        test::FindIn(*editor, [typed](wxWindow& window) {
            auto* const box = dynamic_cast<wxpTextCtrl*>(&window);
            if (box)
                box->SetValue(ToWx(typed));
            return box != nullptr;
        });
        EXPECT_EQ(editor->GetValue(), expected) << typed;
        editor->Destroy();
    }
}

TEST_F(PropertyGrids, EmptyADateThatIsSetToNever)
{
    PropertyEditor* const editor =
        PropertyEditor::Create(m_Frame, JobFactory::GetProduct(m_Type)->GetParam("Deadline"),
                               "64063224000000", 200, {.section = "TestGrid", .commit = {}});
    test::FindIn(*editor, [](wxWindow& window) {
        auto* const date = dynamic_cast<wxpDateTimeCtrl*>(&window);
        if (date)
            date->SetValue(Time());
        return date != nullptr;
    });
    EXPECT_TRUE(editor->HasChanged());
    EXPECT_EQ(editor->GetValue(), "");
    editor->Destroy();
}

TEST_F(PropertyGrids, ShowOnlyTheHeadingsOfMatches)
{
    Filter("priority");
    ASSERT_EQ(m_Grid->GetItemCount(), 2);
    EXPECT_EQ(m_Grid->GetDisplayText(0, 0), "Job Prioritization");
    EXPECT_EQ(m_Grid->GetDisplayText(1, 0), p_Priority);
    Filter("");
    EXPECT_GT(m_Grid->GetItemCount(), 10);
}

TEST_F(PropertyGrids, DoNotRevealSecretsToTheFilter)
{
    m_Grid->FromMap({{"Login", "opensesame"}, {"Scene", "opensesame.scene"}});
    Filter("sesame");
    ASSERT_EQ(m_Grid->GetItemCount(), 2); // with their heading
    EXPECT_EQ(m_Grid->GetDisplayText(1, 0), "Scene");
    Filter("login");
    ASSERT_EQ(m_Grid->GetItemCount(), 2);
    EXPECT_EQ(m_Grid->GetDisplayText(1, 1), "**********");
}

TEST_F(PropertyGrids, VisitEachControlOfAnEditorWithTab)
{
    for (int line = 0; line < m_Grid->GetItemCount(); line++) {
        if (m_Grid->GetDisplayText(line, 0) == "Scene")
            m_Grid->Select(line, 1);
    }
    const auto isEdited = [](auto* control) { return control && control->HasFocus(); };
    ASSERT_TRUE(test::PumpUntil(
        [&] { return isEdited(dynamic_cast<wxpTextCtrl*>(wxWindow::FindFocus())); }));

    wxUIActionSimulator user;
    user.Text("/shot");
    bool canTurnPage = false;
    m_Grid->GetParent()->Bind(wxEVT_CHAR_HOOK, [&](wxKeyEvent& event) {
        const bool turns = event.ControlDown() && event.GetKeyCode() == WXK_TAB;
        canTurnPage |= turns;
        event.Skip(!turns);
    });
    user.Char(WXK_TAB, wxMOD_CONTROL);
    ASSERT_TRUE(test::PumpUntil([&] { return canTurnPage; }));
    user.Char(WXK_TAB);
    ASSERT_TRUE(
        test::PumpUntil([&] { return isEdited(dynamic_cast<wxpButton*>(wxWindow::FindFocus())); }));
    user.Char(WXK_TAB);
    user.Text("next");
    user.Char(WXK_RETURN);
    EXPECT_TRUE(test::PumpUntil([this] { return ValueIn(*m_Grid, "Quoted") == "next"; }));
    EXPECT_EQ(ValueIn(*m_Grid, "Scene"), "/shot");
}

/// The dialog belongs to the editor that has opened it.
TEST_F(PropertyGrids, EditAGroupInsideAGroup)
{
    static constexpr ParameterRow s_Inner[] = {{.name = "-x"}};
    static constexpr ParameterRow s_Outer[] = {
        {.name = "-filter", .type = Parameter::Parameters, .subParameters = s_Inner},
        {.name = "-next"}};
    const auto group = std::make_shared<Parameter>(Parameter::Parameters);
    AddRows(MutableParameterInfo(*group), s_Outer);
    auto* const grid = test::ShowInFrame([&](wxFrame* frame) {
        auto* const created = new PropertyGrid(frame, "OuterGroup", PropertyGrid::k_CheckBoxes);
        frame->SetSizer(created->GetLayout());
        created->FillParameters(group, ~0u);
        created->FromMap({{"-filter", "-x 1"}, {"-next", "old"}});
        return created;
    });
    grid->Select(0, 1);
    const auto isEdited = [&] {
        return dynamic_cast<wxpTextCtrl*>(wxWindow::FindFocus())
            && grid->IsDescendant(wxWindow::FindFocus());
    };
    ASSERT_TRUE(test::PumpUntil(isEdited));

    test::Press(WXK_TAB); // to the button
    ASSERT_TRUE(
        test::PumpUntil([] { return dynamic_cast<wxpButton*>(wxWindow::FindFocus()) != nullptr; }));
    test::Press(WXK_SPACE);
    bool accepted = false;
    ASSERT_TRUE(test::PumpUntil([&] {
        ParamDlg* dialog = nullptr;
        for (wxWindow* const window : wxTopLevelWindows) {
            if (!dialog)
                dialog = dynamic_cast<ParamDlg*>(window);
        }
        if (!dialog || accepted || !dialog->IsActive() || !wxWindow::FindFocus())
            return accepted && !dialog;
        accepted = true;
        test::FindIn(*dialog, [](wxWindow& window) {
            auto* const values = dynamic_cast<PropertyGrid*>(&window);
            if (values)
                values->FromMap({{"-x", "2"}});
            return values;
        });
        test::Press(*dialog, "OK");
        return false;
    }));
    ASSERT_TRUE(test::PumpUntil(isEdited));

    test::Press(WXK_TAB); // not to the button again
    wxUIActionSimulator().Text("new");
    test::Press(WXK_RETURN);
    EXPECT_TRUE(test::PumpUntil([&] { return ValueIn(*grid, "-next") == "new"; }));
    EXPECT_EQ(ValueIn(*grid, "-filter"), "-x 2");
    wxGetTopLevelParent(grid)->Destroy();
}

TEST_F(PropertyGrids, ReachTheDateBelowASwitchWithTheKeyboard)
{
    for (int line = 0; line < m_Grid->GetItemCount(); line++) {
        if (m_Grid->GetDisplayText(line, 0) == "Verbose")
            m_Grid->Select(line, 1);
    }
    const auto hasFocus = [](const std::type_info& type) {
        for (wxWindow* window = wxWindow::FindFocus(); window; window = window->GetParent()) {
            if (typeid(*window) == type)
                return true;
        }
        return false;
    };
    ASSERT_TRUE(test::PumpUntil([&] { return hasFocus(typeid(wxpCheckBox)); }));
    test::Press(WXK_DOWN);
    ASSERT_TRUE(test::PumpUntil([] {
        const wxWindow* const focused = wxWindow::FindFocus();
        return focused && focused->GetLabel() == "Never";
    }));
    test::Press(WXK_SPACE);
    test::Press(WXK_TAB);
    EXPECT_TRUE(test::PumpUntil([&] { return hasFocus(typeid(wxpDatePickerCtrl)); }));
    test::Press(WXK_TAB);
    EXPECT_TRUE(test::PumpUntil([&] { return hasFocus(typeid(wxpTimePickerCtrl)); }));
    test::Press(WXK_RETURN);
    EXPECT_TRUE(test::PumpUntil([this] { return ValueIn(*m_Grid, "Deadline").Int64() > 0; }));
}

TEST_F(PropertyGrids, LetTheirWindowBecomeSmallerAgain)
{
    ASSERT_TRUE(test::PumpUntil([this] { return m_Grid->GetCellRect(1, 1).width > 200; }));
    EXPECT_LT(m_Grid->GetEffectiveMinSize().x, 100);
}

TEST_F(PropertyGrids, ToggleASwitchWithOneClickOnItsMark)
{
    m_Grid->FromMap({{"Verbose", "no"}});
    for (const auto& [x, value] : {std::pair{100, "no"}, {10, "yes"}}) {
        ASSERT_NO_FATAL_FAILURE(ClickValue("Verbose", x));
        ASSERT_TRUE(test::PumpUntil(
            [] { return dynamic_cast<wxpCheckBox*>(wxWindow::FindFocus()) != nullptr; }));
        m_Grid->Commit();
        EXPECT_EQ(ValueIn(*m_Grid, "Verbose"), value);
    }
}

TEST_F(PropertyGrids, OpenTheListOfANumberWithOneClick)
{
    ASSERT_NO_FATAL_FAILURE(ClickValue(p_CPUs, 20));
    ASSERT_TRUE(test::PumpUntil(IsListOpen));
    test::Press(WXK_DOWN);
    test::Press(WXK_RETURN); // chooses the entry
    ASSERT_TRUE(test::PumpUntil([] { return !IsListOpen(); }));
    test::Press(WXK_RETURN); // ends the edit
    EXPECT_TRUE(test::PumpUntil([this] { return ValueIn(*m_Grid, p_CPUs) == "1"; }));
}

TEST_F(PropertyGrids, EditTheClickedOneOfSeveralFields)
{
    m_Grid->FromMap({{"Slices", "2 3"}});
    ASSERT_NO_FATAL_FAILURE(ClickValue("Slices", -20));
    ASSERT_TRUE(test::PumpUntil([this] { return m_Grid->IsEditing(); }));
    wxUIActionSimulator().Text("7");
    test::Press(WXK_RETURN);
    EXPECT_TRUE(test::PumpUntil([this] { return ValueIn(*m_Grid, "Slices") == "2 7"; }));
}

TEST_F(PropertyGrids, OfferToNameAFileThatWillBeWritten)
{
    struct User : wxModalDialogHook {
        User() { Register(); }
        int Enter(wxDialog* dialog) override
        {
            mustExist = dialog->HasFlag(wxFD_FILE_MUST_EXIST);
            folder = dynamic_cast<wxFileDialog&>(*dialog).GetDirectory();
            return wxID_CANCEL;
        }
        std::optional<bool> mustExist;
        wxString folder;
    } user;
    m_Grid->FromMap({{"Target", "/usr/bin/"}});
    Filter("Target");
    m_Grid->Select(1, 1);
    test::Press(*m_Frame, " ... ");
    EXPECT_EQ(user.mustExist, false);
    EXPECT_EQ(user.folder, "/usr/bin");
}

TEST_F(PropertyGrids, NameEachStatus)
{
    const auto status = JobFactory::GetProduct(m_Type)->GetParam(p_Status);
    const std::pair<int, const char*> names[] = {{JobStatus::Pending, "Pending"},
                                                 {RepeatMerge::k_Merging, "Merging"}};
    for (const auto& [value, name] : names) {
        EXPECT_EQ(GetPropertyDisplay(*status, std::to_string(value), /*readOnly=*/false).text,
                  name);
    }
}

TEST_F(PropertyGrids, NameAMissingNumber)
{
    const struct {
        vector<const char*> named;
        const char* shown;
        const char* edited;
    } cases[] = {{{"", "0"}, "named ", ""}, {{"0", "1"}, "named 0", "300"}};
    for (const auto& [named, shown, edited] : cases) {
        const auto number = std::make_shared<Parameter>(Parameter::Float);
        MutableParameterInfo(*number).SetDefault("300");
        for (const String value : named)
            MutableParameterInfo(*number).AddChoice(value, "named " + value);
        EXPECT_EQ(GetPropertyDisplay(*number, "", /*readOnly=*/false).text, shown);

        PropertyEditor* const editor =
            PropertyEditor::Create(m_Frame, number, "", 200, {.section = "TestGrid", .commit = {}});
        EXPECT_EQ(editor->GetValue(), edited);
        editor->Destroy();
    }
}

/// A tap on a touchpad is released before its press has been handled.
TEST_F(PropertyGrids, EditTheClickedValueAfterAnotherControlHadTheFocus)
{
    wxpButton* button = nullptr;
    auto* const grid = test::ShowInFrame([&](wxFrame* frame) {
        auto* const created = new PropertyGrid(frame, "ClickedGrid");
        frame->SetSizer(created->GetLayout());
        button = new wxpButton(frame, wxID_ANY, "Update");
        created->GetLayout()->Add(button);
        created->FillParameters(JobFactory::GetProduct(m_Type), Parameter::JobParameter);
        return created;
    });
    button->SetFocus();
    ASSERT_TRUE(test::PumpUntil([&] { return button->HasFocus(); }));

    int line = 0;
    while (line < grid->GetItemCount() && grid->GetDisplayText(line, 0) != p_Note)
        line++;
    const wxRect row = grid->GetCellRect(line, 0);
    test::Click(*grid->GetBody(),
                {grid->GetBody()->GetClientSize().x - 30, row.y + row.height / 2});
    ASSERT_TRUE(test::PumpUntil([&] {
        return dynamic_cast<wxpTextCtrl*>(wxWindow::FindFocus())
            && grid->IsDescendant(wxWindow::FindFocus());
    }));
    wxUIActionSimulator().Text("7");
    test::Press(WXK_RETURN);
    EXPECT_TRUE(test::PumpUntil([&] { return ValueIn(*grid, p_Note) == "7"; }));
    wxGetTopLevelParent(button)->Destroy();
}

TEST_F(PropertyGrids, ExplainTheRowUnderTheMouseWhileAnotherIsEdited)
{
    m_Grid->EditFirst();
    ASSERT_TRUE(test::PumpUntil([this] {
        return m_Grid->GetBody() != wxWindow::FindFocus()
            && m_Grid->IsDescendant(wxWindow::FindFocus()) && m_Grid->GetCellRect(1, 1).width > 200;
    }));
    wxWindow& body = *m_Grid->GetBody();
    const auto middle = [this](int line) {
        const wxRect cell = m_Grid->GetCellRect(line, 1);
        return cell.GetPosition() + cell.GetSize() / 2;
    };
    wxPoint mouse = middle(2);
    test::MoveMouse(body, mouse);
    auto moved = std::chrono::steady_clock::now();
    EXPECT_TRUE(test::PumpUntil([&] {
        // A tooltip appears only if the window stays active until then. The next movement retries.
        if (std::chrono::steady_clock::now() > moved + std::chrono::seconds(5)) {
            moved = std::chrono::steady_clock::now();
            mouse.x++;
            wxUIActionSimulator().MouseMove(body.ClientToScreen(mouse));
        }
        return body.GetToolTipText() == "Any additional note text you want to attach to this job";
    }));
    wxUIActionSimulator().MouseMove(body.ClientToScreen(middle(1))); // onto the editor
    EXPECT_TRUE(test::PumpUntil([&] { return body.GetToolTipText().empty(); }));
}

TEST_F(PropertyGrids, StoreTheValueThatATickedRowShows)
{
    const auto group = std::make_shared<Parameter>(Parameter::Parameters);
    AddRows(MutableParameterInfo(*group),
            std::array{ParameterRow{.name = "-format",
                                    .type = Parameter::Choice,
                                    .choices = {{"als", "Alias"}, {"tif", "TIFF"}}},
                       ParameterRow{.name = "-skip",
                                    .type = Parameter::Bool,
                                    .flags = Parameter::Required,
                                    .settings = {{Setting::True, "1"}, {Setting::False, "0"}}},
                       ParameterRow{.name = "-trace",
                                    .type = Parameter::Bool,
                                    .flags = Parameter::Required,
                                    .defaultValue = "on",
                                    .settings = {{Setting::True, "on"}, {Setting::False, "off"}}},
                       ParameterRow{.name = "-shadows",
                                    .type = Parameter::Choice,
                                    .defaultValue = "Sort",
                                    .choices = {{"on", "On"}, {"so", "Sort"}}}});
    auto* const grid = test::ShowInFrame([&](wxFrame* frame) {
        auto* const created = new PropertyGrid(frame, "ChoiceGroup", PropertyGrid::k_CheckBoxes);
        frame->SetSizer(created->GetLayout());
        created->FillParameters(group, ~0u);
        return created;
    });
    EXPECT_EQ(grid->GetDisplayText(0, 1), "Alias");
    grid->GetBody()->SetFocus();
    for (const auto& [line, stored] : {std::pair{0, "-format als"},
                                       {1, "-format als -skip 0"},
                                       {2, "-format als -skip 0 -trace on"},
                                       {3, "-format als -shadows so -skip 0 -trace on"}}) {
        grid->Select(line);
        test::Press(WXK_SPACE);
        EXPECT_TRUE(test::PumpUntil([&] { return grid->ToParametersString(*group) == stored; }));
    }
    wxGetTopLevelParent(grid)->Destroy();
}

TEST_F(PropertyGrids, EditAValueRightAfterItsRowWasTicked)
{
    const auto* const grid = test::ShowInFrame([&](wxFrame* frame) {
        auto* const created = new PropertyGrid(frame, "TickedGrid", PropertyGrid::k_CheckBoxes);
        frame->SetSizer(created->GetLayout());
        created->FillParameters(JobFactory::GetProduct(m_Type), Parameter::JobParameter);
        return created;
    });
    int line = 0;
    while (line < grid->GetItemCount() && grid->GetDisplayText(line, 0) != p_Note)
        line++;
    const auto click = [&](int column, int x) {
        const wxRect cell = grid->GetCellRect(line, column);
        test::Click(*grid->GetBody(), cell.GetTopLeft() + wxPoint(x, cell.height / 2));
    };
    OptionMap values;
    const auto isTicked = [&] {
        values.clear();
        grid->AddStoredValues(values);
        return values.contains(p_Note);
    };
    click(0, grid->GetCellRect(line, 0).height * 3 / 2);
    ASSERT_TRUE(test::PumpUntil(isTicked));
    click(1, 20);
    ASSERT_TRUE(test::PumpUntil([&] {
        return dynamic_cast<wxpTextCtrl*>(wxWindow::FindFocus())
            && grid->IsDescendant(wxWindow::FindFocus());
    }));
    wxUIActionSimulator().Text("7");
    test::Press(WXK_RETURN);
    EXPECT_TRUE(test::PumpUntil([&] { return isTicked() && values[p_Note] == "7"; }));
    wxGetTopLevelParent(grid->GetBody())->Destroy();
}

}
