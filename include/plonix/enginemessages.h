#pragma once

#include <plonix/engine.h>
#include <plonix/message.h>

/// The messages about engines. Those that derive from Engine are themselves the record they carry.
namespace plonix {

class Job;

class EngineMsg : public MessageType<EngineMsg, "af081b21-0bbb-40e5-9ff1-56adc73d246d">,
                  public Engine {
public:
    using Engine::Version;

    void Fill(const Engine& engine) { Clone(engine); }
    String DisplayAsString() const override;
    void ExtractSyncID() override;

protected:
    void Fields(Wire& wire) override;
};

class EngineDisconnectMsg
    : public MessageType<EngineDisconnectMsg, "50dd90ac-5946-4eef-8015-57356b895fe0", EngineMsg> {};

/// Sent by a worker each time it connects.
class EngineConnectMsg
    : public MessageType<EngineConnectMsg, "640c682b-1d39-47da-bc39-be77715864c5">,
      public Engine {
public:
    using Engine::Version;

    void Fill(const Engine& engine) { Clone(engine); }
    /// Shares the unit instead of copying it.
    void AddWork(const std::shared_ptr<Job>& work) { m_Work.push_back(work); }
    String DisplayAsString() const override;
    void ExtractSyncID() override;

    list<std::shared_ptr<Job>> m_Work; ///< The units that the engine is still running.
    /// Set by a reader: the units whose product is not installed here.
    vector<UID> m_UnknownWork;

protected:
    void Fields(Wire& wire) override;
};

/// The options of one product on a set of engines.
class EngineOptionsMsg
    : public MessageType<EngineOptionsMsg, "65faf5be-37e3-4b2e-bd54-f9e761d37ecb"> {
public:
    void AddEngine(const UID& engine) { m_Engines.insert(engine); }
    void AddOption(const String& name, const String& value) { m_Options[name] = value; }
    /// Sets the product, and adds the options that differ from its defaults.
    void AddOptions(UID productID, const OptionMap& options);

    String DisplayAsString() const override;
    void ExtractSyncID() override;

    set<UID> m_Engines;
    UID m_ProductID;
    OptionMap m_Options;

protected:
    void Fields(Wire& wire) override;
};

/// A product's default options; lists no engines. The library applies it itself.
class DefaultEngineOptionsMsg
    : public MessageType<DefaultEngineOptionsMsg, "f0ac78a9-c2d0-4b6b-bc48-0d71e27857c8",
                         EngineOptionsMsg> {};

class GetDefaultEngineMsg
    : public MessageType<GetDefaultEngineMsg, "a06192ab-fbe4-4757-a560-7f5671d33d50"> {};

/// The settings that engines inherit. The library applies it itself.
class DefaultEngineMsg
    : public MessageType<DefaultEngineMsg, "d863681b-62b0-45ec-878e-b2d4865920cf">,
      public CommonEngine {
public:
    void Fill(const CommonEngine& settings) { Clone(settings); }

protected:
    void Fields(Wire& wire) override;
};

class ResetEngineFailuresMsg
    : public MessageType<ResetEngineFailuresMsg, "76b10a90-03d0-4263-b8a1-92f8f19a0038",
                         IDMessage> {};

class RemoveEngineMsg
    : public MessageType<RemoveEngineMsg, "68d18471-9d2e-4ba3-9ba9-39aaec415ff2"> {
public:
    void Fill(const UID& engine) { m_EngineID = engine; }
    void ExtractSyncID() override { SetSyncID(m_EngineID); }

    UID m_EngineID; ///< Null removes every offline engine.

protected:
    void Fields(Wire& wire) override;
};

/// One new record of an engine's history.
class EngineHistoryElementMsg
    : public MessageType<EngineHistoryElementMsg, "c926ed9b-a1da-4cc8-ba1c-99eb2b12650e"> {
public:
    void ExtractSyncID() override { SetSyncID(m_EngineID); }

    UID m_EngineID;
    Time m_Time;
    UID m_JobID;
    String m_Text;

protected:
    void Fields(Wire& wire) override;
};

class EngineHistoryMsg
    : public MessageType<EngineHistoryMsg, "1ec2f456-0b3e-48d7-9d9c-e57a94617364"> {
public:
    void ExtractSyncID() override { SetSyncID(m_EngineID); }

    UID m_EngineID;
    deque<EngineHistoryElement> m_History; ///< Oldest first.

protected:
    void Fields(Wire& wire) override;
};

}
