#pragma once

#include <plonix/message.h>
#include <plonix/stringhelpers.h>
#include <zelk/path.h>

/// The messages that carry the settings which the master keeps for the whole farm.
///
/// A "Get" message with an empty list asks for everything. A "Set" message is a client's change,
/// the master's answer, or its notification of a change.
namespace plonix {

/// Replaces the receiver's whole table of path translations. The library applies it itself.
class PathTranslationsMsg
    : public MessageType<PathTranslationsMsg, "373da231-d7da-43bc-bcb7-d5fb20db1e93"> {
public:
    vector<Path::Translation> m_Translations;

protected:
    void Fields(Wire& wire) override;
};

/// Which programs the graphical client starts on its machine.
class MasterDefaultStartupMsg
    : public MessageType<MasterDefaultStartupMsg, "7485b10d-1105-49b6-a651-013dd7236fd2"> {
public:
    enum Disposition : int { DoNotStart = 0, StartAndStop = 1, StartAndLeaveRunning = 2 };

    /// Dispositions by component index. Unpacking keeps the entries that the sender did not list.
    map<int, int> m_Startup{{0, StartAndStop}, {1, StartAndStop}};

protected:
    void Fields(Wire& wire) override;
};

/// Sent once to a client that subscribes to this type.
class MasterLogsMsg : public MessageType<MasterLogsMsg, "605666ac-9a54-41a2-b341-a4406d988530"> {
public:
    map<String, UID> m_Logs; ///< File share IDs by log name.

protected:
    void Fields(Wire& wire) override;
};

class GetMasterOptionsMsg
    : public MessageType<GetMasterOptionsMsg, "4a97e863-5033-40d9-bf16-d24d6baba40f"> {
public:
    vector<String> m_Names; ///< Options, sections or product type IDs.

protected:
    void Fields(Wire& wire) override;
};

class SetMasterOptionsMsg
    : public MessageType<SetMasterOptionsMsg, "ff417ccd-a6f9-4a78-b32d-15383c73fe0e"> {
public:
    String m_Section;
    OptionMap m_Values;

protected:
    void Fields(Wire& wire) override;
};

/// Not answered if the list is empty and the master has no limits.
class GetMasterLimitsMsg
    : public MessageType<GetMasterLimitsMsg, "1c1cdc17-7d92-4444-afb9-0f1cfb68b0cc"> {
public:
    vector<UID> m_Types;

protected:
    void Fields(Wire& wire) override;
};

class SetMasterLimitsMsg
    : public MessageType<SetMasterLimitsMsg, "0b83cdc1-cfc6-4a40-8e85-87972ba224e5"> {
public:
    /// By product type. A positive limit counts running units, a negative one engines; 0 is none.
    map<UID, int> m_Limits;

protected:
    void Fields(Wire& wire) override;
};

/// Not answered if the set is empty and the master has no restrictions.
class GetMasterRestrictionsMsg
    : public MessageType<GetMasterRestrictionsMsg, "2dd5213a-2609-4146-96ee-24dfa04f0876"> {
public:
    set<String> m_Names;

protected:
    void Fields(Wire& wire) override;
};

class SetMasterRestrictionsMsg
    : public MessageType<SetMasterRestrictionsMsg, "ecea59f1-64ce-4ccd-8053-421ac050242c"> {
public:
    map<String, bool> m_Restrictions; ///< Whether each client command is forbidden.

protected:
    void Fields(Wire& wire) override;
};

}
