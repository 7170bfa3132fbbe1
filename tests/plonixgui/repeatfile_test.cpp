#include <gmock/gmock.h>
#include <wx/frame.h>
#include <wx/wxplistbox.h>

#include <plonix/rendernames.h>
#include <plonixlib/testjobs.h>
#include <support/application.h>
#include <support/files.h>
#include <support/gui.h>
#include <support/print.h>

#include "farm/components.h"
#include "jobs/repeatfile.h"

using namespace plonix;
using namespace testing;

namespace {

constexpr ParameterRow k_Rows[] = {{.name = "Scene"}, {.name = "Key", .type = Parameter::Password}};

class RepeatedJobs : public test::Gui {
protected:
    RepeatedJobs() { m_File.LoadJobs(); }

    void Push(const String& name, const OptionMap& values = {})
    {
        const auto job = test::NewJob(m_Type, values);
        job->SetName(name);
        m_File.PushJob(*job);
    }

    /// Returns the names in the saved file, the oldest first.
    static vector<String> SavedNames()
    {
        RepeatFile saved;
        saved.LoadJobs();
        vector<String> names;
        while (saved.SetNextSection())
            names.push_back(saved.Value(p_Name));
        return names;
    }

    const UID m_Type = test::InstallProduct(k_Rows);
    RepeatFile m_File;
};

TEST_F(RepeatedJobs, AreTheLatestOnesWithoutDuplicates)
{
    m_File.SetRepeatCount(3);
    for (const char* name : {"a", "b", "c", "a", "d"})
        Push(name);
    EXPECT_THAT(SavedNames(), ElementsAre("c", "a", "d"));
    m_File.SetRepeatCount(0);
    Push("e");
    EXPECT_THAT(SavedNames(), IsEmpty());
}

TEST_F(RepeatedJobs, AreSharedByTwoClients)
{
    RepeatFile other;
    other.LoadJobs();
    Push("a");
    const auto job = test::NewJob(m_Type);
    job->SetName("b");
    other.PushJob(*job);
    EXPECT_THAT(SavedNames(), ElementsAre("a", "b"));
}

TEST_F(RepeatedJobs, KeepTheirValuesButNoSecretsAndNoIdentity)
{
    Push("shot", {{"Scene", "a.scene"}, {"Key", "hidden"}, {p_Creator, "ann"}});
    m_File.ResetCurrentSection();
    ASSERT_TRUE(m_File.SetNextSection());
    EXPECT_EQ(m_File.Value("Scene"), "a.scene");
    EXPECT_EQ(m_File.Value(p_Type), m_Type.ToString());
    for (const char* name : {"Key", p_Creator, p_ID, p_Parent, p_Created})
        EXPECT_FALSE(m_File.HasKey(name)) << name;
}

TEST_F(RepeatedJobs, KeepTheImagesOfTheirSceneAndWaitAsTheFirstTime)
{
    const OptionMap values = {{p_SceneFormats, "a%d.tif"},
                              {p_StartAfter, "4102444800000"},
                              {p_WaitForJobID, m_Type.ToString()},
                              {p_WaitForWholeJob, "0"}};
    Push("shot", values);
    wxFrame frame(nullptr, wxID_ANY, "");
    auto* const list = new wxpListBox(&frame);
    m_File.FillList(*list);
    const auto job = m_File.RepeatJob(*list, 0);
    ASSERT_TRUE(job);
    for (const auto& [name, value] : values)
        EXPECT_EQ(job->Get(name), value) << name;
}

TEST(LocalComponents, RecogniseRenderNodesByTheirName)
{
    for (const char* name : {"RENDER-01", "12-34", "blade7", "Farm2", "node9", "plonix-3"})
        EXPECT_TRUE(LooksLikeRenderNode(name)) << name;
    for (const char* name : {"node", "render", "anns-pc", "workstation12", ""})
        EXPECT_FALSE(LooksLikeRenderNode(name)) << name;
}

}
