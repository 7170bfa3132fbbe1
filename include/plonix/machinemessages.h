#pragma once

#include <plonix/message.h>

/// The messages that control the farm's machines and programs. The master carries them out on its
/// own machine and forwards them to the clients concerned.
namespace plonix {

class MachineMsg : public MessageType<MachineMsg, "2a79f878-3148-4281-a715-2b9ae61cc4fd"> {
public:
    enum Action : int { Sleep = 0, Reboot = 1, Shutdown = 2 };

    int m_Action = Sleep; ///< Not validated: receivers must ignore other values.
    /// A client, a pool, null for the master's machine, or UID::Full for every machine.
    UID m_Target;

protected:
    void Fields(Wire& wire) override;
};

/// Stops every Plonix program on the listed machines.
class StopPlonixOnNodeMsg
    : public MessageType<StopPlonixOnNodeMsg, "21a07ec8-3dd5-415d-bfc1-b2c213d1310f"> {
public:
    set<UID> m_Machines;

protected:
    void Fields(Wire& wire) override;
};

class ExecuteCommandMsg
    : public MessageType<ExecuteCommandMsg, "c782916a-0328-4e69-a0cf-978a24ac8034"> {
public:
    set<UID> m_IDs; ///< The engines that run the command; the null ID is the master.
    String m_Command;

protected:
    void Fields(Wire& wire) override;
};

/// Makes every program dump its logs and write a statistics report.
class LogDumpMsg : public MessageType<LogDumpMsg, "203b46c4-32e5-4c47-9c94-41f80c24a388"> {};

/// Makes the primary master give up its role.
class MasterResignMsg
    : public MessageType<MasterResignMsg, "aad07e15-3922-4c3a-8e5d-3ec47163c12b"> {};

}
