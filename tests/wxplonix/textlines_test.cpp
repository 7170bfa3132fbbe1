#include "lists/textlines.h"

#include <gtest/gtest.h>

namespace plonix {
namespace {

TextLines Lines(const std::vector<String>& texts)
{
    TextLines lines;
    for (const String& text : texts)
        lines.Insert(text, /*sorted=*/false);
    return lines;
}

String Selected(const TextLines& lines)
{
    String text = lines.SelectedText();
    return text.Replace(k_NL, " ").Trim();
}

TEST(TextLines, ExpandTabsAndSort)
{
    TextLines lines = Lines({"b", "d"});
    EXPECT_EQ(lines.Insert("c", /*sorted=*/true), 1);
    EXPECT_EQ(lines.Insert("a\tb", /*sorted=*/false), 3);
    EXPECT_EQ(lines[3], "a    b");
    lines.Insert("\xE4", /*sorted=*/false);
    EXPECT_EQ(lines[4], "ä") << "Latin-1";
}

TEST(TextLines, CountCharactersInsteadOfBytes)
{
    const String text = "aäb€c";
    EXPECT_EQ(CountCharacters(text), 5);
    EXPECT_EQ(Characters(text, 0, 2), "aä");
    EXPECT_EQ(Characters(text, 1, 3), "äb€");
    EXPECT_EQ(Characters(text, 4, 10), "c");
    EXPECT_EQ(Characters(text, 5, 1), "");
    EXPECT_EQ(Characters(text, 9, 1), "");

    TextLines lines = Lines({"größer als €5"});
    ASSERT_TRUE(lines.Find("€5", /*down=*/true, /*caseSensitive=*/true, 0));
    EXPECT_EQ(lines.LastMatch()->column, 11);
    EXPECT_EQ(lines.LastMatch()->length, 2);
}

TEST(TextLines, SelectionStaysWithItsLines)
{
    TextLines lines = Lines({"a", "c", "d", "e", "f"});
    lines.Select(3, 1);
    EXPECT_EQ(Selected(lines), "c d e");
    lines.Insert("b", /*sorted=*/true);
    EXPECT_EQ(Selected(lines), "c d e");
    lines.Erase(0);
    EXPECT_EQ(Selected(lines), "c d e");
    lines.Erase(1); // c
    EXPECT_EQ(Selected(lines), "d e");
    lines.Erase(2); // e
    EXPECT_EQ(Selected(lines), "d");
    lines.Erase(2); // f
    EXPECT_EQ(Selected(lines), "d");
    lines.Erase(1);
    EXPECT_FALSE(lines.Selection());
}

TEST(TextLines, SelectionEndsAtTheFirstAndLastLine)
{
    TextLines lines = Lines({"a", "b", "c"});
    lines.Select(1, 1);
    lines.ExtendSelection(7);
    EXPECT_EQ(Selected(lines), "b c");
    lines.ExtendSelection(-2);
    EXPECT_EQ(Selected(lines), "a b");

    TextLines none;
    none.Select(0, -1);
    EXPECT_FALSE(none.Selection());
}

TEST(TextLines, SearchContinuesFromTheLastMatchWhereverItsLineIs)
{
    constexpr bool k_Down = true;
    constexpr bool k_Up = false;
    TextLines lines = Lines({"x", "b Error", "c", "d error", "e error"});
    EXPECT_TRUE(lines.Find("ERROR", k_Down, /*caseSensitive=*/false, /*start=*/2));
    EXPECT_EQ(lines.LastMatch()->line, 3);

    lines.Insert("a", /*sorted=*/true);
    EXPECT_EQ(lines.LastMatch()->line, 4);
    EXPECT_TRUE(lines.Find("error", k_Down, /*caseSensitive=*/true, 0));
    EXPECT_EQ(lines[lines.LastMatch()->line], "e error");

    lines.Erase(0);
    lines.Erase(0);
    EXPECT_TRUE(lines.Find("error", k_Up, /*caseSensitive=*/true, 0));
    EXPECT_EQ(lines[lines.LastMatch()->line], "d error");
    EXPECT_FALSE(lines.Find("error", k_Up, /*caseSensitive=*/true, 0)) << "'Error' differs";
    EXPECT_FALSE(lines.LastMatch()) << "the next search starts at the visible lines";
}

}
}
