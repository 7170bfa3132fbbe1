#pragma once

#include <gmock/gmock.h>

#include <plonix/appevents.h>
#include <plonix/engine.h>
#include <plonix/enginemessages.h>
#include <plonix/infomessages.h>
#include <plonix/jobmessages.h>
#include <plonix/messenger.h>
#include <plonix/plonixapp.h>
#include <plonix/workmessages.h>
#include <plonixlib/testjobs.h>
#include <support/application.h>
#include <support/print.h>

#include "farm/engineinfo.h"
#include "farm/enginelist.h"
#include "farm/jobinfo.h"
#include "farm/joblist.h"
#include "farm/messagehandlers.h"
#include "farm/refresh.h"
#include "farm/submission.h"
#include "farm/worklist.h"

namespace test {

/// The client's data, with the test as the master.
class ClientFarm : public testing::Test, private Receiver {
protected:
    ClientFarm()
    {
        // What a master sends to its own address arrives at once.
        MessageReceivedEvt::AddHandler(
            this, [this](MessageReceivedEvt& event) { m_Sent.push_back(event.message); });
        Refresh::OnConnected();
        // Without a name, the client's files would be in the directory that all tests share.
        PlonixApp::GetOptions().SetName("PlonixGui.ini");
    }
    ~ClientFarm() override
    {
        DisconnectAll();
        ClearFarmData();
        Submissions::Clear();
    }

    static void Receive(const std::shared_ptr<Message>& message)
    {
        EXPECT_TRUE(message->CallHandlers()) << message->TypeName();
    }

    /// Returns what the client has sent, and discards messages of other types.
    template <class Msg>
    vector<std::shared_ptr<Msg>> TakeSent()
    {
        vector<std::shared_ptr<Msg>> sent;
        for (const std::shared_ptr<Message>& message : std::exchange(m_Sent, {})) {
            if (const auto wanted = std::dynamic_pointer_cast<Msg>(message))
                sent.push_back(wanted);
        }
        return sent;
    }

    vector<std::shared_ptr<Message>> TakeAllSent() { return std::exchange(m_Sent, {}); }
    void DiscardSent() { m_Sent.clear(); }

    /// Ends the answers to the client's requests for all records.
    static void EndRefresh()
    {
        Receive(StartEngineInfoMsg::Create());
        Receive(EndEngineInfoMsg::Create());
        Receive(StartJobInfoMsg::Create());
        Receive(EndJobInfoMsg::Create());
    }

    std::shared_ptr<Job> NewJob(const OptionMap& values = {}) const
    {
        return test::NewJob(m_Type, values);
    }

    /// Adds a job, as the client then holds it.
    std::shared_ptr<JobInfo> AddJob(const OptionMap& values = {}) const
    {
        const auto job = NewJob(values);
        Receive(JobMsg::Create(job));
        return JobList::FindJobInfo(job->ID());
    }

    static std::shared_ptr<EngineInfo> AddEngine(const String& name = "node")
    {
        Engine engine;
        engine.SetID(UID(/*generate=*/true));
        engine.SetName(name);
        engine.SetStatus(Engine::k_Online);
        engine.SetEnabled(true);
        Receive(EngineMsg::Create(engine));
        return EngineList::FindEngine(engine.ID());
    }

    static std::shared_ptr<Job> StartUnit(const JobInfo& job, const EngineInfo& engine,
                                          const String& name = "Unit")
    {
        const auto unit = NewUnit(*job.GetJob(), name);
        const auto message = StartedWorkMsg::Create(unit);
        message->m_EngineID = engine.ID();
        Receive(message);
        return unit;
    }

    static void SetParameter(const UID& job, const String& name, const String& value)
    {
        const auto message = JobParameterMsg::Create();
        message->Fill(job, name, value);
        Receive(message);
    }

    const UID m_Type = InstallProduct();

private:
    FakeProgram m_Master{FakeProgram::k_Master};
    FarmMessageHandlers m_Handlers;
    vector<std::shared_ptr<Message>> m_Sent;
};

}
