#include "shell/plonixgui.h"

int main(int argc, char** argv)
{
    plonix::RunGraphicalProgram(argc, argv,
                                []() -> plonix::wxPlonixApp* { return new plonix::PlonixGui; });
}
