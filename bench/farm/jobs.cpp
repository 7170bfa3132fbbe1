#include "jobs.h"

#include <fstream>
#include <random>

#include <plonix/distributornames.h>
#include <zelk/format.h>

namespace bench {
namespace {

void ReplaceAll(std::string& bytes, std::string_view old, std::string_view replacement)
{
    for (size_t at = bytes.find(old); at != bytes.npos; at = bytes.find(old, at + old.size()))
        bytes.replace(at, old.size(), replacement);
}

std::string_view BytesOf(const UID& id)
{
    return {reinterpret_cast<const char*>(id.BinaryData()), sizeof id};
}

}

String Frames(size_t count)
{
    return SFormat("1-%zu", count);
}

std::shared_ptr<Job> NewJob(const String& range, OptionMap values)
{
    values.insert({{p_Range, range}, {p_PacketSize, "1"}, {p_CPUs, "1"}, {"Command", "true"}});
    const auto job = LocalFarm::NewJob(k_GenericScriptType, values);
    job->Clear(p_OvertimeKill); // the fixture turns this check off
    return job;
}

UID Submit(LocalFarm& farm, const String& range, OptionMap values)
{
    const auto accepted = farm.Client().Submit(NewJob(range, std::move(values)));
    if (!accepted)
        throw std::runtime_error("The master refused a job");
    return accepted->ID();
}

UID StoreCopies(LocalFarm& farm, const UID& job, size_t copies)
{
    const auto fileOf = [&](const UID& id, const char* extension) {
        return farm.Database() / (id.ToString() + extension);
    };
    const map<const char*, std::string> originals = {
        {".job", ContentsOf(fileOf(job, ".job"))},
        {".history", ContentsOf(fileOf(job, ".history"))}};

    std::minstd_rand random;
    UID copy;
    for (size_t i = 0; i < copies; ++i) {
        copy = UID(/*generate=*/true);
        const String number = SFormat("%08zu", static_cast<size_t>(random() % 100'000'000));
        for (auto [extension, bytes] : originals) {
            ReplaceAll(bytes, BytesOf(job), BytesOf(copy));
            ReplaceAll(bytes, job.ToString(), copy.ToString());
            ReplaceAll(bytes, "########", number);
            std::ofstream(fileOf(copy, extension).c_str()) << bytes;
        }
    }
    return copy;
}

}
