#include "support/print.h"

#include <sys/wait.h>
#include <unistd.h>

#include <gtest/gtest.h>
#include <zelk/buffer.h>
#include <zelk/exception.h>
#include <zelk/instream.h>
#include <zelk/uid.h>

using namespace zelk;

namespace {

constexpr UID k_Fixed("429AE163-6A4D-4909-B713-BAD258D9AB1D");
static_assert(k_Fixed.BinaryData()[0] == 0x42 && k_Fixed.BinaryData()[15] == 0x1D);

TEST(UID, RoundTripsThroughAString)
{
    const char* text = "429ae163-6a4d-4909-b713-bad258d9ab1d";
    EXPECT_EQ(k_Fixed.ToString(), text);
    for (const char* same :
         {text, "429AE163_6A4D 4909xB713-BAD258D9AB1D", "429ae163-6a4d-4909-b713-bad258d9ab1d!"})
        EXPECT_EQ(UID(same), k_Fixed) << same;
}

TEST(UID, RejectsMalformedStrings)
{
    for (const char* text : {
             "",
             "{429ae163-6a4d-4909-b713-bad258d9ab1d}",
             " 429ae163-6a4d-4909-b713-bad258d9ab1d",
             "429ae163-6a4d-4909-b713-bad258d9ab1",
             "429ae163-6a4d-4909-b713-bad258d9ab1g",
             "429ae163",
             "429ae163-6a4d-4909-b713-",
         }) {
        SCOPED_TRACE(text);
        UID id = k_Fixed;
        EXPECT_FALSE(id.FromString(text));
        EXPECT_EQ(id, UID::Null);
        EXPECT_FALSE(UID(text, false));
        try {
            UID thrown{String(text)};
            ADD_FAILURE();
        } catch (const Exception& e) {
            EXPECT_EQ(e.Message(), String("Unable to extract valid UID from ") + text);
        }
    }
    EXPECT_FALSE(UID().FromString(nullptr));
}

TEST(UID, ReadsBinaryData)
{
    unsigned char bytes[20] = {};
    std::copy_n(k_Fixed.BinaryData(), 16, bytes);
    RAMBlock block(bytes, sizeof bytes);
    InStream in;
    in.Attach(&block);
    UID id;
    EXPECT_TRUE(id.FromStream(in));
    EXPECT_EQ(id, k_Fixed);
    EXPECT_FALSE(id.FromStream(in)) << "Four bytes are left";
    EXPECT_EQ(id, UID::Null);
}

TEST(UID, SortsLikeItsString)
{
    const UID ids[] = {UID::Null,
                       k_Fixed,
                       UID(true),
                       UID(true),
                       UID::Full,
                       UID("00000000-0000-0000-0000-0000000000ff"),
                       UID("00000000-0000-0000-0100-000000000000"),
                       UID("00000000-0000-0001-0000-000000000000")};
    for (const UID& a : ids) {
        for (const UID& b : ids) {
            EXPECT_EQ(a < b, a.ToString() < b.ToString());
            EXPECT_EQ(a.Compare(b) < 0, a < b);
        }
    }
    EXPECT_FALSE(UID::Null);
    EXPECT_TRUE(UID::Full);
}

TEST(UID, GeneratesUniqueRandomIDs)
{
    const UID a(true), b(true);
    EXPECT_NE(a, b);
    EXPECT_EQ(a.ToString()[14], '4') << "must be a version 4 UUID";

    set<UID> many;
    for (int i = 0; i < 1000; ++i)
        EXPECT_TRUE(many.insert(UID(true)).second);
}

TEST(UID, AForkedChildGeneratesOtherIDs)
{
    static_cast<void>(UID(true));
    int ends[2];
    ASSERT_EQ(pipe(ends), 0);
    const pid_t child = fork();
    const UID own(true);
    if (child == 0)
        _exit(write(ends[1], own.BinaryData(), sizeof own) < 0);

    close(ends[1]);
    unsigned char childs[sizeof own];
    ASSERT_EQ(read(ends[0], childs, sizeof childs), std::ssize(childs));
    EXPECT_NE(UID(childs), own);
    close(ends[0]);
    waitpid(child, nullptr, 0);
}

}
