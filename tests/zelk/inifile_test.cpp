#include <gmock/gmock.h>
#include <zelk/format.h>
#include <zelk/inifile.h>

#include <unistd.h>

#include <filesystem>
#include <thread>

#include "support/application.h"
#include "support/eventually.h"
#include "support/files.h"
#include "support/mutate.h"
#include "support/print.h"
#include "support/sandbox.h"

using namespace testing;
using namespace zelk;

namespace {

/// Exposes the file's contents and records change notifications.
class Ini : public IniFile {
public:
    using IniFile::AllSections;
    using IniFile::FileText;
    using IniFile::IniFile;

    std::vector<std::string> changes;

protected:
    void ChangingKey(const String& section, const String& key, bool removed) override
    {
        changes.push_back(std::string(removed ? "-" : "+") + section.c_str() + "." + key.c_str());
    }
};

std::string FileName()
{
    return test::Folder() + "/test.ini";
}

std::string Saved(IniFile& ini)
{
    ini.Save(FileName());
    return test::Content(FileName());
}

Ini Loaded(const std::string& text)
{
    test::Fill(FileName(), text);
    return Ini(Path(FileName()));
}

}

TEST(IniFile, WritesTheExactFileFormat)
{
    Ini ini;
    ini.SetValue("A", "1");
    ini.SetValue("seven77", "");
    ini.SetValue("eight888", "x y");
    ini.SetValue("a key of 23 characters.", "\"quoted\"");
    ini.SetValue("a key of 24 characters..", "a=b");
    ini.SetValue("Main", "a=b", "x");
    ini.SetValue("also", "Z", "last");
    EXPECT_EQ(Saved(ini),
              "A\t\t\t = 1\r\n"
              "a key of 23 characters.\t = \"\"quoted\"\"\r\n"
              "a key of 24 characters.. = a=b\r\n"
              "eight888\t\t = x y\r\n"
              "seven77\t\t\t = \r\n"
              "\r\n"
              "\r\n    [ also ]\r\n\r\n"
              "Z\t\t\t = last\r\n"
              "\r\n"
              "\r\n    [ Main ]\r\n\r\n"
              "a&eq;b\t\t\t = x\r\n"
              "\r\n");
}

