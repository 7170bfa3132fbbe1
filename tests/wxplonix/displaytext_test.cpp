#include "lists/displaytext.h"

#include <clocale>

#include <gtest/gtest.h>
#include <wx/listfilter.h>

namespace plonix {
namespace {

constexpr int k_CharWidth = 10;

int Measure(const wxString& text)
{
    return static_cast<int>(text.length()) * k_CharWidth;
}

TEST(ShortenText, CutsTheMiddleUntilTheTextFits)
{
    struct Case {
        wxString text;
        int width;
        wxString shortened;
    };
    for (const auto& [text, width, shortened] : std::vector<Case>{
             {"abcdefghij", 100, "abcdefghij"},
             {"abcdefghij", 99, "abcd...ij"},
             {"abcdefghij", 80, "abc...ij"},
             {"abcdefghij", 70, "abc...j"},
             {"abcdefghij", 60, "ab...j"},
             {"abcdefghij", 50, "ab..."},
             {"abcdefghij", 40, "a..."},
             {"abcdefghij", 0, "a..."},
             {"abcde", 45, "a..."},
             {"abcd", 30, "abcd"},
             {wxString::FromUTF8("äöüäöüäöüß"), 60, wxString::FromUTF8("äö...ß")},
         }) {
        int drawn = width;
        EXPECT_EQ(ShortenText(text, drawn, Measure), shortened) << width;
        EXPECT_EQ(drawn, Measure(shortened));
    }
}

TEST(ShortenText, MeasuresALongTextOnlyAFewTimes)
{
    int measured = 0;
    int width = 150 * k_CharWidth;
    ShortenText(wxString('x', 1'000'000), width, [&measured](const wxString& text) {
        measured += static_cast<int>(text.length());
        return Measure(text);
    });
    EXPECT_EQ(width, 150 * k_CharWidth);
    EXPECT_LT(measured, 20 * 1500) << "characters";
}

TEST(ListFilter, NeedsAllWordsInOneText)
{
    setlocale(LC_CTYPE, "C.UTF-8"); // as all programs with windows do
    struct Case {
        std::vector<String> words;
        std::vector<String> texts;
        bool passes;
    };
    for (const auto& [words, texts, passes] : std::vector<Case>{
             {{}, {"a"}, true},
             {{}, {}, true},
             {{"a"}, {}, false},
             {{"abc"}, {"xABCx"}, true},
             {{"a", "b"}, {"a", "b"}, false},
             {{"a", "b"}, {"ab"}, true},
             {{"-a"}, {"abc"}, false},
             {{"!a"}, {"abc", "b"}, true},
             {{"\\-x"}, {"a-x"}, true},
             {{"-x"}, {"a-x"}, false},
             {{"-"}, {"a-x"}, true},
             {{"übung"}, {"Übung 7"}, true},
             {{"ÉTÉ"}, {"plan_été"}, true},
             {{"!übung"}, {"Übung 7"}, false},
             {{"über"}, {"uber", "ubung"}, false},
         })
        EXPECT_EQ(ListItemPassesFilter(texts, words), passes)
            << (words.empty() ? "no words" : words[0].c_str());
}

}
}
