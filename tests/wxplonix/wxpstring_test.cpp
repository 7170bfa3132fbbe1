#include <wx/wxpstring.h>

#include <gmock/gmock.h>

namespace {

using plonix::FromWx;
using plonix::ToWx;

TEST(WxString, ConvertsUtf8InBothDirections)
{
    const zelk::String text("M\xC3\xBCller \xE2\x82\xAC \xF0\x9F\x8E\xAC");
    EXPECT_EQ(ToWx(text), wxString(L"M\u00FCller \u20AC \U0001F3AC"));
    EXPECT_EQ(FromWx(ToWx(text)), text);
}

TEST(WxString, ReadsBytesThatAreNotUtf8AsLatin1)
{
    EXPECT_EQ(ToWx(zelk::String("M\xFCller")), wxString(L"M\u00FCller"));
}

}
