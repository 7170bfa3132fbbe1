#include <plonix/dispatchmessages.h>

#include <plonix/wire.h>

namespace plonix {

void FailureArchiveMsg::Fields(Wire& wire)
{
    wire(m_Archive);
    // Reading leaves the position at 0, and a message that is passed on must not be empty.
    if (wire.Reading())
        m_Archive.Seek(0, Stream::FromEnd);
}

void DispatchResultMsg::Fill(const UID& id, const String& text)
{
    m_ID = id;
    m_Text = text;
}

void DispatchResultMsg::Fields(Wire& wire)
{
    wire(m_ID, m_Text);
}

}
