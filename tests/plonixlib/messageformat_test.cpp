// The type ID, the exact body, the description and the sync ID of every message class.

#include <gmock/gmock.h>
#include <plonix/archivemessages.h>
#include <plonix/clientmessages.h>
#include <plonix/dispatchmessages.h>
#include <plonix/enginemessages.h>
#include <plonix/filemessages.h>
#include <plonix/infomessages.h>
#include <plonix/machinemessages.h>
#include <plonix/poolmessages.h>
#include <plonix/productmessages.h>
#include <plonix/settingmessages.h>
#include <plonix/workmessages.h>
#include <zelk/instream.h>

#include "support/mutate.h"
#include "support/print.h"
#include "testjobs.h"
#include "wirebytes.h"

namespace test::wire {
namespace {

struct ProtocolType {
    const char* name;
    const char* id;
};

constexpr ProtocolType k_ProtocolTypes[] = {
    {"ClientConnectMsg", "686cac19-9d9a-4872-bf13-9774fa219e98"},
    {"KeepAliveMsg", "3c5d3976-fae0-4608-93b6-408600a3d51d"},
    {"ClientDisconnectMsg", "f9680b90-7e54-44db-bb4e-03ddc93053b4"},
    {"MasterInfoMsg", "4339acc9-278d-4d7c-a9b3-39a2bfd9ab16"},
    {"MasterLogsMsg", "605666ac-9a54-41a2-b341-a4406d988530"},
    {"MasterDefaultStartupMsg", "7485b10d-1105-49b6-a651-013dd7236fd2"},
    {"ProductMsg", "102c7931-2b0c-4d23-ac53-cd7eace1ec26"},
    {"EndProductsMsg", "9f7cc1c9-3a3e-48ec-9290-2c6480675342"},
    {"RemoveProductMsg", "81986efc-4367-4cdf-83da-e9eeb6496793"},
    {"SyncHelpMsg", "f46894d8-c7f4-4fd5-9b47-0b4d57a16329"},
    {"PathTranslationsMsg", "373da231-d7da-43bc-bcb7-d5fb20db1e93"},
    {"RequestFailedMsg", "8c77092a-e2c1-44fd-9bc7-83b3768b6a4f"},
    {"ShutdownMsg", "a5da7ef2-1369-4456-b357-f69f29f65ccb"},
    {"MachineMsg", "2a79f878-3148-4281-a715-2b9ae61cc4fd"},
    {"StopPlonixOnNodeMsg", "21a07ec8-3dd5-415d-bfc1-b2c213d1310f"},
    {"ExecuteCommandMsg", "c782916a-0328-4e69-a0cf-978a24ac8034"},
    {"LogDumpMsg", "203b46c4-32e5-4c47-9c94-41f80c24a388"},
    {"MasterResignMsg", "aad07e15-3922-4c3a-8e5d-3ec47163c12b"},
    {"EngineMsg", "af081b21-0bbb-40e5-9ff1-56adc73d246d"},
    {"EngineConnectMsg", "640c682b-1d39-47da-bc39-be77715864c5"},
    {"EngineOptionsMsg", "65faf5be-37e3-4b2e-bd54-f9e761d37ecb"},
    {"EngineHistoryMsg", "1ec2f456-0b3e-48d7-9d9c-e57a94617364"},
    {"EngineHistoryElementMsg", "c926ed9b-a1da-4cc8-ba1c-99eb2b12650e"},
    {"EngineDisconnectMsg", "50dd90ac-5946-4eef-8015-57356b895fe0"},
    {"RemoveEngineMsg", "68d18471-9d2e-4ba3-9ba9-39aaec415ff2"},
    {"ResetEngineFailuresMsg", "76b10a90-03d0-4263-b8a1-92f8f19a0038"},
    {"DefaultEngineMsg", "d863681b-62b0-45ec-878e-b2d4865920cf"},
    {"GetDefaultEngineMsg", "a06192ab-fbe4-4757-a560-7f5671d33d50"},
    {"DefaultEngineOptionsMsg", "f0ac78a9-c2d0-4b6b-bc48-0d71e27857c8"},
    {"FileRequestMsg", "f9a46663-e8ae-4f7c-a859-79c18f129a12"},
    {"JobMsg", "5af15ded-615e-4ce0-adc4-c91feccf37c5"},
    {"JobParameterMsg", "dc218a6e-2698-4cd8-930c-274a81b46393"},
    {"FinishedJobMsg", "1aaf9051-89d4-4a2a-820f-8b8b4af6c7a8"},
    {"StartWorkMsg", "72eeb1ac-68e1-4507-9b1f-5825668aa073"},
    {"StartedWorkMsg", "9e225039-c14d-4df9-9334-0e3c31cccab0"},
    {"AssignedWorkMsg", "d3414c04-5c56-45a2-8592-720fed2465c0"},
    {"ProcessingWorkMsg", "d5192e04-dcdc-4c72-a570-0b2a042a6619"},
    {"FinishedWorkMsg", "2b5a2f7c-47a3-4ba4-b29c-7daca555a064"},
    {"FirstWorkStartedMsg", "33447458-af0c-47ed-98de-d3fd02d1d359"},
    {"WorkHistoryElementMsg", "93b1b119-856c-424f-8a62-0c59825123fd"},
    {"JobHistoryMsg", "883612b3-e47a-472e-8a92-26cd93b3f3ab"},
    {"DeleteJobMsg", "165d3dbe-f74d-44f4-a800-0a5f4013bc06"},
    {"StopWorkMsg", "6eea773c-ac37-4a10-93ea-d395bade99dc"},
    {"StopAllWorkMsg", "d07a7867-8b30-408f-8ae5-b4d35399c4c9"},
    {"UsurpWorkMsg", "698b4b92-add8-44fa-a58c-68526c197e47"},
    {"WorkParameterChangedMsg", "c37c039b-534f-4a4f-a2c3-507676291a1d"},
    {"PoolMsg", "4098f5da-bf24-45ff-92cd-bcc5c8fa8323"},
    {"DeletePoolMsg", "a4ddfd58-ea38-4436-8ca2-65e50ba628ad"},
    {"GetPoolsMsg", "a701bb13-1dff-45fc-b571-e45d763840b3"},
    {"GetJobInfoMsg", "b0c78a0f-2762-468d-ba8d-caacb42139b5"},
    {"QueryJobsMsg", "69ab1857-759a-4ccd-90a0-261f1f542e8f"},
    {"GetEngineInfoMsg", "3d1dc211-048e-4475-ae99-7a3b1c12e076"},
    {"FollowJobMsg", "a9963025-98d6-4399-a254-b21cb8b14f1c"},
    {"FollowEngineMsg", "5a906a9c-b6e1-4798-bead-860f8e7a85cb"},
    {"NotifyOnEventMsg", "cbc383c9-2a60-48fd-9eb4-d9dafcf1c54a"},
    {"StartJobInfoMsg", "bc5bf087-ce58-4313-a421-97d5e0bd6c1c"},
    {"EndJobInfoMsg", "66611f00-2c67-4e3b-acc4-bcc11c72cdac"},
    {"StartEngineInfoMsg", "c2758011-1e0b-4213-86bf-d7c70eabb1bf"},
    {"EndEngineInfoMsg", "e1c8817c-b814-47d5-a248-1423ce5b7430"},
    {"GetMasterOptionsMsg", "4a97e863-5033-40d9-bf16-d24d6baba40f"},
    {"SetMasterOptionsMsg", "ff417ccd-a6f9-4a78-b32d-15383c73fe0e"},
    {"GetMasterLimitsMsg", "1c1cdc17-7d92-4444-afb9-0f1cfb68b0cc"},
    {"SetMasterLimitsMsg", "0b83cdc1-cfc6-4a40-8e85-87972ba224e5"},
    {"GetMasterRestrictionsMsg", "2dd5213a-2609-4146-96ee-24dfa04f0876"},
    {"SetMasterRestrictionsMsg", "ecea59f1-64ce-4ccd-8053-421ac050242c"},
    {"ResetJobFailuresMsg", "bbbd988b-3098-484e-911e-bfd43951f826"},
    {"WatchEngineDispatchMsg", "29570ed8-1727-4f50-9159-6160238e62f6"},
    {"WatchJobDispatchMsg", "f8883bf7-1868-471a-a89c-8a74ba730665"},
    {"ReportJobStatusMsg", "b1721148-bbb3-4880-bbe1-226074a8fddd"},
    {"DispatchResultMsg", "ade63b7b-53ef-4e97-8961-3dd7609af573"},
    {"GetFailureArchiveMsg", "1d46a91c-caff-4e1e-869b-3ae9856321a4"},
    {"FailureArchiveMsg", "15218c82-d809-4027-b8d0-98d304c3b2a3"},
    {"GetZjobsMsg", "17ef482f-3e0b-43ff-a483-dca2af3f717c"},
    {"ZjobsStartMsg", "2112218d-bf0c-41ae-ae56-09a7018815b4"},
    {"ZjobsMsg", "db4d7e96-e7a1-4218-92fd-0009f47f619c"},
    {"ZjobsEndMsg", "54b17b9f-9e88-4468-a112-4320b5795694"},
    {"ReviveJobMsg", "a8a74787-deaf-4ec6-bd3f-d8f6e4776e00"},
    {"DeleteZjobMsg", "29e3ef33-ba8d-4716-bee0-7c6bb73c1b8b"},
};

struct SampleExtras {
    String description = {}; // empty if it is just the type name
    UID syncID = {};
};

struct MessageSample {
    std::shared_ptr<Message> message;
    Bytes body;
    SampleExtras expected;
};

/// Has a status, which only some messages carry.
struct ProgressDistributor : IdleDistributor {
    void PackStatus(const Job&, OutStream& out) const override { out.Put(progress); }
    void UnpackStatus(Job&, InStream& in, unsigned) override { in.Get(progress); }

