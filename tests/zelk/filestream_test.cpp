#include <fcntl.h>
#include <gmock/gmock.h>
#include <unistd.h>
#include <zelk/filestream.h>

#include "support/application.h"
#include "support/files.h"
#include "support/print.h"
#include "support/sandbox.h"

using namespace testing;
using namespace zelk;

namespace {

class FileStream : public Test {
protected:
    std::string Content() const { return test::Content(m_File.c_str()); }

    const Path m_File = test::Folder() + "/stream";
};

}

TEST_F(FileStream, WritesTextAndValues)
{
    {
        OutFile out(m_File, File::k_Rewrite, false);
        out.PutLine("first");
        out.Put(String("last"));
        EXPECT_EQ(Content(), ""); // buffered
    }
    EXPECT_EQ(Content(), "first\r\nlast");

    InFile in(m_File);
    EXPECT_EQ(in.Size(), 11);
    EXPECT_EQ(in.Line(), "first");
    EXPECT_EQ(in.Line(), "last");
    EXPECT_TRUE(in.EndOfFile());

    {
        OutFile out(m_File);
        out.Put(String("text"));
        out.Put(42);
    }
    String text;
    int number = 0;
    in.SetFilename(m_File);
    in.Get(text);
    in.Get(number);
    EXPECT_EQ(text, "text");
    EXPECT_EQ(number, 42);
}

TEST_F(FileStream, OutFileAlwaysOpensForWriting)
{
    unlink(m_File.c_str());
    OutFile out(m_File, File::k_Create, false);
    out.Put(String("text"));
    out.Close();
    EXPECT_EQ(Content(), "text");

    out.SetFilename(m_File, File::k_Append);
    out.Put(String(" and more"));
    out.Sync();
    EXPECT_EQ(Content(), "text and more");
}

TEST_F(FileStream, StaysClosedWithoutAName)
{
    const InFile in;
    EXPECT_FALSE(in.Active());
    EXPECT_FALSE(OutFile().Active());
    EXPECT_THROW(InFile{m_File + "missing"}, FileException);
    EXPECT_THROW(in.FailIfNotActive("Read"), StreamException);
}

TEST_F(FileStream, TakesOwnershipOfADescriptor)
{
    int ends[2];
    ASSERT_EQ(pipe2(ends, O_CLOEXEC), 0);
    InFile in(Path("/dev/null"));
    EXPECT_TRUE(in.EndOfFile());
    in.SetToFile(ends[0]);
    OutFile out(Path(), File::k_Rewrite, false);
    out.SetToFile(ends[1]);

    out.Put(String("through"));
    out.Close(); // the reader sees end of file
    EXPECT_EQ(in.Line(), "through");
    EXPECT_TRUE(in.EndOfFile());
    in.Close();
    EXPECT_EQ(fcntl(ends[0], F_GETFD), -1);
}

TEST_F(FileStream, DestructorLogsWriteErrors)
{
    {
        OutFile out(Path("/dev/full"), File::k_Write, false);
        out.Put(String("lost"));
    }
    EXPECT_THAT(test::Logged(), HasSubstr("write failed"));
}
