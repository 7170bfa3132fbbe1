#include <plonix/archivemessages.h>

#include <plonix/wire.h>

namespace plonix {

String ZjobsMsg::DisplayAsString() const
{
    return String(TypeName()) + ": " + m_ID.ToString() + " " + m_Name + " - " + m_Date.Format();
}

void ZjobsMsg::Fields(Wire& wire)
{
    Wire::Block block(wire);
    block(m_ID, m_Name, m_Date, m_Size);
}

}