    int progress = 0;
};

/// One filled message of each class, in which no two fields are equal.
class MessageSamples : public vector<MessageSample> {
public:
    MessageSamples()
    {
        static_cast<JobClass&>(*m_Job).distributor.progress = 42;
        m_Engine.SetID(k_A);
        m_Engine.SetName("node1");
        m_Engine.SetStatus(Engine::k_Online);

        AddWithoutBody<KeepAliveMsg, ShutdownMsg, EndProductsMsg, LogDumpMsg, MasterResignMsg,
                       GetDefaultEngineMsg, GetPoolsMsg, StartJobInfoMsg, EndJobInfoMsg,
                       StartEngineInfoMsg, EndEngineInfoMsg, GetFailureArchiveMsg, GetZjobsMsg,
                       ZjobsStartMsg, ZjobsEndMsg>();
        AddWithID<RemoveProductMsg, ResetEngineFailuresMsg, DeletePoolMsg, ResetJobFailuresMsg,
                  WatchEngineDispatchMsg, WatchJobDispatchMsg, ReportJobStatusMsg, ReviveJobMsg,
                  DeleteZjobMsg>();
        AddConnection();
        AddMachinesAndProducts();
        AddSettings();
        AddEngines();
        AddJobs();
        AddWork();
        AddRequests();
        AddArchivesAndFiles();
    }

private:
    using JobClass = JobWith<ProgressDistributor>;

