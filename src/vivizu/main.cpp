#include "vivizu.h"

namespace {

constexpr const char* k_Usage = R"(Vivizu [<switches>]

Notifies the user when jobs start, finish or fail.

)";

}

int main(int argc, char** argv)
{
    plonix::RunGraphicalProgram(argc, argv, k_Usage,
                                []() -> plonix::wxPlonixApp* { return new plonix::Vivizu; });
}
