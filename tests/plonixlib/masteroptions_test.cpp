#include <gtest/gtest.h>
#include <plonix/masteroptions.h>

#include "support/print.h"
#include "testjobs.h"

namespace test {
namespace {

TEST(ProductOptionChanges, KeepTheOtherOptionsUnlessCopiedFromAFile)
{
    const ParameterRow rows[] = {{.name = "A", .flags = Parameter::Option, .defaultValue = "a"}};
    const UID type = InstallProduct(rows);
    const OptionMap current = {{"A", "1"}, {"B", "2"}, {"NextSeed", "7"}};
    const auto apply = [&](ProductOptionChanges changes) { return changes.ApplyTo(type, current); };

    EXPECT_EQ(apply({{{"a", "3"}}}), (OptionMap{{"A", "3"}, {"B", "2"}}));
    EXPECT_EQ(apply({{{"A", "a"}}}), (OptionMap{{"B", "2"}}));
    EXPECT_EQ(apply({{{"A", "1"}}}), std::nullopt);
    EXPECT_EQ(apply({{{"A", "1"}}, /*keepOthers=*/false}), (OptionMap{{"A", "1"}}));
}

}
}
