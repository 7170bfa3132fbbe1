#include <gmock/gmock.h>

#include <algorithm>
#include <cmath>
#include <random>

#include <support/print.h>

#include "lists/roworder.h"

using namespace plonix;
using namespace testing;

namespace {

using Record = RowOrder::Record;

vector<UID> Rows(const RowOrder& order)
{
    vector<UID> rows;
    for (size_t row = 0; row < order.Size(); row++)
        rows.push_back(order[row]);
    return rows;
}

/// A few different keys, so that many records are equal in one or both columns.
RowOrder::Keys RandomKeys(std::mt19937& random)
{
    const auto digit = [&] { return static_cast<int>(random() % 4); };
    return {SortKey(digit()), SortKey(String(char('a' + digit()), 1))};
}

std::shared_ptr<Record> RandomRecord(const UID& id, std::mt19937& random)
{
    return std::make_shared<Record>(id, RandomKeys(random), random() % 4 > 0);
}

const Record& RecordOf(const RowOrder::Source& source)
{
    return *static_cast<const Record*>(source.get());
}

TEST(RowOrder, UpdatesLeadToTheSameRowsAsACompleteRefill)
{
    for (unsigned seed = 1; seed <= 40; seed++) {
        SCOPED_TRACE("seed " + std::to_string(seed));
        std::mt19937 random(seed);
        RowOrder::Direction direction{random() % 2 == 0, random() % 2 == 0};
        vector<UID> ids(60);
        for (UID& id : ids)
            id = UID(true);

        map<UID, std::shared_ptr<Record>> expected;
        RowOrder order;
        order.Assign({}, direction);
        for (int step = 0; step < 50; step++) {
            vector<Record> changed;
            vector<UID> removed;
            std::ranges::shuffle(ids, random);
            for (size_t i = 0; i < random() % 12; i++) {
                if (random() % 3 == 0) {
                    removed.push_back(ids[i]);
                    expected.erase(ids[i]);
                } else {
                    expected[ids[i]] = RandomRecord(ids[i], random);
                    changed.push_back(*expected[ids[i]]);
                    changed.back().source = expected[ids[i]];
                }
            }
            order.Update(changed, removed);

            if (random() % 5 == 0) {
                const UID limit = ids[0];
                order.Filter([&](const auto& source) { return RecordOf(source).id < limit; });
                for (auto& [id, record] : expected)
                    record->shown = id < limit;
            }
            if (random() % 5 == 0) {
                direction.firstAscending = !direction.firstAscending;
                for (auto& [id, record] : expected)
                    record->keys = RandomKeys(random);
                order.Sort(direction,
                           [](const auto& source, const auto&) { return RecordOf(source).keys; });
            }

            vector<Record> all;
            for (const auto& [id, record] : expected)
                all.push_back(*record);
            RowOrder refilled;
            refilled.Assign(all, direction);
            ASSERT_EQ(Rows(order), Rows(refilled)) << "step " << step;
            for (const UID& id : ids) {
                const bool shown = expected.contains(id) && expected[id]->shown;
                const int row = order.RowOf(id);
                ASSERT_EQ(shown, row >= 0);
                ASSERT_EQ(shown, order.IsShown(id));
                ASSERT_TRUE(!shown || order[row] == id);
            }
        }
    }
}

TEST(RowOrder, SortsByBothColumnsAndThenById)
{
    vector<UID> ids(5);
    for (UID& id : ids)
        id = UID(true);
    std::ranges::sort(ids);
    const vector<Record> records = {
        {ids[0], {SortKey(2), SortKey(1)}},
        {ids[1], {SortKey(1), SortKey(2)}},
        {ids[2], {SortKey(1), SortKey(1)}},
        {ids[3], {SortKey(1), SortKey(1)}},
        {ids[4], {SortKey(std::nan("")), SortKey(0)}},
    };

    RowOrder order;
    order.Assign(records, {});
    EXPECT_THAT(Rows(order), ElementsAre(ids[2], ids[3], ids[1], ids[0], ids[4]));
    order.Assign(records, {.firstAscending = false, .secondAscending = true});
    EXPECT_THAT(Rows(order), ElementsAre(ids[4], ids[0], ids[3], ids[2], ids[1]));
    EXPECT_EQ(order[5], UID::Null);
}

}
