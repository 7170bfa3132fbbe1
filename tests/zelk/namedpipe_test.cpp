#include <gmock/gmock.h>
#include <unistd.h>
#include <zelk/namedpipe.h>
#include <zelk/semaphore.h>

#include <atomic>
#include <functional>
#include <future>
#include <mutex>
#include <thread>

#include "support/application.h"
#include "support/print.h"

using namespace testing;
using namespace zelk;

namespace {

Path UniqueName(const char* name)
{
    return Path(name) + std::to_string(getpid());
}

void WriteText(NamedPipe& pipe, const std::string& text)
{
    size_t done = 0;
    while (done < text.size())
        done += pipe.Write(reinterpret_cast<const unsigned char*>(text.data()) + done,
                           static_cast<int>(text.size() - done));
}

std::string ReadAll(NamedPipe& pipe)
{
    std::string text;
    unsigned char buffer[5000];
    while (const int count = pipe.Read(buffer, sizeof buffer))
        text.append(buffer, buffer + count);
    return text;
}

void Send(const Path& name, const std::string& text)
{
    NamedPipe client(name, true);
    WriteText(client, text);
}

/// Records the requests that it receives.
class Server {
public:
    explicit Server(const Path& name, std::function<void(NamedPipe&)> handler = {})
        : m_Handler(std::move(handler)),
          m_Pipe(name, [this](NamedPipe& connection) { Receive(connection); })
    {
    }

    std::vector<std::string> WaitFor(int count)
    {
        for (int i = 0; i < count; ++i)
            EXPECT_TRUE(m_Received.Wait(60));
        std::lock_guard hold(m_Lock);
        return m_Texts;
    }

private:
    void Receive(NamedPipe& connection)
    {
        const std::string text = ReadAll(connection);
        {
            std::lock_guard hold(m_Lock);
            m_Texts.push_back(text);
        }
        m_Received.Post(1);
        if (m_Handler)
            m_Handler(connection);
    }