    /// Each of the classes derives from the first and shares its body. A description follows the
    /// type name, unless it begins with '!'.
    template <class First, class... Others>
    void Add(const std::function<void(First&)>& fill, const Bytes& body, SampleExtras expected = {})
    {
        for (const UID& type : {First::TYPE(), Others::TYPE()...}) {
            const auto message = MessageFactory::CreateMessage(type);
            fill(dynamic_cast<First&>(*message));
            const String& text = expected.description;
            const String whole = text.StartsWith("!") ? text.Mid(1) : message->TypeName() + text;
            push_back({message, body, {whole, expected.syncID}});
        }
    }

    template <class... Classes>
    void AddWithoutBody()
    {
        (Add<Classes>([](auto&) {}, ""), ...);
    }

    template <class... Classes>
    void AddWithID()
    {
        (Add<Classes>([](auto& m) { m.m_ID = k_A; }, Id(k_A)), ...);
    }

    static Bytes FormOf(const Job& job)
    {
        return Written([&](OutStream& out) { job.PackObject(out); });
    }

    void AddConnection()
    {
        Add<ClientConnectMsg>(
            [](auto& m) {
                m.m_ID = k_A;
                m.m_ClientType = k_MinimalClient;
                m.m_Started = k_Now;
                m.m_ListenAddress = "tcp://node:1";
                m.m_Name = "name";
                m.m_Host = "host";
                m.m_User = "user";
                m.m_PublicKey = "key";
            },
            Id(k_A) + I32(3) + I64(k_NowMs) + Str("tcp://node:1") + Str("name") + Str("host")
                + Str("user") + Str("key"),
            {": {" + m_A + "} Type 3  |  name\r\n\tStarted " + k_Now.Format()
             + "  |  listening on tcp://node:1"});
        Add<MasterInfoMsg>(
            [](auto& m) {
                m.m_MachineName = "master";
                m.m_Version = 0x401A0100;
                m.m_ReleaseDate = k_Now;
                m.m_Message = "hello";
                m.m_Administrate = 77;
                m.m_ID = k_A;
                m.m_IdleTimeout = 5;
            },
            Str("master") + I64(0) + I32(0x401A0100) + Str("hello") + I32(77) + Id(k_A) + I32(5)
                + I64(k_NowMs),
            {": master (" + VER_STRING(0x401A0100) + " - " + k_Now.Format("%Y-%m-%d")
             + ") Started: Never"});
        Add<ClientDisconnectMsg>([](auto& m) { m.m_Sleeping = true; }, I8(1), {" ...sleep..."});
        Add<ClientDisconnectMsg>([](auto&) {}, I8(0), {" ...STOP..."});
        Add<RequestFailedMsg>([](auto& m) { m.Fill("why"); }, Str("why"));
    }

