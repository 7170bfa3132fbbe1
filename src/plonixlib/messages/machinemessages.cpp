#include <plonix/machinemessages.h>

#include <plonix/wire.h>

namespace plonix {

void MachineMsg::Fields(Wire& wire)
{
    wire(m_Action, m_Target);
}

void StopPlonixOnNodeMsg::Fields(Wire& wire)
{
    wire(m_Machines);
}

void ExecuteCommandMsg::Fields(Wire& wire)
{
    wire(m_IDs, m_Command);
}

}
