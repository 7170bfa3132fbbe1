#include <gmock/gmock.h>
#include <zelk/exception.h>
#include <zelk/format.h>

#include <cerrno>
#include <thread>

#include "support/application.h"
#include "support/print.h"

using namespace zelk;
using testing::HasSubstr;
using testing::Not;

namespace {

/// Exposes the formats that file and socket exceptions use.
struct Derived : Exception {
    using Exception::Exception;
    using Exception::HtmlAbout;
    using Exception::TextAbout;
    static constexpr About k_Kinds[] = {k_Nothing, k_File, k_Peer};
};

}

TEST(Exception, KeepsItsDisplayFormats)
{
    const Derived e("Module", "Method", 0x20000009, "It broke", ENOENT, "Why", LogLevel::Error);
    const String seconds = e.When().Format("%y/%m/%d %H:%M:%S");
    const String milliseconds = e.When().Format("%F");
    const String decimalID = SFormat("%llu", e.ThreadID());
    const String hexID = SFormat("%04llx", e.ThreadID());

    const String base = "Module Error in Method at " + seconds + ":" + milliseconds
        + "\r\n\tError 0x20000009 (OS Error 0x00000002): It broke\r\n\tWhy\r\n\tThread <"
        + decimalID + ">: Main Thread\r\n\tCall Stack:\r\n" + e.Callstack();
    const String file = "Module Error in Method at " + seconds + "." + milliseconds
        + "\n\tFile: subject\n\tError 0x20000009 (OS Error 2): It broke\n\tWhy\n\tThread <" + hexID
        + ">: Main Thread\n\tCall Stack:\n" + e.Callstack();
    const String texts[] = {base, file, base + "\n\tConnected to: subject"};

    struct HtmlParts {
        const char* aboveTime;
        const char* belowTime;
        const char* errorEnd;
        const char* osError;
    };
    const HtmlParts html[] = {
        {"", "", "</tt></b></font>", "0x00000002</tt></font></b>"},
        {"<tr><td colspan=2><tt>subject</tt></td></tr>\r\n", "", "</b></font>", "2</font></b>"},
        {"", "<tr><td colspan=2>Connected to <b>subject</b></td></tr>\r\n", "</b></font>",
         "2</font></b>"},
    };

    for (size_t i = 0; i < std::size(texts); ++i) {
        EXPECT_EQ(e.TextAbout(Derived::k_Kinds[i], "subject"), texts[i]);
        EXPECT_EQ(
            e.HtmlAbout(Derived::k_Kinds[i], "subject"),
            String("<table bgcolor=\"#ffa0a0\" border=1 cellpadding=5 cellspacing=0>\r\n"
                   "<tr><td colspan=2><b>Module::Method</b></td></tr>\r\n")
                + html[i].aboveTime + "<tr><td colspan=2><font size=-1>" + e.When().Format()
                + "</font></tr></td>\r\n" + html[i].belowTime
                + "<tr><td><font size=-1>Error number</font></td><td><font size=-1><b><tt>"
                  "0x20000009"
                + html[i].errorEnd
                + "</td></tr>\r\n<tr><td colspan=2><font size=-1>It broke</font></td></tr>\r\n"
                  "<tr><td><font size=-2>OS Error</font></td><td><font size=-2><b><tt>"
                + html[i].osError
                + "</td></tr><tr><td colspan=2><font size=-1>Why</font></td></tr>\r\n"
                  "<tr><td><font size=-2><tt><b>"
                + hexID
                + "</b></tt></font></td><td><font size=-2><b>Main Thread</b></font></td></tr>\r\n"
                  "<tr><td><font size=-1><b>Call Stack:</b></font></td><td><font size=-1>"
                + String(e.Callstack()).Replace("\n", "<br>\r\n")
                + "</font></td></tr>\r\n</table>\r\n");
    }

    const String bare = Exception().DisplayAsString();
    EXPECT_THAT(bare, HasSubstr("\tError 0xFFFFFFFF (OS Error 0x00000000): \r\n\tThread <"));
    EXPECT_THAT(bare, Not(HasSubstr("Error in")));
    EXPECT_THAT(Derived().TextAbout(Derived::k_Kinds[1], "subject"), HasSubstr(" Error in  at "));
}

TEST(Exception, CapturesErrno)
{
    for (int given : {-1, -2}) {
        errno = ENOENT;
        const Exception e("M", "", 1, "", given);
        EXPECT_EQ(e.OSError(), ENOENT);
        EXPECT_EQ(e.DebugMessage(), "No such file or directory");
        EXPECT_EQ(errno, 0);
    }
    EXPECT_EQ(Exception("M", "", 1, "", ENOENT, "Mine").DebugMessage(), "Mine");
    EXPECT_EQ(Exception::TranslateOSError(123456), "");
}

TEST(Exception, IsLoggedWhenThrownButNotRecursively)
{
    /// Throws another exception while it is being logged.
    struct Failing final : Exception {
        using Exception::Exception;
        String DisplayAsString() const override
        {
            std::thread([] {
                EXPECT_THROW(Throw("M", "", 1, "Of another thread"), Exception);
            }).join();
            Throw("M", "", 1, "Of the same thread");
        }
    };

    Exception::Log(Failing("M", "", 1, "Failing"));
    EXPECT_THROW(Exception::Throw("M", "", 1, "The next one"), Exception);

    const std::string log = test::Logged();
    EXPECT_THAT(log, HasSubstr("Of another thread"));
    EXPECT_THAT(log, HasSubstr("The next one"));
    EXPECT_THAT(log, Not(HasSubstr("Of the same thread")));
}

TEST(Exception, CurrentHandlesAnyThrownType)
{
    const auto message = [](auto thrown) {
        try {
            throw thrown;
        } catch (...) {
            return Exception::Current(
                [](const Exception* e) { return e ? e->Message() : String("unknown"); });
        }
    };
    EXPECT_EQ(message(Exception("M", "", 1, "ours")), "ours");
    EXPECT_EQ(message(std::runtime_error("the standard's")), "the standard's");
    EXPECT_EQ(message(5), "unknown");
}
