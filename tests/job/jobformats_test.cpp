#include "formats.h"

#include <gmock/gmock.h>
#include <plonix/archivemessages.h>
#include <support/print.h>

#include "plonixlib/testjobs.h"

namespace plonix {
namespace {

using testing::Contains;
using testing::EndsWith;
using testing::HasSubstr;
using testing::Not;
using testing::StartsWith;

constexpr ParameterRow k_ListedRows[] = {
    {.name = "Heading", .type = Parameter::Separator, .flags = Parameter::JobParameter},
    {.name = "Renderer", .flags = Parameter::Option},
    {.name = "Token",
     .type = Parameter::Password,
     .flags = Parameter::JobParameter,
     .defaultValue = "built-in"},
    {.name = "Scene",
     .niceName = "Scene File",
     .flags = Parameter::JobParameter,
     .defaultValue = "a.scene",
     .help = "One\r\nTwo\nThree"},
};

TEST(JobFormats, LaysOutValues)
{
    const auto job = test::NewJob(test::InstallProduct(k_ListedRows), {{p_Name, "a,b"}});
    const vector<String> names = {"Name", "Scene", "Nope"};
    const std::pair<Layout, const char*> cases[] = {
        {{Format::Line, false}, "a,b\na.scene\nInvalid Parameter\n\n"},
        {{Format::Line, true}, "Name:\ta,b\nScene:\ta.scene\nNope:\tInvalid Parameter\n\n"},
        {{Format::Tab, true}, "Name\tScene\tNope\na,b\ta.scene\tInvalid Parameter\n"},
        {{Format::Comma, false}, "a,b,a.scene,Invalid Parameter\n"},
        {{Format::JSON, true}, "Name,Scene,Nope\na,b,a.scene,Invalid Parameter\n"},
    };
    for (const auto& [layout, text] : cases)
        EXPECT_EQ(FormatJobHeader(names, layout) + FormatJob(*job, names, layout), text);

    EXPECT_EQ(FormatJob(*job, {"Note", "Scene"}, {Format::Comma}), ",a.scene\n");
}

TEST(JobFormats, AllParametersExcludeHeadingsAndOptions)
{
    const vector<String> names =
        GetAllParameterNames(*test::NewJob(test::InstallProduct(k_ListedRows)));
    EXPECT_THAT(names, Contains("Scene"));
    EXPECT_THAT(names, Not(Contains("Heading")));
    EXPECT_THAT(names, Not(Contains("Renderer")));
}

TEST(JobFormats, NeverPrintsSecrets)
{
    const UID type = test::InstallProduct(k_ListedRows);
    const auto job = test::NewJob(type, {{"Token", "sesame"}});
    const ParameterRow unset[] = {
        {.name = "Token", .type = Parameter::Password, .flags = Parameter::JobParameter}};

    EXPECT_EQ(FormatJob(*job, {"token"}, {Format::Tab}), "**********\n");
    EXPECT_EQ(FormatJob(*test::NewJob(test::InstallProduct(unset)), {"token"}, {Format::Tab}),
              "\n");
    EXPECT_FALSE(JobAsJSON(*job).Contains("Token"));
    for (const Format format : {Format::Line, Format::Tab, Format::JSON})
        EXPECT_FALSE(ListParameters(*JobFactory::GetProduct(type), {format}).Contains("built-in"));
}

TEST(JobFormats, WritesLatin1AsEscapesOfJSON)
{
    const UID type = test::InstallProduct({}, "Ren\xE9");
    const auto job = test::NewJob(type, {{p_Creator, "J\xF6rg"}, {p_Name, "J\u00f6rg"}});
    const std::string json = JobAsJSON(*job);
    EXPECT_THAT(json, HasSubstr(R"(:"J\u00f6rg")"));
    EXPECT_THAT(json, HasSubstr(":\"J\u00f6rg\""));
    EXPECT_THAT(std::string(ProductsAsJSON(/*readable=*/false)), HasSubstr(R"("Ren\u00e9")"));
}

TEST(JobFormats, ListsProductsAndParameters)
{
    const UID type = test::InstallProduct(k_ListedRows, "Listed");
    const auto parameters = [&](Layout layout) -> std::string {
        return ListParameters(*JobFactory::GetProduct(type), layout);
    };
    const auto products = [](Layout layout) -> std::string { return ListProducts(layout); };
    const std::string id = type.ToString();

    EXPECT_THAT(parameters({Format::Comma, true}),
                StartsWith("Name, Nice Name, Type, Default, Help\n"));
    EXPECT_THAT(parameters({Format::Tab}),
                HasSubstr("\nScene\tScene File\tText\ta.scene\tOne\\nTwo\\nThree\n"));
    EXPECT_THAT(parameters({Format::Line, true}),
                HasSubstr("\nName: Scene\nNice Name: Scene File\nType: Text\nDefault: a.scene\n"
                          "Help: One\r\nTwo\nThree\n\n"));
    EXPECT_THAT(parameters({Format::JSON}), HasSubstr("One\\r\\nTwo"));

    EXPECT_THAT(products({Format::Line}), HasSubstr("Listed\n" + id + "\n\n\n"));
    EXPECT_THAT(products({Format::Comma, true}),
                AllOf(StartsWith("Name, ID, Help\n"), HasSubstr("\nListed, " + id + ", \n")));
    EXPECT_THAT(products({Format::JSON}), AllOf(StartsWith("[ {"), EndsWith(" ]")));
}

TEST(JobFormats, LaysOutArchives)
{
    const auto archive = ZjobsMsg::Create();
    archive->m_Name = "a\"b";
    archive->m_Size = 5'000'000'000;
    const String id = UID::Null.ToString();

    const std::pair<Layout, String> cases[] = {
        {{Format::Line, true}, "ID = " + id + "\nName = a\"b\nDate = Never\nSize = 5000000000\n\n"},
        {{Format::Tab, true}, "id\tdate\tname\tsize\n" + id + "\tNever\ta\"b\t5000000000\n"},
        {{Format::Comma, true},
         "\"id\",\"date\",\"name\",\"size\"\n\"" + id + R"(","Never","a\"b","5000000000")" + "\n"},
        {{Format::JSON, false}, "\"" + id + R"(","Never","a"b","5000000000")" + "\n"},
    };
    for (const auto& [layout, text] : cases)
        EXPECT_EQ(FormatArchiveHeader(layout) + FormatArchive(*archive, layout), text);
}

}
}