TEST(IniFile, ParsesHandEditedAndLegacyFiles)
{
    const struct {
        const char* text;
        IniFile::Sections sections;
    } cases[] = {
        {"", {}},
        {"a=1\nb = 2 \r\n\tc\t=\t3\rd=", {{"", {{"a", "1"}, {"b", "2"}, {"c", "3"}, {"d", ""}}}}},
        {"[Main]\na=1\n[  MAIN  ]\nb=2\n[]\nc=3",
         {{"Main", {{"a", "1"}, {"b", "2"}}}, {"", {{"c", "3"}}}}},
        {"# x=1\n; x=1\n' x=1\n  [s]  \n#", {{"s", {}}}},
        {"a=1\nA=2", {{"", {{"a", "2"}}}}},
        {"\xEF\xBB\xBF[s]\r\na=1", {{"s", {{"a", "1"}}}}},
        {"a&EQ;b = c=d", {{"", {{"a=b", "c=d"}}}}},
        {"a=\"word\"\nb=\\\"x\nc=\"\nd=\" \"\ne=\"x",
         {{"", {{"a", "word"}, {"b", "\"x"}, {"c", ""}, {"d", " "}, {"e", "\"x"}}}}},
        {R"(a="/my app" -s "a b"
            b="x;y";"z"
            c="two words"
            d="24" plate"
            e="say "a" b"
            f="say \"a\"" "b"
            g="C:\my app\" "b")",
         {{"",
           {{"a", R"("/my app" -s "a b")"},
            {"b", R"("x;y";"z")"},
            {"c", "two words"},
            {"d", R"(24" plate)"},
            {"e", R"(say "a" b)"},
            {"f", R"("say \"a\"" "b")"},
            {"g", R"(C:\my app\" "b)"}}}}},
        {"lost\na = one\n  two\n\n# no\nthree\nb=4\n[s]\nlost",
         {{"", {{"a", "one two three"}, {"b", "4"}}}, {"s", {}}}},
        {"a=x&lf;y&cr;&et;lf;&LF;&eq;", {{"", {{"a", "x\ny\r&lf;&LF;&eq;"}}}}},
    };
    for (const auto& c : cases)
        EXPECT_EQ(Loaded(c.text).AllSections(), c.sections) << c.text;
}

TEST(IniFile, RoundTripsNamesAndValues)
{
    const char* texts[] = {
        "",        " ",     "\t x \v", "\"",       "\"\"",
        "\"x\"",   "\\\"x", "\\\"x\"", "=",        "a\r\nb\n[x]\nc=1",
        "&",       "&lf;",  "&et;lf;", "&eq;",     "&EQ;",
        "&&cr;\n", "x]",    "# x",     "\xC3\xBC", "ends in \\\"",
        "\n",      "; x",   "'x'",     "x ",       "\r# x\r",
        "\" x\"",  "\";\"", " \" \"b", "a\" \"]",  "\"a\" \"b\"",
    };

    Ini ini;
    for (const char* value : texts) {
        ini.SetValue("values", SFormat("%d", ini.KeyCount("values")), value);
        ini.SetValue("keys", value, "");
        ini.SetValue(value, "[key", value);
    }
    ini.SetValue("values", "zero byte", String("a\0b", 3));
    const std::string text = Saved(ini);
    EXPECT_EQ(Loaded(text).AllSections(), ini.AllSections()) << text;
}

TEST(IniFile, ConvertsValues)
{
    Ini ini;
    const UID id(true);
    const Time time(2027, 1, 2, 3, 4, 5, 678);
    ini.SetValue("yes", true);
    ini.SetValue("byte", static_cast<unsigned char>(200));
    ini.SetValue("int", -5);
    ini.SetValue("long", 1'234'567'890'123LL);
    ini.SetValue("pi", 3.14159265);
    ini.SetValue("id", id);
    ini.SetValue("time", time);
    ini.SetValue("text", "literal");
    ini.SetValue("", "named yes", true);
    const IniFile::Keys expected = {
        {"yes", "yes"},
        {"byte", "200"},
        {"int", "-5"},
        {"long", "1234567890123"},
        {"pi", "3.14159"},
        {"id", id.ToString()},
        {"text", "literal"},
        {"named yes", "1"},
        {"time", SFormat("%lld", time.TotalMilliseconds())},
    };
    EXPECT_EQ(ini.AllSections().at(""), expected);

    EXPECT_EQ(ini.GetValue("", "id", UID()), id);
    EXPECT_EQ(ini.GetValue("", "time", Time()), time);
    EXPECT_EQ(ini.GetValue("", "pi", 0.0F), 3.14159F);
    EXPECT_TRUE(ini.GetValue("", "yes", false));
    EXPECT_EQ(ini.GetValue("", "text", "default"), "literal");
}

TEST(IniFile, HandlesMalformedValues)
{
    Ini ini;
    for (const char* text : {"12abc", "abc", "", "010", "0x10", "300", "-1", "99999999999"})
        ini.SetValue(text, text);

    EXPECT_EQ(ini.GetValue("", "12abc", 7), 12);
    EXPECT_EQ(ini.GetValue("", "abc", 7), 0);
    EXPECT_EQ(ini.GetValue("", "", 7), 0);
    EXPECT_EQ(ini.GetValue("", "010", 7), 10);
    EXPECT_EQ(ini.GetValue("", "010", 7ULL), 8u);
    EXPECT_EQ(ini.GetValue("", "0x10", 7ULL), 16u);
    EXPECT_EQ(ini.GetValue("", "300", static_cast<unsigned char>(7)), 300 % 256);
    EXPECT_EQ(ini.GetValue("", "-1", 7u), UINT_MAX);
    EXPECT_EQ(ini.GetValue("", "99999999999", 7), INT_MAX);
    EXPECT_EQ(ini.GetValue("", "missing", 7), 7);
    EXPECT_EQ(ini.GetValue("missing", "abc", "default"), "default");

    const UID def(true);
    EXPECT_EQ(ini.GetValue("", "abc", def), def);
    UID id = def;
    int number = 7;
    ini.SetSection("");
    EXPECT_TRUE(ini.GetValue("abc", id));
    EXPECT_EQ(id, UID::Null);
    EXPECT_FALSE(ini.GetValue("missing", number));
    EXPECT_EQ(number, 7);
}

TEST(IniFile, IterationRestartsAfterTheEnd)
{
    Ini ini = Loaded("x=1\n[b]\n2=two\n1=one\n[A]");
    for (int round = 0; round < 2; ++round) {
        std::vector<std::string> seen;
        while (ini.SetNextSection()) {
            seen.push_back(ini.GetCurrentSection().c_str());
            String key, value;
            while (ini.GetNextValue(key, value))
                seen.push_back((key + "=" + value).c_str());
        }
        EXPECT_THAT(seen, ElementsAre("", "x=1", "A", "b", "1=one", "2=two"));
    }
    EXPECT_EQ(ini.SectionCount(), 3u);
}

TEST(IniFile, TracksTheCurrentSection)
{
    Ini ini = Loaded("[Main]\nkey=1\n[other]");
    EXPECT_THROW(ini.GetCurrentSection(), FileException);
    EXPECT_THROW(ini.Value("key"), FileException);
    EXPECT_FALSE(ini.HasKey("key"));
    EXPECT_EQ(ini.KeyCount(), 0u);

    EXPECT_TRUE(ini.SetSection("main"));
    EXPECT_EQ(ini.GetCurrentSection(), "Main");
    EXPECT_EQ(ini["KEY"], "1");
    EXPECT_EQ(ini["missing"], "");
    EXPECT_TRUE(ini.HasKey("MAIN", "KEY"));
    EXPECT_FALSE(ini.HasKey("other", "key"));
    EXPECT_EQ(ini.KeyCount("main"), 1u);
    EXPECT_EQ(ini.GetCurrentSection(), "Main");

    ini.GetValue("other", "key", 0);
    EXPECT_EQ(ini.GetCurrentSection(), "other");
    EXPECT_FALSE(ini.SetSection("missing"));
    EXPECT_THROW(ini.GetCurrentSection(), FileException);

    ini.SetValue("unnamed", 1);
    EXPECT_EQ(ini.GetCurrentSection(), "");
    ini.SetSection("other");
    ini.ClearSection("Other");
    EXPECT_EQ(ini.GetCurrentSection(), "");
    ini.ClearSection();
    EXPECT_THROW(ini.GetCurrentSection(), FileException);
    EXPECT_EQ(ini.SectionCount(), 1u);
}

TEST(IniFile, NotifiesOfChanges)
{
    Ini ini = Loaded("[Main]\nkey=1");
    EXPECT_THAT(ini.changes, IsEmpty()); // loaded by the base class constructor
    ini.Load();
    ini.SetValue("MAIN", "Key", 1);
    EXPECT_FALSE(ini.ClearKey("missing"));
    EXPECT_TRUE(ini.ClearKey("KEY"));
    EXPECT_FALSE(ini.ClearKey("missing", "key"));
    {
        IniFile::SetNotify quiet(&ini, false);
        ini.SetValue("main", "silent", 1);
    }
    ini.Load(false, false);
    ini.ClearSection("main");

    Ini source;
    source.SetValue("more", "a", 1);
    ini.CopySection(source, "MORE");
    ini.CopySection(source, "missing");
    EXPECT_THAT(ini.changes, ElementsAre("+Main.key", "+Main.Key", "-Main.KEY", "+MORE.a"));
    EXPECT_EQ(ini.SectionCount(), 1u);
}

TEST(IniFile, CopiesAreIndependent)
{
    Ini ini = Loaded("[s]\na=1");
    ini.SetSection("s");
    Ini copy(ini);
    EXPECT_THROW(copy.GetCurrentSection(), FileException);
    copy.SetValue("s", "a", 2);
    EXPECT_EQ(ini["a"], "1");

    copy = ini;
    EXPECT_EQ(copy.AllSections(), ini.AllSections());
    EXPECT_THROW(copy.GetCurrentSection(), FileException);
    EXPECT_EQ(copy.Filename(), FileName());
}

TEST(IniFile, FailsWithoutAFile)
{
    try {
        IniFile ini(Path("/nowhere/missing.ini"));
        FAIL();
    } catch (const FileException& e) {
        EXPECT_EQ(e.Error(), Err::NotFound);
        EXPECT_EQ(e.Filename(), "missing.ini");
    }
    EXPECT_THAT([] { IniFile().Load("/nowhere/missing.ini"); },
                Throws<FileException>(Property(&FileException::Error, Eq(Err::NotFound))));
    EXPECT_THROW(IniFile().Save("/nowhere/missing.ini"), FileException);
}

TEST(IniFile, ThreadsIterateConcurrently)
{
    constexpr int sections = 50, keys = 20, walkers = 4;
    IniFile ini(true);
    for (int i = 0; i < sections * keys; ++i)
        ini.SetValue(SFormat("%d", i / keys), SFormat("%d", i), i);

    std::atomic<bool> done = false;
    std::jthread writer([&] {
        for (int i = 0; !done; ++i) {
            ini.SetValue("changing", SFormat("%d", i % 100), i);
            ini.ClearSection("changing");
        }
    });
    {
        std::vector<std::jthread> threads;
        for (int i = 0; i < walkers; ++i) {
            threads.emplace_back([&] {
                int seen = 0;
                while (ini.SetNextSection()) {
                    String key;
                    String value;
                    while (ini.GetNextValue(key, value)) {
                        // GetCurrentSection throws if the section has been cleared since HasKey.
                        const IniFile::ReadLock unchanged(ini);
                        seen += ini.HasKey(key) && ini.GetCurrentSection() != "changing";
                    }
                }
                EXPECT_EQ(seen, sections * keys);
            });
        }
    }
    done = true;
}

// Only ThreadSanitizer can see this fail.
TEST(IniFile, DropsTheCursorOfAnEndedThreadWithoutARace)
{
    IniFile source;
    source.SetValue("section", "key", 1);
    IniFile ini(source, /*locked=*/true);

    // Joining the thread, or any stronger memory order, would hide the race.
    std::atomic<pid_t> id = 0;
    const std::jthread reader([&] {
        String value;
        EXPECT_TRUE(ini.SetSection("section") && ini.GetValue("key", value));
        id.store(gettid(), std::memory_order_relaxed);
    });
    ASSERT_TRUE(test::Eventually([&] {
        const pid_t task = id.load(std::memory_order_relaxed);
        return task && !std::filesystem::exists("/proc/self/task/" + std::to_string(task));
    }));
    EXPECT_TRUE(ini.SetSection("section"));
}

TEST(IniFile, ToleratesCorruptFiles)
{
    test::Mutate("[ S ]\r\n\r\na&eq;&lf;b\t = \" x&et;cr;\"\r\n[c = \"]\"\nd = \\\"\r\nmore\n; "
                 "c\n&cr;#&cr; =2",
                 [](const std::string& damaged) {
                     const Ini ini = Loaded(damaged);
                     const std::string text = ini.FileText();
                     EXPECT_EQ(Loaded(text).AllSections(), ini.AllSections()) << text;
                 });
}