    void AddMachinesAndProducts()
    {
        Add<MachineMsg>(
            [](auto& m) {
                m.m_Action = MachineMsg::Shutdown;
                m.m_Target = k_A;
            },
            I32(2) + Id(k_A));
        Add<StopPlonixOnNodeMsg>([](auto& m) { m.m_Machines = {k_C, k_A}; },
                                 I32(2) + Id(k_A) + Id(k_C));
        Add<ExecuteCommandMsg>(
            [](auto& m) {
                m.m_IDs = {k_A};
                m.m_Command = "ls";
            },
            I32(1) + Id(k_A) + Str("ls"));

        Add<SyncHelpMsg>([](auto& m) { m.m_HelpTexts = {"b", "a"}; }, I32(2) + Str("b") + Str("a"));
        const auto product = std::make_shared<Product>("Class", k_A, /*standardParameters=*/false);
        product->SetName("Tiny");
        Add<ProductMsg>([&](auto& m) { m.Fill(product); },
                        Block(0, 1, Written([&](OutStream& out) { SSaveProduct(*product, out); })),
                        {": " + m_A + " Tiny"});
        Add<ProductMsg>(
            [&](auto& m) {
                m.Fill(product);
                m.m_Removed = true;
            },
            Block(0, 3, Written([&](OutStream& out) { SSaveProduct(*product, out); })),
            {": " + m_A + " Tiny"});
        Add<ProductMsg>([](auto&) {}, Block(0, 0, ""), {": No Product"});
    }

