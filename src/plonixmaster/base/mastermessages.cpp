#include "base/mastermessages.h"

#include <plonix/wire.h>

#include "base/clientengine.h"

namespace plonix {

void RegisterMasterMessages()
{
    // Registering again would throw while messages of these types are alive.
    static std::once_flag registered;
    std::call_once(registered, [] {
        MessageFactory::Register<
            MasterKillZombieMsg, MasterShutdownMsg, MasterEngineMsg, MasterEraseEngineMsg,
            MasterJobMsg, MasterJobParameterMsg, MasterEraseJobMsg, MasterJobHistoryMsg,
            MasterHistoryElementMsg, MasterUpdateMsg, MasterDBUpdateMsg, MasterFlushCacheMsg,
            MasterSynchronizedMsg, MasterMirrorMsg, MasterAllMirrorsMsg, MasterRemoveMirrorMsg,
            MasterInsertPoolMsg, MasterErasePoolMsg, MasterRemovedProductsMsg, MasterDoNotifyMsg,
            MasterEraseWorkMsg, MasterUpdateWorkMsg, MasterUpdateWorkParameterMsg,
            MasterWorkStartedMsg>();
    });
}

String MasterMessageWrapper::DisplayAsString() const
{
    const String name = TypeName() + (" {" + MessageID().ToString() + "}");
    if (!m_Wrapped)
        return name;
    return name + ": {{" + m_Wrapped->MessageID().ToString() + "}} " + m_Wrapped->DisplayAsString();
}

void MasterMessageWrapper::Fields(Wire& wire)
{
    if (wire.Reading())
        return ReadWrapped(wire);
    if (!m_Wrapped)
        Exception::Throw(TypeName(), "Pack", Err::WrongState, "No message to send");

    Header header{m_Wrapped->Type(), m_Wrapped->MessageID(), m_Wrapped->Version()};
    header.Fields(wire);
    m_Wrapped->Pack(wire.Out());
}

void MasterMessageWrapper::Header::Fields(Wire& wire)
{
    Wire::Block block(wire);
    block(type, messageID, version);
}

void MasterMessageWrapper::ReadWrapped(Wire& wire)
{
    constexpr int k_MaxDepth = 8;
    if (m_Depth == k_MaxDepth)
        Exception::Throw(TypeName(), "Unpack", Err::TooLarge, "Messages are nested too deeply");

    Header header;
    header.Fields(wire);
    m_Wrapped = MessageFactory::CreateMessage(header.type);
    m_Wrapped->SetMessageID(header.messageID);
    if (auto* wrapper = dynamic_cast<MasterMessageWrapper*>(m_Wrapped.get()))
        wrapper->m_Depth = m_Depth + 1;
    m_Wrapped->Unpack(wire.In(), header.version);
}

void MasterAllMirrorsMsg::Fields(Wire& wire)
{
    wire(m_Mirrors);
}

void MasterRemovedProductsMsg::Fields(Wire& wire)
{
    wire(m_Types);
}

void MasterDoNotifyMsg::Fields(Wire& wire)
{
    wire(m_Key);
    MasterMessageWrapper::Fields(wire);
}

void MasterHistoryElementMsg::Fill(const UID& work, const UID& engine,
                                   const WorkHistoryElement& element)
{
    m_WorkID = work;
    m_EngineID = engine;
    m_Element = element;
}

String MasterHistoryElementMsg::DisplayAsString() const
{
    return TypeName() + ("  |  WorkID: " + m_WorkID.ToString())
        + "  EngineID: " + m_EngineID.ToString();
}

void MasterHistoryElementMsg::Fields(Wire& wire)
{
    wire(m_WorkID, m_EngineID, m_Element);
}

String MasterEngineMsg::DisplayAsString() const
{
    if (!m_Engine)
        return TypeName();

    constexpr const char* k_StatusNames[] = {"asleep", "offline", "online"};
    const int status = m_Engine->Status();
    return TypeName() + (" for Engine '" + m_Engine->Name() + "' ")
        + (status >= -1 && status <= 1 ? k_StatusNames[status + 1] : "unknown");
}

void MasterEngineMsg::Fields(Wire& wire)
{
    if (wire.Reading()) {
        m_Engine = std::make_shared<ClientEngine>();
        m_Engine->DoUnpack(wire.In(), wire.Version());
    } else if (m_Engine) {
        m_Engine->DoPack(wire.Out());
    } else {
        Exception::Throw(TypeName(), "Pack", Err::WrongState, "No engine to send");
    }
}

void MasterInsertPoolMsg::Fill(const UID& pool, const String& name)
{
    m_PoolID = pool;
    m_Name = name;
}

void MasterInsertPoolMsg::Fields(Wire& wire)
{
    wire(m_PoolID, m_Name);
}

void MasterWorkStartedMsg::Fill(const UID& work, Time started)
{
    m_WorkID = work;
    m_Started = started;
}

void MasterWorkStartedMsg::Fields(Wire& wire)
{
    wire(m_WorkID, m_Started);
}

void MasterKillZombieMsg::Fill(const UID& work, int status)
{
    m_WorkID = work;
    m_Status = status;
}

void MasterKillZombieMsg::Fields(Wire& wire)
{
    wire(m_WorkID, m_Status);
}

}