    std::function<void(NamedPipe&)> m_Handler;
    Semaphore m_Received{0};
    std::mutex m_Lock;
    std::vector<std::string> m_Texts;
    NamedPipeServerThread m_Pipe;
};

TEST(NamedPipe, ValidatesItsName)
{
    NamedPipe pipe;
    pipe.SetName("a/b");
    EXPECT_EQ(pipe.GetName(), "a/b");
    EXPECT_EQ(pipe.GetRealName(), "\\\\.\\pipe\\Zelk: a\\b");
    EXPECT_NO_THROW(pipe.SetName(String('x', 90)));

    const auto failure = [](const Path& name) {
        try {
            NamedPipe{name};
        } catch (const TransportException& e) {
            return std::pair(e.Error(), e.Message());
        }
        return std::pair(0, String());
    };
    EXPECT_EQ(failure("").first, Err::BadArgument);
    EXPECT_EQ(
        failure(String('x', 91)),
        std::pair(+Err::OutOfRange, "Pipe name exceeds 90 characters (91): " + String('x', 91)));
    EXPECT_EQ(failure(String('x', 90)).first, 0);
}

TEST(NamedPipe, ConnectsAClientWithAServer)
{
    const Path name = UniqueName("plain");
    try {
        NamedPipe(name, true);
        FAIL() << "connected without a server";
    } catch (const TransportException& e) {
        EXPECT_EQ(e.Error(), Err::NotOpened);
        EXPECT_NE(e.OSError(), 0);
        EXPECT_THAT(e.Message(), StartsWith("Named pipe not available: \\\\.\\pipe\\Zelk: "));
    }

    NamedPipeServer server(name, true);
    EXPECT_FALSE(server.Poll(0));
    NamedPipe client(name, true);
    EXPECT_TRUE(server.Poll(60));
    NamedPipe connection;
    ASSERT_TRUE(connection.Accept(&server));
    EXPECT_EQ(connection.GetName(), name);
    EXPECT_FALSE(connection.Accept(&server)) << "there is no second client";
}

TEST(NamedPipe, CarriesBytesBothWays)
{
    NamedPipeServer server(UniqueName("both"), true);
    NamedPipe client(UniqueName("both"), true);
    NamedPipe connection;
    ASSERT_TRUE(connection.Accept(&server));

    EXPECT_FALSE(connection.Poll(0));
    WriteText(client, "question");
    EXPECT_TRUE(connection.Poll(60));
    WriteText(connection, "answer");
    connection.CeaseUsing(); // with unread data

    EXPECT_EQ(ReadAll(client), "answer");
    EXPECT_FALSE(client.Poll(60)) << "end of file";
    EXPECT_FALSE(client.IsUsable());
    EXPECT_THROW(WriteText(client, "more"), Exception);
}

TEST(NamedPipe, RefusesOtherUsers)
{
    if (geteuid() != 0)
        GTEST_SKIP() << "only root can switch users";
    const auto actAs = [](uid_t user) { return seteuid(0) == 0 && seteuid(user) == 0; };

    const Path name = UniqueName("users");
    const struct {
        uid_t server, client;
        bool connects, accepted;
    } cases[] = {
        {65534, 65534, true, true},
        {65534, 0, true, true},
        {0, 65534, false, false},
        {65534, 65533, false, false},
    };
    for (const auto& each : cases) {
        SCOPED_TRACE(testing::Message() << "client " << each.client << " of " << each.server);
        ASSERT_TRUE(actAs(each.server));
        NamedPipeServer server(name, true);
        ASSERT_TRUE(actAs(each.client));
        NamedPipe client(name);
        try {
            client.BeginUsing();
        } catch (const TransportException& e) {
            EXPECT_EQ(e.OSError(), EACCES);
        }
        EXPECT_EQ(client.IsUsable(), each.connects);
        ASSERT_TRUE(actAs(each.server));
        EXPECT_EQ(NamedPipe().Accept(&server), each.accepted);
    }
    ASSERT_TRUE(actAs(0));
}

TEST(PipeServer, ServesEachClientOnce)
{
    const Path name = UniqueName("each");
    Server server(name, [](NamedPipe& connection) {
        EXPECT_FALSE(connection.Poll(0));
        if (connection.IsUsable())
            WriteText(connection, "answer");
    });
    const std::string large(3'000'000, 'x');

    Send(name, "one");
    EXPECT_THAT(server.WaitFor(1), ElementsAre("one"));
    Send(name, large);
    EXPECT_THAT(server.WaitFor(1), ElementsAre("one", large));

    NamedPipe open(name, true);
    WriteText(open, "doesn't hang up");
    EXPECT_THAT(server.WaitFor(1), ElementsAre("one", large, "doesn't hang up"));
    EXPECT_EQ(ReadAll(open), "answer");
}

TEST(PipeServer, IsNotBlockedBySilentOrSlowClients)
{
    const Path name = UniqueName("patient");
    const Path otherName = UniqueName("other");
    Server server(name);
    Server other(otherName);

    vector<std::unique_ptr<NamedPipe>> silent;
    for (int i = 0; i < 100; ++i)
        silent.push_back(std::make_unique<NamedPipe>(name, true));
    NamedPipe(name, true); // connects and disconnects without a request

    std::promise<void> stop;
    std::thread slow([&, stopped = stop.get_future()] {
        NamedPipe client(name, true);
        do
            WriteText(client, ".");
        while (stopped.wait_for(std::chrono::milliseconds(10)) == std::future_status::timeout);
    });

    for (int i = 0; i < 20; ++i) {
        Send(name, "request");
        Send(otherName, "request");
    }
    EXPECT_THAT(server.WaitFor(20), Each("request"));
    EXPECT_THAT(other.WaitFor(20), Each("request"));

    stop.set_value();
    slow.join();
    EXPECT_THAT(server.WaitFor(1).back(), MatchesRegex("[.]+"));
}

TEST(PipeServer, SurvivesAHandlerThatThrows)
{
    const Path name = UniqueName("throws");
    Server server(name, [](NamedPipe&) { throw std::runtime_error("handler"); });
    Send(name, "1");
    Send(name, "2");
    EXPECT_EQ(server.WaitFor(2).size(), 2);
}

TEST(PipeServer, DestructorWaitsForARunningHandler)
{
    const Path name = UniqueName("busy");
    std::promise<void> resume;
    std::atomic<bool> done = false;
    auto server = std::make_unique<Server>(name, [&](NamedPipe&) {
        resume.get_future().wait();
        done = true;
    });
    Send(name, "x");
    server->WaitFor(1);

    auto destroyed = std::async(std::launch::async, [&] {
        server.reset();
        return done.load();
    });
    resume.set_value();
    EXPECT_TRUE(destroyed.get());

    Server again(name);
    Send(name, "y");
    EXPECT_THAT(again.WaitFor(1), ElementsAre("y"));
}

TEST(PipeServer, TakesOverANameThatBecomesFree)
{
    const Path name = UniqueName("taken");
    NamedPipeServer before(name, true);
    Server server(name);
    before.CeaseUsing();

    const auto connects = [&] {
        try {
            Send(name, "x");
            return true;
        } catch (const Exception&) {
            return false;
        }
    };
    while (!connects())
        std::this_thread::yield();
    EXPECT_THAT(server.WaitFor(1), ElementsAre("x"));
}

}