    void AddSettings()
    {
        Add<PoolMsg>([](auto& m) { m.m_Pools = {{k_C, "c"}, {k_A, "a"}}; },
                     I32(2) + Id(k_A) + Str("a") + Id(k_C) + Str("c"));
        Add<PathTranslationsMsg>(
            [](auto& m) { m.m_Translations = {{{1, "/mnt"}, {0, "Z:"}}, {{2, "/Volumes"}}}; },
            I32(2) + I32(0) + I32(2) + I32(0) + Str("Z:") + I32(1) + Str("/mnt") + I32(1) + I32(1)
                + I32(2) + Str("/Volumes"));
        Add<MasterDefaultStartupMsg>([](auto& m) { m.m_Startup[4] = 2; },
                                     I32(3) + I32(0) + I32(1) + I32(1) + I32(1) + I32(4) + I32(2));
        Add<MasterLogsMsg>(
            [](auto& m) { m.m_Logs = {{"History.log", k_A}, {"Dispatch.log", k_B}}; },
            I32(2) + Str("Dispatch.log") + Id(k_B) + Str("History.log") + Id(k_A));

        Add<GetMasterOptionsMsg>([](auto& m) { m.m_Names = {"b", "a"}; },
                                 I32(2) + Str("b") + Str("a"));
        Add<SetMasterOptionsMsg>(
            [](auto& m) {
                m.m_Section = "Setup";
                m.m_Values = {{"B", "2"}, {"a", "1"}};
            },
            Str("Setup") + I32(2) + Str("a") + Str("1") + Str("B") + Str("2"));
        Add<GetMasterLimitsMsg>([](auto& m) { m.m_Types = {k_B, k_A}; },
                                I32(2) + Id(k_B) + Id(k_A));
        Add<SetMasterLimitsMsg>([](auto& m) { m.m_Limits[k_A] = -3; }, I32(1) + Id(k_A) + I32(-3));
        Add<GetMasterRestrictionsMsg>([](auto& m) { m.m_Names = {"a", "B"}; },
                                      I32(2) + Str("B") + Str("a"));
        Add<SetMasterRestrictionsMsg>(
            [](auto& m) { m.m_Restrictions = {{"a", true}, {"B", false}}; },
            I32(2) + Str("B") + I8(0) + Str("a") + I8(1));
    }

    void AddEngines()
    {
        const Bytes record = I8(1) + Id(k_A) + Id(k_DefaultEngineID) + I32(2) + Str("Name")
            + Str("node1") + Str("Status") + Str("1");
        const String values = "online\r\n" + m_Engine.ToString();
        const Bytes unit = Id(m_Type) + I32(k_PlonixVersion) + FormOf(*m_Unit);

        Add<EngineMsg, EngineDisconnectMsg>([&](auto& m) { m.Fill(m_Engine); }, record,
                                            {" for Engine 'node1' " + values, k_A});
        Add<DefaultEngineMsg>([&](auto& m) { m.Fill(m_Engine); }, record);
        Add<EngineConnectMsg>([&](auto& m) { m.Fill(m_Engine); }, record + I32(0),
                              {" for Engine 'node1' 0 workers " + values, k_A});
        Add<EngineConnectMsg>(
            [&](auto& m) {
                m.Fill(m_Engine);
                m.AddWork(m_Unit);
                m.AddWork(m_Unit);
            },
            record + I32(2) + unit + unit,
            {" for Engine 'node1' 2 workers: 'Unit', 'Unit' " + values, k_A});

        Add<EngineOptionsMsg, DefaultEngineOptionsMsg>(
            [&](auto& m) {
                m.AddEngine(k_A);
                m.m_ProductID = m_Type;
                m.AddOption("Exe", "old");
                m.AddOption("EXE", "new");
            },
            I32(1) + Id(k_A) + Id(m_Type) + I32(1) + Str("Exe") + Str("new"),
            {" for 1 engine Job type: Test Product (Has 1 option)\n    Exe = new", k_A});
        Add<EngineOptionsMsg>(
            [](auto& m) { m.m_Engines = {k_A, k_B}; },
            I32(2) + Id(k_A) + Id(k_B) + Id(UID::Null) + I32(0),
            {" for 2 engines Job type: " + UID::Null.ToString() + " (Has 0 options)"});

        const Bytes element = I64(k_NowMs) + Id(k_B) + Str("text");
        Add<RemoveEngineMsg>([](auto& m) { m.Fill(k_A); }, Id(k_A), {.syncID = k_A});
        Add<EngineHistoryElementMsg>(
            [](auto& m) {
                m.m_EngineID = k_A;
                m.m_Time = k_Now;
                m.m_JobID = k_B;
                m.m_Text = "text";
            },
            Id(k_A) + element, {.syncID = k_A});
        Add<EngineHistoryMsg>(
            [](auto& m) {
                m.m_EngineID = k_A;
                m.m_History.push_back({k_Now, k_B, "text"});
            },
            Id(k_A) + I32(1) + element, {.syncID = k_A});
    }

