#include <gmock/gmock.h>
#include <plonix/product.h>
#include <plonix/productjson.h>

#include "support/application.h"
#include "support/files.h"
#include "support/mutate.h"
#include "support/print.h"
#include "support/sandbox.h"

using namespace plonix;
using namespace testing;

namespace {

constexpr const char* k_ReadableProduct = R"json({
	"Type": "aaaaaaaa-0000-0000-0000-000000000001",
	"Class": "Script",
	"Name": "a\\b\"c\/d\te\n\u0001",
	"ShortHelp": "Short",
	"LongHelp": "The long help",
	"DefaultEnabled": false,
	"Queue": 2,
	"Aliases": [ "a", "B" ],
	"Parameters":
	[
		{
			"Type": "Parameters",
			"Flags": [ "Required", "JobParameter" ],
			"Settings":
			{
				"Default": "-x",
				"Name": "Extra"
			},
			"Parameters":
			[
				{
					"Type": "Choice",
					"Flags": [  ],
					"Choices":
					{
						"hi": "High",
						"lo": "Low"
					}
				},
				{
					"Type": "Parameters",
					"Flags": [  ],
					"Parameters":
					[
					]
				}
			]
		}
	],
	"Commands":
	[
		{
			"Name": "View",
			"Flags": [ "ForChild", "Separator" ],
			"Help": "Opens",
			"Restriction": "R",
			"Itemizer": "I"
		}
	],
	"AutoDetect":
	{
		"Scene":
		{
			"Name": "$(Scene.Leaf)"
		}
	}
})json";

std::shared_ptr<Product> ProductWithMembers(const String& members)
{
    return SLoadProduct(R"({"Class":"C",)" + members + "}");
}

String Repeated(const char* text, int count)
{
    return JoinStrings(vector<String>(count, text), "");
}

auto IsRefusedWith(int error, const char* message)
{
    return Throws<Exception>(
        AllOf(Property(&Exception::Error, error), Property(&Exception::what, HasSubstr(message))));
}

}

TEST(ProductJSON, BothFormsReadBackUnchanged)
{
    const String compact = SSaveProduct(*SLoadProduct(k_ReadableProduct), /*readable=*/false);
    EXPECT_FALSE(compact.ContainsOneOf("\t\n"));
    EXPECT_THAT(compact.c_str(), HasSubstr(R"("Flags":[],"Choices":{"hi": "High","lo": "Low"}})"));

    const auto product = SLoadProduct(compact);
    EXPECT_EQ(product->Name(), "a\\b\"c/d\te\n\x01");
    product->ExpandHelp();
    EXPECT_EQ(SSaveProduct(*product, /*readable=*/true), k_ReadableProduct);
}

TEST(ProductJSON, WritesEmptyLists)
{
    EXPECT_THAT(
        SSaveProduct(Product("C", UID::Full), /*readable=*/true).c_str(),
        EndsWith("\t\"Aliases\": [  ],\n\t\"Parameters\":\n\t[\n\t],\n\t\"Commands\":\n\t[],\n"
                 "\t\"AutoDetect\":\n\t{\n\t}\n}"));
}

TEST(ProductJSON, LeavesOutTheDefaultsOfSecrets)
{
    const auto product = ProductWithMembers(R"("Parameters":[
        {"Type":"Text","Settings":{"Name":"password","Default":"hunter2"}},
        {"Type":"Parameters","Parameters":[{"Type":"Password","Settings":{"Default":"hunter2"}}]}])");

    EXPECT_EQ(product->GetParam("Password")->GetDefault(), "hunter2");
    EXPECT_THAT(SSaveProduct(*product, /*readable=*/false).c_str(),
                Not(AnyOf(HasSubstr("hunter2"), HasSubstr("\"Default\""))));
}

TEST(ProductJSON, ToleratesMissingAndMistypedMembers)
{
    const String members = R"("Type":"x","Name":"","DefaultEnabled":"no","Aliases":[" a ",1],
        "Parameters":[{"Type":"text","Flags":["Required","Bogus",2],"Choices":{"b":"B","a":""}},{"Type":"?"}],
        "Commands":[{"Name":1}],"AutoDetect":{"A":{"B":1}}} ignored)";
    const auto product = ProductWithMembers(members);

    EXPECT_TRUE(product->GetType());
    EXPECT_NE(product->GetType(), ProductWithMembers(members)->GetType());
    EXPECT_EQ(product->Name(), "New Product - " + product->GetType().ToString());
    EXPECT_TRUE(product->DefaultEnabled());
    EXPECT_THAT(product->GetAliases(), ElementsAre("a"));
    ASSERT_EQ(product->GetParamCount(), 2U);
    const auto first = product->GetParam(size_t{0});
    EXPECT_EQ(first->GetType(), Parameter::Text);
    EXPECT_EQ(first->GetFlags(), Parameter::Required);
    EXPECT_THAT(first->GetChoices(), ElementsAre(Pair("a", "a"), Pair("b", "B")));
    EXPECT_EQ(product->GetParam(1)->GetType(), Parameter::None);
    EXPECT_EQ(product->GetCommandCount(), 1U);
    EXPECT_THAT(product->GetAutoDetectStrings(), IsEmpty());
}

