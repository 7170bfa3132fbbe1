#include <plonix/dispatchmessages.h>

#include <plonix/wire.h>

namespace plonix {

void FailureArchiveMsg::Fields(Wire& wire)
{
    wire(m_Archive);
    // The position is the length of the archive, but reading does not set it.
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
