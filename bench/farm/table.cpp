#include "table.h"

#include <cstdio>
#include <cstdlib>
#include <thread>

namespace bench {
namespace {

void PrintCells(const char* workload, const char* target, const char* result, const char* baseline,
                const char* met)
{
    printf("| %-52s | %-28s | %-34s | %-32s | %-3s |\n", workload, target, result, baseline, met);
    fflush(stdout);
}

}

void PrintHeading()
{
    double load = 0;
    getloadavg(&load, 1);
    printf("%u cores, load average %.1f before the start\n\n", std::thread::hardware_concurrency(),
           load);
    PrintCells("Workload", "Target", "Result", "Baseline", "Met");
    PrintCells("---", "---", "---", "---", "---");
}

void Print(const Row& row)
{
    PrintCells(row.workload.c_str(), row.target.c_str(), row.result.c_str(), row.baseline.c_str(),
               row.met ? "yes" : "NO");
}

}