TEST(ProductJSON, ReadsEveryFormOfTheQueue)
{
    const std::pair<String, int> cases[] = {
        {"2.9", 2},
        {"-1.5", -1},
        {"1e30", INT_MAX},
        {"\"7\"", 7},
        {'"' + UID::Full.ToString() + '"', 1},
        {'"' + UID::Null.ToString() + '"', 0},
    };
    for (const auto& [value, queue] : cases)
        EXPECT_EQ(ProductWithMembers("\"Queue\":" + value)->Queue(), queue) << value;
}

TEST(ProductJSON, RefusesMalformedProducts)
{
    const std::pair<const char*, const char*> cases[] = {
        {R"("Class":1)", "Product definition missing Class"},
        {R"("Queue":null)", "Product Queue is not a number"},
        {R"("Queue":1e999)", "Product Queue is not a number"},
        {R"("Commands":null)", "Product Commands is not a list"},
        {R"("Commands":[1])", "Product Command definition is not an object"},
        {R"("Commands":[{"Flags":1}])", "Product Command Flags is not a list"},
        {R"("AutoDetect":[])", "Product AutoDetect definition is not an object"},
        {R"("AutoDetect":{"A":1})", "Product AutoDetect changes definition is not an object"},
        {R"("Parameters":{})", "Parameters setting is not a JSON list"},
        {R"("Parameters":[1])", "Parameter is not a JSON object"},
        {R"("Parameters":[{}])", "Parameter Type is not a string"},
        {R"("Parameters":[{"Type":"","Flags":1}])", "Parameter Flags is not an array"},
        {R"("Parameters":[{"Type":"","Settings":1}])", "Parameter Settings is not an object"},
        {R"("Parameters":[{"Type":"","Settings":{"a":1}}])", "Settings value is not a string"},
        {R"("Parameters":[{"Type":"","Choices":1}])", "Parameter Choices is not an object"},
        {R"("Parameters":[{"Type":"","Choices":{"a":1}}])", "Choice value is not a string"},
        {R"("Parameters":[{"Type":"Text","Parameters":[]}])", "Only 'Parameters' type can have"},
    };
    for (const auto& refusal : cases)
        EXPECT_THAT([&] { ProductWithMembers(refusal.first); },
                    IsRefusedWith(Err::NotCreated, refusal.second));
    EXPECT_THAT([] { SLoadProduct("[]"); }, IsRefusedWith(Err::NotCreated, "not a Product object"));
}

TEST(ProductJSON, RefusesInputThatWouldOverflow)
{
    for (const String& text : {Repeated("[", 200'000), Repeated("{\"\":", 200'000)})
        EXPECT_THAT([&] { SLoadProduct(text); }, IsRefusedWith(Err::ReadFailed, "syntax error"));

    const auto nested = [](int depth) {
        return Repeated(R"("Parameters":[{"Type":"Parameters",)", depth) + R"("Flags":["Option"])"
            + Repeated("}]", depth);
    };
    EXPECT_NO_THROW(ProductWithMembers(nested(64)));
    EXPECT_THAT([&] { ProductWithMembers(nested(65)); },
                IsRefusedWith(Err::NotCreated, "too deeply"));
}

TEST(ProductJSON, LoadsAFileWithItsLinesJoined)
{
    const std::string file = test::Folder() + "/product.json";
    EXPECT_EQ(SLoadProductFile(file), nullptr);
    test::Fill(file, "");
    EXPECT_EQ(SLoadProductFile(file), nullptr);

    test::Fill(file, "{\r\n\r\n\"Class\":\"One\r\nTwo\"\n}");
    const auto product = SLoadProductFile(file);
    ASSERT_NE(product, nullptr);
    EXPECT_EQ(product->Class(), "OneTwo");
}

TEST(ProductJSON, SurvivesDamage)
{
    test::Mutate(
        SSaveProduct(*SLoadProduct(k_ReadableProduct), /*readable=*/false),
        [](const std::string& text) { SSaveProduct(*SLoadProduct(text), /*readable=*/false); });
}
