#include "framewatch.h"

namespace {

constexpr const char* k_Usage = R"(Framewatch <job ID> [<switches>]

Checks which frames of a job have been rendered.

)";

}

int main(int argc, char** argv)
{
    plonix::RunGraphicalProgram(argc, argv, k_Usage,
                                []() -> plonix::wxPlonixApp* { return new plonix::Framewatch; });
}