    void AddJobs()
    {
        Add<JobMsg, FinishedJobMsg>([&](auto& m) { m.Fill(m_Job); }, m_JobBytes + I8(0),
                                    m_AboutJob);
        Add<JobMsg>(
            [&](auto& m) {
                m.m_Job = m_Job;
                m.m_WithStatus = true;
            },
            m_JobBytes + I8(1) + I32(42), m_AboutJob);
        Add<DeleteJobMsg>(
            [](auto& m) {
                m.m_JobID = k_A;
                m.m_Immediately = true;
            },
            Id(k_A) + I8(1), {": {" + m_A + "}", k_A});
        Add<JobParameterMsg, WorkParameterChangedMsg>([](auto& m) { m.Fill(k_A, "Range", "1-5"); },
                                                      Id(k_A) + Str("Range") + Str("1-5"),
                                                      {" Range = 1-5 for " + m_A, k_A});

        JobHistory history;
        Add<JobHistoryMsg>([](auto&) {}, Id(UID::Null) + Written([&](OutStream& out) {
                                             history.PackHistory(out);
                                         }),
                           {": EMPTY"});
        history.Append(*m_Job, *m_Unit, k_B, {JobStatus::Assigned, k_Now});
        Add<JobHistoryMsg>(
            [&](auto& m) {
                m.m_JobID = k_A;
                m.m_History = history;
            },
            Id(k_A) + Written([&](OutStream& out) { history.PackHistory(out); }),
            {": 1 items", k_A});
    }

    void AddWork()
    {
        const Bytes unit = Id(m_Type) + FormOf(*m_Unit);
        const String unitID = m_Unit->ID().ToString();

        Add<StartWorkMsg>(
            [&](auto& m) {
                m.m_Job = m_Job;
                m.m_Work = m_Unit;
                m.m_Delay = Time(2500);
            },
            m_JobBytes + I8(0) + I64(2500) + unit,
            {"\r\n\tJob:  {" + m_Job->ID().ToString() + "} Shot (Test Product)\r\n\tWork: {"
                 + unitID + "} Unit (Test Product)",
             m_Job->ID()});
        Add<StartedWorkMsg, AssignedWorkMsg>(
            [&](auto& m) {
                m.m_Job = m_Unit;
                m.m_EngineID = k_A;
                m.m_PoolID = k_B;
            },
            unit + I8(0) + Id(k_A) + Id(k_B),
            {" job 'Unit' (Test Product) child {" + unitID + "}", m_Unit->ID()});
        Add<FirstWorkStartedMsg>(
            [&](auto& m) {
                m.m_Job = m_Job;
                m.m_WorkID = k_A;
                m.m_EngineID = k_B;
            },
            m_JobBytes + I8(0) + Id(k_A) + Id(k_B), m_AboutJob);

        Add<ProcessingWorkMsg, FinishedWorkMsg>([&](auto& m) { m.FromJob(m_Unit); },
                                                Id(m_Unit->ID()) + I32(1),
                                                {": " + unitID + " - Assigned", m_Unit->ID()});
        Add<ProcessingWorkMsg>([](auto& m) { m.Fill(k_A, 13); }, Id(k_A) + I32(13),
                               {": " + m_A + " - 13", k_A});
        Add<WorkHistoryElementMsg>(
            [](auto& m) {
                m.Copy({-1, k_Now, "note"});
                m.m_Name = "Unit";
                m.m_WorkID = k_A;
                m.m_EngineID = k_B;
                m.m_JobID = k_C;
            },
            Id(k_A) + Id(k_B) + I32(-1) + I64(k_NowMs) + Str("note") + Id(k_C) + Str("Unit"),
            {"  |  WorkID: " + m_A + "  EngineID: " + m_B + " ... Status: -1  Note: note", k_A});

        Add<StopWorkMsg, StopAllWorkMsg>([](auto& m) { m.Fill(k_A, 8, "why"); },
                                         Id(k_A) + I32(8) + Str("why"), {": why"});
        Add<StopWorkMsg>([](auto&) {}, Id(UID::Null) + I32(4) + Str(""), {": "});
        Add<UsurpWorkMsg>([](auto& m) { m.m_Priority = 50; }, I8(50));
    }

