#include "shell/plonixgui.h"

namespace {

constexpr const char* k_Usage = R"(PlonixGui [<switches>]

Shows and controls a render farm.

-StartMaster <0-2>            Whether to start PlonixMaster on this machine: 0 never,
                              1 until the client ends, 2 also after that
-StartEngine <0-2>            The same for PlonixEngine

)";

}

int main(int argc, char** argv)
{
    plonix::RunGraphicalProgram(argc, argv, k_Usage,
                                []() -> plonix::wxPlonixApp* { return new plonix::PlonixGui; });
}
