#pragma once

#include <plonix/clientmessages.h>
#include <plonix/jobmessages.h>
#include <plonix/workmessages.h>

// The messages that only masters exchange.
namespace plonix {

class ClientEngine;

/// Registers the types below with the message factory. Later calls do nothing.
void RegisterMasterMessages();

/// The base of the messages whose body is another message.
class MasterMessageWrapper : public Message {
public:
    void Fill(std::shared_ptr<Message> wrapped) { m_Wrapped = std::move(wrapped); }
    String DisplayAsString() const override;

    std::shared_ptr<Message> m_Wrapped;

protected:
    void Fields(Wire& wire) override;

private:
    struct Header {
        UID type;
        UID messageID;
        unsigned version = 0;

        void Fields(Wire& wire);
    };

    void ReadWrapped(Wire& wire);

    int m_Depth = 0; // the number of wrappers around this one
};

// Joining and leaving

/// A mirror's request for a full update. Its ID is always null.
class MasterUpdateMsg
    : public MessageType<MasterUpdateMsg, "a0611678-04be-4cec-a613-62bb32c50f85", IDMessage> {};
/// Begins a full update.
class MasterFlushCacheMsg
    : public MessageType<MasterFlushCacheMsg, "3b0ec32a-c223-4f80-892d-edcc6634c298"> {};
/// Ends a full update.
class MasterSynchronizedMsg
    : public MessageType<MasterSynchronizedMsg, "47b557ff-a417-4d5e-a069-1b20a014bfca"> {};
class MasterMirrorMsg
    : public MessageType<MasterMirrorMsg, "3215fd39-1ec1-40be-99c7-2111e3acd5ec", IDMessage> {};
class MasterRemoveMirrorMsg
    : public MessageType<MasterRemoveMirrorMsg, "5fa20a12-2481-463a-ab52-f5146f512b8c", IDMessage> {
};
class MasterShutdownMsg
    : public MessageType<MasterShutdownMsg, "b45c75ec-ae62-4bae-be2f-2eb5f06e29b9", ShutdownMsg> {};

class MasterAllMirrorsMsg
    : public MessageType<MasterAllMirrorsMsg, "0f866360-268f-48ad-9f13-b265eabf851e"> {
public:
    void Fill(set<UID> mirrors) { m_Mirrors = std::move(mirrors); }

    set<UID> m_Mirrors;

protected:
    void Fields(Wire& wire) override;
};

// The stream of changes

class MasterDBUpdateMsg
    : public MessageType<MasterDBUpdateMsg, "963b10d0-8603-4913-81a7-68ee93e93a20",
                         MasterMessageWrapper> {};

/// Asks a master to pass the wrapped message on to its own watchers of a key.
class MasterDoNotifyMsg
    : public MessageType<MasterDoNotifyMsg, "1a87b0b2-a867-4b01-80f4-2ec07fdbc4c8",
                         MasterMessageWrapper> {
public:
    UID m_Key;

protected:
    void Fields(Wire& wire) override;
};

// Jobs and their histories

class MasterJobMsg
    : public MessageType<MasterJobMsg, "1fa59b1b-0a16-46fc-831d-e558cca018bf", JobMsg> {
public:
    MasterJobMsg() { m_WithStatus = true; }
};

class MasterJobParameterMsg
    : public MessageType<MasterJobParameterMsg, "e1b757f5-ef29-4219-bac1-1c938169c38f",
                         JobParameterMsg> {};
class MasterEraseJobMsg
    : public MessageType<MasterEraseJobMsg, "775b9c93-288c-4038-ada0-4d89f0a4781f", IDMessage> {};
class MasterJobHistoryMsg
    : public MessageType<MasterJobHistoryMsg, "1f608379-c904-45e8-b73d-e987b6254d72",
                         JobHistoryMsg> {};

class MasterHistoryElementMsg
    : public MessageType<MasterHistoryElementMsg, "b351c1c3-4119-42bc-a34b-db1b994c4bd9"> {
public:
    void Fill(const UID& work, const UID& engine, const WorkHistoryElement& element);
    String DisplayAsString() const override;

    UID m_WorkID;
    UID m_EngineID;
    WorkHistoryElement m_Element;

protected:
    void Fields(Wire& wire) override;
};

// Engines and pools

class MasterEngineMsg
    : public MessageType<MasterEngineMsg, "a63d83d1-162c-4d64-9085-967faa1ba44f"> {
public:
    void Fill(std::shared_ptr<ClientEngine> engine) { m_Engine = std::move(engine); }
    String DisplayAsString() const override;

    std::shared_ptr<ClientEngine> m_Engine; ///< Not a copy: it is read when the message is packed.

protected:
    void Fields(Wire& wire) override;
};

class MasterEraseEngineMsg
    : public MessageType<MasterEraseEngineMsg, "e2463a19-21f4-4881-8775-01c2049ad250", IDMessage> {
};

class MasterInsertPoolMsg
    : public MessageType<MasterInsertPoolMsg, "28780daa-d672-4cd5-a992-567f122f6a25"> {
public:
    void Fill(const UID& pool, const String& name);

    UID m_PoolID;
    String m_Name;

protected:
    void Fields(Wire& wire) override;
};

class MasterErasePoolMsg
    : public MessageType<MasterErasePoolMsg, "f022ecab-64d4-4e8f-bb54-ac3dca2e5ba3", IDMessage> {};

/// The products that are removed as soon as their last job has gone.
class MasterRemovedProductsMsg
    : public MessageType<MasterRemovedProductsMsg, "44427be0-9485-4476-a06c-3dcd8b675eb6"> {
public:
    void Fill(set<UID> types) { m_Types = std::move(types); }

    set<UID> m_Types;

protected:
    void Fields(Wire& wire) override;
};

// Work in progress

class MasterWorkStartedMsg
    : public MessageType<MasterWorkStartedMsg, "9fc27a73-57bb-4104-94cf-d63c516ac422"> {
public:
    void Fill(const UID& work, Time started);

    UID m_WorkID;
    Time m_Started;

protected:
    void Fields(Wire& wire) override;
};

class MasterUpdateWorkMsg
    : public MessageType<MasterUpdateWorkMsg, "4bd9fddf-0c95-4800-b08d-f0aabf93bbe4", JobMsg> {};
class MasterUpdateWorkParameterMsg
    : public MessageType<MasterUpdateWorkParameterMsg, "0f82636f-ee40-403f-9077-eb2f9985c10d",
                         WorkParameterChangedMsg> {};
class MasterEraseWorkMsg
    : public MessageType<MasterEraseWorkMsg, "d47457e7-1a7d-4675-a21f-4b66607f25c9", IDMessage> {};

class MasterKillZombieMsg
    : public MessageType<MasterKillZombieMsg, "a177d368-6c25-421f-80fe-490a7acefb3a"> {
public:
    void Fill(const UID& work, int status);

    UID m_WorkID;
    int m_Status = 0;

protected:
    void Fields(Wire& wire) override;
};

}
