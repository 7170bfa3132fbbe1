#include "charts/chartduration.h"

#include <chrono>

namespace plonix {
namespace {

constexpr std::chrono::days k_Limit{1000};

}

String FormatDuration(Time duration)
{
    return duration.FormatDuration(Time::Minutes, Time::Days, Time::Seconds, /*space=*/true,
                                   /*width=*/0, /*fill=*/' ', k_Limit);
}

String FormatShortDuration(double milliseconds)
{
    return Time(static_cast<int64>(milliseconds))
        .FormatDuration(Time::SecondsShort, Time::DaysShort, Time::MillisecondsShort,
                        /*space=*/true, /*width=*/2, /*fill=*/'0', k_Limit);
}

}
