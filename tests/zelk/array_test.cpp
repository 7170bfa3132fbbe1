#include "support/print.h"

#include <gtest/gtest.h>
#include <zelk/array.h>

#include <memory>

using namespace zelk;

namespace {

vector<int> Items(const Array<int>& array)
{
    return vector<int>(array.begin(), array.end());
}

TEST(Array, InsertsAndDeletes)
{
    TPodArray<int> array;
    EXPECT_EQ(array.Add(1), 0);
    EXPECT_EQ(array.Insert(5, 3), 1);
    EXPECT_EQ(array.Insert(1, 2), 1);
    EXPECT_EQ(array.Insert(-1, 4), 3);
    EXPECT_EQ(Items(array), vector<int>({1, 2, 3, 4}));

    EXPECT_EQ(array.Delete(-1), 3);
    EXPECT_EQ(array.Delete(3), 3);
    EXPECT_EQ(array.Delete(0, 0), 3);
    EXPECT_EQ(array.Delete(1, 10), 1);
    EXPECT_EQ(Items(array), vector<int>({1}));
}

TEST(Array, ThrowsForAnIndexOutOfRange)
{
    TPodArray<int> array;
    array.Add(1);
    for (int i : {-1, 1}) {
        try {
            array[i] = 2;
            ADD_FAILURE() << i;
        } catch (const Exception& e) {
            EXPECT_EQ(e.Message(), SFormat("Requested index %d is beyond current limit 1", i));
        }
    }
}

TEST(Array, DestroysRemovedItems)
{
    const auto item = std::make_shared<int>();
    {
        TSmartArray<std::shared_ptr<int>> array;
        for (int i = 0; i < 100; i++)
            array.Add(item);
        array.Delete(0, 50);
        EXPECT_EQ(item.use_count(), 51);
        array.Clear();
        EXPECT_EQ(item.use_count(), 1);
        array.Add(item);
    }
    EXPECT_EQ(item.use_count(), 1);
}

}