    void AddRequests()
    {
        Add<GetJobInfoMsg>(
            [](auto& m) {
                m.AddID(k_B);
                m.AddID(k_A);
                m.m_Work = true;
            },
            I32(2) + Id(k_B) + Id(k_A) + I8(1) + I8(0), {" 2 jobs +work -history"});
        Add<GetEngineInfoMsg>(
            [](auto& m) {
                m.AddID(k_A);
                m.AddAll();
                m.m_Options = true;
            },
            I32(1) + Id(UID::Full) + I8(0) + I8(0) + I8(1), {" ALL -work -history +options"});
        Add<FollowJobMsg, FollowEngineMsg, NotifyOnEventMsg>([](auto& m) { m.AddID(k_A); },
                                                             I32(1) + Id(k_A) + I8(1));
        Add<FollowJobMsg>([](auto& m) { m.m_Follow = false; }, I32(0) + I8(0));

        const Query query{Query::Combination::Any,
                          {{"Name", true, SearchElement::Operation::Less, "x"}},
                          {Query()}};
        Add<QueryJobsMsg>([&](auto& m) { m.Fill(query); },
                          I8(1) + I64(1) + Str("Name") + I8(1) + I8(3) + Str("x") + I64(1) + I8(0)
                              + I64(0) + I64(0));
        Add<DispatchResultMsg>([](auto& m) { m.Fill(k_A, "text"); }, Id(k_A) + Str("text"));
    }

    void AddArchivesAndFiles()
    {
        Add<FailureArchiveMsg>([](auto&) {}, I64(0));
        Add<FailureArchiveMsg>(
            [](auto& m) {
                DynamicBufferStream out(&m.m_Archive);
                out.Write("abc", 3);
                out.Close();
            },
            I64(3) + "abc");
        Add<ZjobsMsg>(
            [](auto& m) {
                m.m_ID = k_A;
                m.m_Name = "Shot";
                m.m_Size = 1ULL << 40;
            },
            Block(0, 0, Id(k_A) + Str("Shot") + I64(0) + I64(1LL << 40)),
            {": " + m_A + " Shot - Never"});

        const IPPeer peer(0x0A000001u, 7000, /*hostToNetwork=*/true);
        const Bytes peerBytes = Written([&](OutStream& out) { out.Put(peer); });
        Add<FileRequestMsg>(
            [&](auto& m) {
                m.m_Owner = k_A;
                m.m_ShareID = k_B;
                m.m_Peer = peer;
                m.m_Follow = true;
            },
            Block(1, 0, Id(k_A) + Id(k_B) + I32(-1) + Str("") + peerBytes + I8(1)),
            {"!FileRequest: Client {" + m_A + "} ID {" + m_B
             + "} Peer (10.0.0.1:7000) Follow Mode"});
        Add<FileRequestMsg>(
            [&](auto& m) {
                m.m_Owner = k_A;
                m.m_Path = "/a/b";
                m.m_Peer = peer;
            },
            Block(1, 0, Id(k_A) + Id(UID::Null) + I32(-1) + Str("/a/b") + peerBytes + I8(0)),
            {"!FileRequest: Client {" + m_A + "} Path '/a/b' Peer (10.0.0.1:7000)"});
    }

