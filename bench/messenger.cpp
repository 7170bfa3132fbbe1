// Round-trip time and echoed messages per second over loopback, next to bare ZeroMQ with CURVE.
//
// The server is a second process that echoes every frame. Both servers use the same sockets, frames
// and number of I/O threads; the bare one neither unpacks nor packs, and has no task pool. A process
// has only one Messenger, so the runs with many clients use bare clients against either server.

#include <benchmark/benchmark.h>

#include <plonix/appevents.h>
#include <plonix/appqueries.h>
#include <plonix/clientmessages.h>
#include <plonix/mastermessenger.h>
#include <plonix/messenger.h>
#include <zelk/application.h>
#include <zelk/file.h>
#include <zelk/platform.h>
#include <zelk/process.h>
#include <zelk/trigger.h>

#include "messenger/transport/settings.h"
#include "sockets.h"

namespace {

using namespace bench;
using namespace std::chrono_literals;

constexpr const char* k_Plonix = "plonix";
constexpr const char* k_Bare = "bare";

std::shared_ptr<Message> NewRequest()
{
    return RequestFailedMsg::Create(String('x', 200));
}

void Configure(const String& port, const Path& keyDirectory)
{
    File::SetAltPaths({keyDirectory});
    SetCurrentSettings(ConnectionSettings::FromCommandLine(CommandLine(
        "bench -Master 127.0.0.1 -ClientInterface 127.0.0.1 -LostClient 3600 -MasterPort "
        + port)));
}

void ServePlonix()
{
    struct Master : AppQueries {
        bool IsMasterComponentProcess() const override { return true; }
        bool IsTheMaster() const override { return true; }
        Registration registration{*this};
    } master;

    Receiver receiver;
    MessageReceivedEvt::AddHandler(&receiver, [](MessageReceivedEvt& event) {
        const bool connect = event.message->Type() == ClientConnectMsg::TYPE();
        MasterMessenger::SendTo(event.client,
                                connect ? CreateMessage<MasterInfoMsg>() : event.message);
    });
    MasterMessenger::Start();
    Trigger().Wait();
}

void ServeBare(const String& port)
{
    zmq::context_t context(2, k_MaxSockets);
    zmq::socket_t in = Listen(context, "tcp://127.0.0.1:" + port, *LoadMasterKeys());
    map<UID, zmq::socket_t> clients;
    while (true) {
        zmq::message_t frame = Receive(in);
        zmq::socket_t& out = clients[SenderOf(frame)];
        if (!out) {
            const auto client = Unpack<ClientConnectMsg>(frame);
            out = Dial(context, client->m_ListenAddress, client->m_PublicKey);
        }
        out.send(frame, zmq::send_flags::none);
    }
}

/// Runs this program again as a server.
struct Server {
    explicit Server(const char* kind)
    {
        SaveKeyPair(keys, directory);
        zmq::context_t context;
        endpoint = Listen(context, "tcp://127.0.0.1:*", keys).get(zmq::sockopt::last_endpoint);
        context.close();
        process.Start(vector<String>{"/proc/self/exe", "--serve", kind, Port(), directory});
    }

    ~Server()
    {
        process.Kill();
        File::Delete(directory);
    }

    String Port() const { return endpoint.RightLast(":"); }

    const KeyPair keys = GenerateKeyPair();
    const Path directory = File::CreateTempDir(Path(), "bench");
    String endpoint;
    Process process{Process::k_KillWithParent};
};

class BareClient {
public:
    BareClient(zmq::context_t& context, const Server& server, int type)
        : m_In(Listen(context, "tcp://127.0.0.1:*", server.keys)),
          m_Out(Dial(context, server.endpoint, server.keys.publicKey))
    {
        ClientConnectMsg hello;
        hello.m_ID = UID(/*generate=*/true);
        hello.m_ClientType = type;
        hello.m_ListenAddress = m_In.get(zmq::sockopt::last_endpoint);
        hello.m_PublicKey = server.keys.publicKey;
        m_Out.send(zmq::buffer(FrameOf(hello, hello.m_ID)));
        m_Request = FrameOf(*NewRequest(), hello.m_ID);
        AwaitAnswer();
    }

