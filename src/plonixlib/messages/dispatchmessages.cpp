#include <plonix/dispatchmessages.h>

#include <plonix/wire.h>

namespace plonix {
namespace {

/// Removes the last lines of a report that is too long to be sent.
String CutToFit(const String& report)
{
    constexpr std::string_view notice = "[The rest of this report is too long to be sent]\n";
    constexpr size_t room = OutStream::k_MaxStringLength - notice.size();

    const std::string_view text = report;
    if (text.size() <= OutStream::k_MaxStringLength)
        return report;
    return String(text.substr(0, text.substr(0, room).rfind('\n') + 1)) + notice;
}

}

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
    m_Text = CutToFit(text);
}

void DispatchResultMsg::Fields(Wire& wire)
{
    wire(m_ID, m_Text);
}

}
