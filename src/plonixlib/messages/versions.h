#pragma once

// The releases that changed a message body.
//
// From its most significant bits, a version word holds a format number (4 bits), a series (4), the
// year since 2000 (8), an update (8) and a stage (8). Some changes are tied to the whole word,
// others only to parts of it.
namespace plonix::version {

constexpr unsigned Year(unsigned version)
{
    return 2000 + (version >> 16 & 0xFF);
}

constexpr bool HasCurrentFormat(unsigned version)
{
    return version >= 0x40000000;
}

constexpr bool HasSleepingFlag(unsigned version)
{
    const unsigned update = version >> 8 & 0xFF;
    return Year(version) > 2012 || (Year(version) == 2012 && update >= 2);
}

constexpr bool HasIdleTimeout(unsigned version)
{
    return version > 0x400E0082;
}

constexpr bool HasStopReason(unsigned version)
{
    return Year(version) >= 2015;
}

constexpr bool HasDispatchPool(unsigned version)
{
    const unsigned stage = version & 0xFF;
    return Year(version) > 2015 || (Year(version) == 2015 && stage >= 3);
}

constexpr bool HasHistoryJobAndName(unsigned version)
{
    return version > 0x40100009;
}

constexpr bool HasReleaseDate(unsigned version)
{
    return version > 0x40130080;
}

constexpr bool IsEncrypted(unsigned version)
{
    return version >= 0x40170008;
}

}