    void Send() { m_Out.send(zmq::buffer(m_Request)); }
    void AwaitAnswer() { Receive(m_In); }

private:
    zmq::socket_t m_In;
    zmq::socket_t m_Out;
    std::string m_Request;
};

struct MessengerClient {
    void Send() { Messenger::Send(NewRequest()); }

    void AwaitAnswer()
    {
        for (std::shared_ptr<Message> answer; !Messenger::Get(answer);)
            Messenger::WaitForMessage(1s);
    }
};

/// Reports the round-trip time with one request on its way, the clients taking turns, and then the
/// rate when each client sends a window of requests before it reads the answers.
void Measure(benchmark::State& state, auto& clients)
{
    constexpr size_t k_RoundTrips = 1000;
    const size_t window = clients.size() == 1 ? 1000 : 10;
    const size_t burst = clients.size() * window;

    using Clock = std::chrono::steady_clock;
    std::chrono::duration<double> oneByOne{};
    std::chrono::duration<double> inBursts{};
    for (auto _ : state) {
        const Clock::time_point start = Clock::now();
        for (size_t i = 0; i < k_RoundTrips; ++i) {
            clients[i % clients.size()].Send();
            clients[i % clients.size()].AwaitAnswer();
        }
        const Clock::time_point middle = Clock::now();
        for (size_t i = 0; i < burst; ++i)
            clients[i / window].Send();
        for (size_t i = 0; i < burst; ++i)
            clients[i / window].AwaitAnswer();
        oneByOne += middle - start;
        inBursts += Clock::now() - middle;
    }
    state.counters["round_trip_us"] = oneByOne / 1us / (state.iterations() * k_RoundTrips);
    state.counters["echoes_per_second"] = state.iterations() * burst / inBursts.count();
}

void BareClients(benchmark::State& state, const char* kind, int type)
{
    const Server server(kind);
    zmq::context_t context(1, k_MaxSockets);
    vector<BareClient> clients;
    for (int i = 0; i < state.range(0); ++i)
        clients.emplace_back(context, server, type);
    Measure(state, clients);
}

void MessengerAndMaster(benchmark::State& state)
{
    const Server server(k_Plonix);
    Configure(server.Port(), server.directory);
    Messenger::Start();
    std::array<MessengerClient, 1> clients;
    clients[0].AwaitAnswer();
    Measure(state, clients);
    Messenger::Stop(/*sleeping=*/false, /*wait=*/true, /*restart=*/false);
}

/// A fixed count, because every trial run would connect all clients again.
void OneClient(benchmark::internal::Benchmark* run)
{
    run->ArgName("clients")->Arg(1)->Iterations(20)->Unit(benchmark::kMillisecond);
}

BENCHMARK_CAPTURE(BareClients, BareServer, k_Bare, k_EngineClient)->Apply(OneClient)->Arg(1000);
BENCHMARK_CAPTURE(BareClients, MasterToEngines, k_Plonix, k_EngineClient)
    ->Apply(OneClient)
    ->Arg(1000);
BENCHMARK_CAPTURE(BareClients, MasterToTools, k_Plonix, k_OrdinaryClient)
    ->Apply(OneClient)
    ->Arg(1000);
BENCHMARK(MessengerAndMaster)->Apply(OneClient);

void UseTemporaryDirectories(const char* program)
{
    Platform::SetEnv("PLONIX_MACHINE_FOLDER_BASE", File::GetTempDir());
    Platform::SetEnv("PLONIX_USER_FOLDER_BASE", File::GetTempDir());
    String name;
    File::Startup(program, name);
}

}

int main(int argc, char** argv)
{
    RaiseFileLimit();
    UseTemporaryDirectories(argv[0]);
    if (argc == 5 && String(argv[1]) == "--serve") {
        Configure(argv[3], argv[4]);
        String(argv[2]) == k_Bare ? ServeBare(argv[3]) : ServePlonix();
    }
    benchmark::Initialize(&argc, argv);
    benchmark::RunSpecifiedBenchmarks();
    EndProgram(0);
}
