#pragma once

#include <zelk/string.h>

/// The table of results, in Markdown. Rows appear as they are measured.
namespace bench {

struct Row {
    zelk::String workload;
    zelk::String target;
    zelk::String result;
    zelk::String baseline = {};
    bool met;
};

void PrintHeading();
void Print(const Row& row);

}
