#include "swarm.h"

#include <sys/epoll.h>
#include <unistd.h>

#include <random>
#include <thread>

#include <plonix/engineevents.h>
#include <plonix/infomessages.h>
#include <plonix/jobevents.h>
#include <zelk/format.h>

#include "../sockets.h"
#include "measuring.h"

namespace bench {
namespace {

constexpr size_t k_Groups = 2;

/// The units that take their time, by their ends.
using Timetable = std::multimap<Clock::time_point, std::function<void()>>;

class Peer {
public:
    Peer(zmq::context_t& context, const MasterAddress& master, Swarm::Kind kind,
         Timetable& timetable)
        : m_Kind(kind),
          m_Timetable(timetable),
          m_In(Listen(context, "tcp://127.0.0.1:*", Keys())),
          m_Out(Dial(context, SFormat("tcp://127.0.0.1:%d", master.port), master.publicKey))
    {
        ClientConnectMsg hello;
        hello.m_ID = m_ID;
        hello.m_ClientType = kind == Swarm::Kind::Follower ? k_OrdinaryClient : k_EngineClient;
        hello.m_ListenAddress = m_In.get(zmq::sockopt::last_endpoint);
        hello.m_PublicKey = Keys().publicKey;
        hello.m_Name = hello.m_Host = hello.m_User = Name();
        Send(hello);
    }

    /// Becomes readable when frames may have arrived.
    int Descriptor() const { return m_In.get(zmq::sockopt::fd); }

    void Send(Message& message) { m_Out.send(zmq::buffer(FrameOf(message, m_ID))); }

    void AnswerAll(std::atomic<size_t>& finishedUnits)
    {
        for (zmq::message_t frame; m_In.recv(frame, zmq::recv_flags::dontwait);) {
            const UID type = TypeOf(frame);
            if (type == MasterInfoMsg::TYPE())
                Register();
            else if (type == StartWorkMsg::TYPE())
                Work(m_Kind == Swarm::Kind::BareEngine ? m_ID
                                                       : Unpack<StartWorkMsg>(frame)->m_Work->ID());

            traffic.With([&](Traffic& counts) {
                Volume& volume = counts[type];
                ++volume.frames;
                volume.bytes += frame.size();
            });
            if (type == FinishedWorkMsg::TYPE())
                ++finishedUnits;
        }
    }

    Guarded<Traffic> traffic;

private:
    static const KeyPair& Keys()
    {
        static const KeyPair keys = GenerateKeyPair();
        return keys;
    }

    String Name() const { return "node-" + m_ID.ToString().Left(8); }

    void Register()
    {
        NotifyOnEventMsg subscription;
        if (m_Kind == Swarm::Kind::Follower) {
            subscription.AddAll();
        } else {
            Engine engine = SimulatedEngine::Describe(Name(), Swarm::k_Slots);
            engine.SetID(m_ID);
            Send(*EngineConnectMsg::Create(engine));
            subscription.m_IDs = {NewJobEvt::TYPE(),      EngineDefaultChangedEvt::TYPE(),
                                  JobUpdatedEvt::TYPE(),  JobParameterChangedEvt::TYPE(),
                                  FinishedJobEvt::TYPE(), DeletingJobEvt::TYPE()};
        }
        Send(subscription);

        // The answer shows that the registration has been handled.
        GetEngineInfoMsg query;
        query.AddID(m_ID);
        Send(query);
    }

    void Work(const UID& unit)
    {
        Send(*ProcessingWorkMsg::Create(unit, JobStatus::InProgress));
        if (m_Kind == Swarm::Kind::SlowEngine)
            m_Timetable.emplace(Clock::now() + RandomTime(), [this, unit] { Finish(unit); });
        else
            Finish(unit);
    }

    void Finish(const UID& unit) { Send(*FinishedWorkMsg::Create(unit, JobStatus::Complete)); }

    /// With exponential times, units end evenly even if all have started together.
    Clock::duration RandomTime()
    {
        std::exponential_distribution<double> inMeans;
        return std::chrono::duration_cast<Clock::duration>(Swarm::k_UnitTime * inMeans(m_Random));
    }

    const Swarm::Kind m_Kind;
    Timetable& m_Timetable;
    const UID m_ID{/*generate=*/true};
    zmq::socket_t m_In;
    zmq::socket_t m_Out;
    std::minstd_rand m_Random{std::random_device()()};
};

}

/// The peers that one thread serves.
class Swarm::Group {
public:
    Group(const MasterAddress& master, Kind kind, size_t count)
    {
        for (size_t i = 0; i < count; ++i)
            m_Peers.emplace_back(m_Context, master, kind, m_Timetable);
        m_Thread = std::jthread([this](std::stop_token stop) { Serve(stop); });
    }

    deque<Peer>& Peers() { return m_Peers; }

    std::atomic<size_t> finishedUnits = 0;

private:
    void Serve(const std::stop_token& stop)
    {
        const int poller = epoll_create1(EPOLL_CLOEXEC);
        for (Peer& peer : m_Peers) {
            epoll_event event{EPOLLIN, {.ptr = &peer}};
            epoll_ctl(poller, EPOLL_CTL_ADD, peer.Descriptor(), &event);
            peer.AnswerAll(finishedUnits);
        }

        for (std::array<epoll_event, 64> events; !stop.stop_requested();) {
            const int ready = epoll_wait(poller, events.data(), events.size(), /*timeout=*/100);
            for (int i = 0; i < ready; ++i)
                static_cast<Peer*>(events[i].data.ptr)->AnswerAll(finishedUnits);
            const Clock::time_point now = Clock::now();
            while (!m_Timetable.empty() && m_Timetable.begin()->first <= now)
                m_Timetable.extract(m_Timetable.begin()).mapped()();
            KeepAlive(now);
        }
        close(poller);
    }

    void KeepAlive(Clock::time_point now)
    {
        if (now < m_NextKeepAlive)
            return;
        m_NextKeepAlive = now + 5s;
        for (Peer& peer : m_Peers)
            peer.Send(*KeepAliveMsg::Create());
    }

    zmq::context_t m_Context{1, k_MaxSockets};
    Timetable m_Timetable;
    deque<Peer> m_Peers;
    Clock::time_point m_NextKeepAlive = Clock::now() + 5s;
    std::jthread m_Thread;
};

Swarm::Swarm(const MasterAddress& master, Kind kind, size_t count) : m_Size(count)
{
    for (size_t i = 0; i < k_Groups; ++i)
        m_Groups.push_back(std::make_unique<Group>(master, kind, (count + i) / k_Groups));

    if (!WaitFor([&] { return Received()[EndEngineInfoMsg::TYPE()].frames == count; }))
        throw std::runtime_error("The simulated clients do not connect");
    for (const auto& group : m_Groups) {
        for (Peer& peer : group->Peers())
            peer.traffic.Exchange({});
        group->finishedUnits = 0;
    }
}

Swarm::~Swarm() = default;

vector<Traffic> Swarm::ReceivedByEach() const
{
    vector<Traffic> all;
    for (const auto& group : m_Groups) {
        for (const Peer& peer : group->Peers())
            all.push_back(peer.traffic.Copy());
    }
    return all;
}

Traffic Swarm::Received() const
{
    Traffic sum;
    for (const Traffic& traffic : ReceivedByEach()) {
        for (const auto& [type, volume] : traffic) {
            sum[type].frames += volume.frames;
            sum[type].bytes += volume.bytes;
        }
    }
    return sum;
}

size_t Swarm::FinishedUnits() const
{
    size_t sum = 0;
    for (const auto& group : m_Groups)
        sum += group->finishedUnits;
    return sum;
}

}