    const String m_A = k_A.ToString();
    const String m_B = k_B.ToString();
    const UID m_Type = InstallProduct<JobClass>();
    const std::shared_ptr<Job> m_Job = NewJob(m_Type, {{"Name", "Shot"}, {"Status", "-1"}});
    const std::shared_ptr<Job> m_Unit = NewUnit(*m_Job);
    const Bytes m_JobBytes = Id(m_Type) + FormOf(*m_Job);
    const SampleExtras m_AboutJob{
        " job 'Shot' (Test Product) parent {" + m_Job->ID().ToString() + "} PAUSED", m_Job->ID()};
    Engine m_Engine;
};

TEST(MessageFormat, EveryTypeHasItsProtocolIDAndASample)
{
    set<UID> sampled;
    for (const MessageSample& sample : MessageSamples())
        sampled.insert(sample.message->Type());

    for (const ProtocolType& type : k_ProtocolTypes)
        EXPECT_STREQ(MessageFactory::CreateMessage(UID(type.id))->TypeName(), type.name);
    EXPECT_EQ(sampled.size(), std::size(k_ProtocolTypes));

    // The types that other tests in the same program register are named "Test...".
    for (const UID& type : MessageFactory::RegisteredTypes()) {
        const String name = MessageFactory::CreateMessage(type)->TypeName();
        EXPECT_TRUE(sampled.contains(type) || name.StartsWith("Test")) << name << " has no sample";
    }
}

TEST(MessageFormat, WritesTheExactBodyAndSyncID)
{
    for (const auto& [message, body, expected] : MessageSamples()) {
        SCOPED_TRACE(expected.description);
        EXPECT_EQ(BodyOf(*message), body);
        EXPECT_EQ(ReadFrameHeader(FrameOf(*message)).syncID, expected.syncID);
        EXPECT_EQ(message->DisplayAsString(), expected.description);
    }
}

TEST(MessageFormat, AReceivedMessageIsRelayedUnchanged)
{
    for (const auto& [message, body, expected] : MessageSamples()) {
        SCOPED_TRACE(expected.description);
        const Bytes frame = FrameOf(*message);
        const std::shared_ptr<Message> received = ReadFrame(frame);
        EXPECT_EQ(received->DisplayAsString(), expected.description);
        EXPECT_EQ(FrameOf(*received), frame);
    }
}

TEST(MessageFormat, RejectsEveryTruncatedFrame)
{
    for (const MessageSample& sample : MessageSamples()) {
        const Bytes frame = FrameOf(*sample.message);
        for (size_t size = 0; size < frame.size(); size++) {
            EXPECT_THROW(ReadFrame(frame.substr(0, size)), Exception)
                << sample.message->TypeName() << " cut to " << size << " of " << frame.size();
        }
    }
}

TEST(MessageFormat, SurvivesDamagedFrames)
{
    const auto readDescribeAndRelay = [](const Bytes& frame) {
        const std::shared_ptr<Message> message = ReadFrame(frame);
        message->DisplayAsString();
        message->DoPack();
    };

    const MessageSamples samples;
    Mutate(FrameOf(*samples.back().message), readDescribeAndRelay);
    for (const MessageSample& sample : samples) {
        SCOPED_TRACE(sample.message->TypeName());
        const Bytes start = FrameStart(sample.message->Type());
        Mutate(
            I32(k_PlonixVersion) + sample.body,
            [&](const Bytes& rest) { readDescribeAndRelay(start + rest); }, /*edits=*/300);
    }
}

}
}
