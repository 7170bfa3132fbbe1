#include <gmock/gmock.h>
#include <ifaddrs.h>
#include <net/if.h>
#include <netinet/in.h>
#include <zelk/exception.h>
#include <zelk/format.h>
#include <zelk/ipaddress.h>
#include <zelk/libstatic.h>
#include <zelk/platform.h>

#include <thread>

#include "support/eventually.h"
#include "support/network.h"
#include "support/print.h"
#include "support/slownames.h"

using namespace std::chrono_literals;
using namespace testing;
using test::Eventually;
using namespace zelk;

namespace {

/// An invalid name, which the resolver rejects without a DNS query.
constexpr const char* k_Unknown = "no..host";

class IPAddresses : public Test {
protected:
    // The name cache is only active between program startup and cleanup.
    void SetUp() override { LibStatic::g_ZelkStarted = true; }
    void TearDown() override
    {
        _RFlushNameCache();
        LibStatic::g_ZelkStarted = false;
    }
};

bool HasInterface()
{
    ifaddrs* all = nullptr;
    if (getifaddrs(&all) != 0)
        return false;
    bool found = false;
    for (const ifaddrs* item = all; item; item = item->ifa_next) {
        found |= item->ifa_addr && item->ifa_addr->sa_family == AF_INET
            && (item->ifa_flags & (IFF_RUNNING | IFF_LOOPBACK)) == IFF_RUNNING;
    }
    freeifaddrs(all);
    return found;
}

TEST_F(IPAddresses, ParseDottedDecimal)
{
    const IPAddress text("10.1.2.3");
    const IPAddress number(0x0A010203, true);
    for (const IPAddress& address : {text, number}) {
        EXPECT_EQ(address.Address(true), 0x0A010203u);
        EXPECT_EQ(address.Address(), 0x0302010Au);
        EXPECT_EQ(address.AddressAsString(), "10.1.2.3");
        EXPECT_EQ(address[-1], 10);
        EXPECT_EQ(address[2], 2);
        EXPECT_EQ(address[7], 3);
    }
    EXPECT_EQ(IPAddress().Address(), IPAddress::k_None);
    EXPECT_FALSE(IPAddress().IsValidAddress());
    EXPECT_EQ(IPAddress(IPAddress::k_None, false).HostName(), "Broadcast");
}

TEST_F(IPAddresses, ThrowOnlyOnceForAnUnknownName)
{
    const IPAddress address{String(k_Unknown)};
    EXPECT_TRUE(address.IsValidAddress());
    EXPECT_THAT([&] { static_cast<void>(address.Address()); },
                Throws<Exception>(AllOf(
                    Property(&Exception::Error, Err::CallFailed),
                    Property(&Exception::Message, String("Lookup failed for ") + k_Unknown))));
    EXPECT_EQ(address.Address(), IPAddress::k_None);
}

TEST_F(IPAddresses, ResolveThisMachineToAnInterfaceAddress)
{
    const String& name = Platform::GetLocalHostname();
    EXPECT_EQ(IPAddress(0, true).HostName(), name);
    EXPECT_EQ(IPAddress(String()).HostName(), name);
    EXPECT_EQ(IPAddress(name)[0] == 127, !HasInterface());
    EXPECT_EQ(IPAddress(String("localhost")).Address(true), INADDR_LOOPBACK);
}

TEST_F(IPAddresses, CompareByNameThenByAddress)
{
    const IPAddress alpha("Alpha"), alphaToo("alpha"), beta("beta"), unset;
    const IPAddress one(1, true), two(2, true);
    EXPECT_TRUE(alpha == alphaToo);
    EXPECT_FALSE(alpha == beta);
    EXPECT_TRUE(one == IPAddress(1, true));
    EXPECT_FALSE(one == two);
    EXPECT_FALSE(alpha == unset);
    EXPECT_TRUE(unset == IPAddress());
    EXPECT_TRUE(one < two);
}

TEST_F(IPAddresses, UseRememberedNames)
{
    const unsigned int address = IPAddress(0x0A000007, true).Address();
    IPAddress::Remember(address, k_Unknown);
    IPAddress::Remember(1, k_Unknown);
    EXPECT_EQ(IPAddress(String(k_Unknown)).Address(), address)
        << "Remember must not replace an entry";
    EXPECT_EQ(IPAddress(address, false).HostName(), k_Unknown);

    IPAddress::Remember(IPAddress(0x7F000101, true).Address(), "a..loop");
    EXPECT_THROW(IPAddress(String("a..loop")).Address(), Exception);

    for (const String& own : {String("localhost"), Platform::GetLocalHostname()}) {
        IPAddress::Remember(address, own);
        EXPECT_NE(IPAddress(own).Address(), address)
            << "a peer must not redirect this machine's name";
    }

    _RFlushNameCache();
    EXPECT_THROW(IPAddress(String(k_Unknown)).Address(), Exception);
}

TEST_F(IPAddresses, ReadThoseOfSocketsWithoutLookingUpNames)
{
    for (const char* address : {"10.1.2.3", "::ffff:10.1.2.3"})
        EXPECT_EQ(IPAddress::ReadNumeric(address), 0x0302010Au) << address;
    for (const char* other : {"fe80::1%eth0.5", "::1", "localhost", ""})
        EXPECT_EQ(IPAddress::ReadNumeric(other), IPAddress::k_None) << other;
}

TEST_F(IPAddresses, FollowAPeerWhoseNameIsCachedWithAnotherAddress)
{
    const unsigned int old = IPAddress(0x0A000007, true).Address();
    const unsigned int current = IPAddress(0x0A000008, true).Address();
    const String own = Platform::GetLocalHostname();
    const auto later = std::chrono::steady_clock::now() + 1h;

    IPAddress::Remember(old, k_Unknown);
    EXPECT_EQ(IPAddress::OfPeer(k_Unknown, IPAddress::k_None, later)->Address(), old);
    EXPECT_EQ(IPAddress::OfPeer(k_Unknown, current, later)->Address(), current);
    EXPECT_EQ(IPAddress(String(k_Unknown)).Address(), current);

    IPAddress::Remember(old, own);
    EXPECT_EQ(IPAddress::OfPeer(own, IPAddress::k_None, later)->Address(), IPAddress(own).Address())
        << "the resolver comes first";
}

TEST_F(IPAddresses, FindAPeerWhoseNameIsUnknownWhereItConnectsFrom)
{
    const unsigned int sender = IPAddress("10.0.0.8").Address();
    const auto later = std::chrono::steady_clock::now() + 1h;

    EXPECT_FALSE(IPAddress::OfPeer(k_Unknown, IPAddress::k_None, later));
    EXPECT_EQ(IPAddress::OfPeer(k_Unknown, sender, later)->Address(), sender);
    EXPECT_EQ(IPAddress(String(k_Unknown)).Address(), sender);
}

TEST_F(IPAddresses, ReplaceTheAddressOfAPeerWhenASlowNameServerAnswers)
{
    const unsigned int old = IPAddress("10.0.0.7").Address();
    const unsigned int sender = IPAddress("10.0.0.8").Address();
    const std::pair<String, unsigned int> cases[] = {
        {"slow-10.0.0.9", IPAddress("10.0.0.9").Address()},
        {"slow-no..host", sender},
    };

    for (const auto& [name, answer] : cases) {
        IPAddress::Remember(old, name);
        for (int i = 0; i < 2; ++i)
            EXPECT_EQ(IPAddress::OfPeer(name, sender, {})->Address(), old) << name;
    }
    EXPECT_EQ(IPAddress::OfPeer("slow-10.0.0.10", sender, {})->Address(), sender)
        << "no address is cached";

    test::s_NameServer.answer.Signal();
    for (const auto& [name, answer] : cases)
        EXPECT_TRUE(Eventually([&] { return IPAddress(name).Address() == answer; })) << name;
    EXPECT_TRUE(Eventually([] { return test::s_NameServer.questions == 3; }))
        << "one question at a time for each name";
}

TEST_F(IPAddresses, FindAPeerByItsNameAsSoonAsTheResolverKnowsIt)
{
    // The peer connects through a router that translates its address.
    const unsigned int router = IPAddress("10.0.0.1").Address();
    const unsigned int peer = IPAddress("10.0.1.2").Address();
    const auto find = [&] {
        const auto later = std::chrono::steady_clock::now() + 1h;
        return IPAddress::OfPeer("slow-10.0.1.2", router, later)->Address();
    };

    test::s_NameServer.answer.Signal();
    test::s_NameServer.knowsNames = false;
    EXPECT_EQ(find(), router);
    test::s_NameServer.knowsNames = true;
    EXPECT_TRUE(Eventually([&] { return find() == peer; }));
}

TEST_F(IPAddresses, FindAPeerWhereItConnectsFromIfItsNameLeadsToThisMachine)
{
    const String own = Platform::GetLocalHostname();
    const std::tuple<String, const char*, String> cases[] = {
        {own, "10.0.0.8", "10.0.0.8"},
        {own, "127.0.0.1", IPAddress(own).AddressAsString()},
        {"slow-127.0.1.1", "10.0.0.8", "10.0.0.8"},
        {"slow-127.0.1.1", "127.0.0.1", "127.0.1.1"},
    };
    const auto later = std::chrono::steady_clock::now() + 1h;
    const auto find = [&](const String& name, const char* sender) {
        return *IPAddress::OfPeer(name, IPAddress(sender).Address(), later);
    };

    test::s_NameServer.answer.Signal();
    for (const auto& [name, sender, address] : cases)
        EXPECT_EQ(find(name, sender).AddressAsString(), address) << name << " from " << sender;

    IPAddress::Remember(IPAddress("10.0.0.8").Address(), own);
    EXPECT_EQ(IPPeer(find(own, "10.0.0.8"), 80).PeerAsString(), "10.0.0.8:80")
        << "others would take the name for their own machine's";
}

TEST_F(IPAddresses, FindAPeerOnThisMachineWhereItConnectsFrom)
{
    std::jthread([] {
        if (!test::EnterPrivateNetwork() || !test::AddDefaultRoute())
            GTEST_SKIP() << "needs permission to create a network namespace";
        const unsigned int sender = IPAddress("10.0.0.1").Address();
        ASSERT_TRUE(IsOwnAddress(sender));
        const String& own = Platform::GetLocalHostname();
        EXPECT_EQ(IPAddress::OfPeer(own, sender, {})->AddressAsString(), "10.0.0.1");
        EXPECT_EQ(IPAddress::OfPeer("localhost", sender, {})->AddressAsString(), "127.0.0.1")
            << "such a peer listens only there";
    });
}

TEST_F(IPAddresses, BoundTheNameCache)
{
    for (unsigned int i = 0; i < 30'000; ++i)
        IPAddress::Remember(IPAddress(0x0A000000 + i, true).Address(), SFormat("a..%u", i));
    EXPECT_THROW(IPAddress(String("a..1")).Address(), Exception);
    EXPECT_EQ(IPAddress(String("a..29999")).Address(true), 0x0A000000u + 29'999);
}

TEST(BroadcastAddresses, IncludeLoopbackAndEveryConfiguredOne)
{
    vector<unsigned int> listed;
    for (const IPAddress& address : GetBroadcastAddresses())
        listed.push_back(address.Address());
    EXPECT_THAT(listed, Contains(IPAddress("127.255.255.255").Address()).Times(1));

    ifaddrs* all = nullptr;
    ASSERT_EQ(getifaddrs(&all), 0);
    const auto number = [](const sockaddr* address) { return IPPeer(*address).Address(); };
    for (const ifaddrs* item = all; item; item = item->ifa_next) {
        const bool broadcasts = item->ifa_flags & IFF_UP && item->ifa_flags & IFF_BROADCAST
            && item->ifa_addr && item->ifa_addr->sa_family == AF_INET;
        if (broadcasts && number(item->ifa_broadaddr) != number(item->ifa_addr)) {
            EXPECT_THAT(listed, Contains(number(item->ifa_broadaddr))) << item->ifa_name;
        }
    }
    freeifaddrs(all);
}

TEST(IPPeers, ParseHostAndPort)
{
    struct Case {
        const char* text;
        unsigned short port;
        const char* shown;
    };
    constexpr Case cases[] = {
        {"alpha:8080", 8080, "alpha:8080"}, {"alpha", 0, "alpha:0"},
        {"alpha:", 0, "alpha:0"},           {"10.0.0.1:80", 80, "10.0.0.1:80"},
        {"alpha:65537", 1, "alpha:1"},      {"alpha:x", 0, "alpha:0"},
    };
    for (const Case& c : cases) {
        const IPPeer peer{String(c.text)};
        EXPECT_EQ(peer.Port(), c.port) << c.text;
        EXPECT_EQ(peer.PeerAsString(), c.shown);
    }
    EXPECT_EQ(IPPeer().PeerAsString(), "Invalid Peer");
    EXPECT_FALSE(IPPeer(String()).IsValidAddress());
    EXPECT_FALSE(IPPeer(IPAddress(), 80).IsValidAddress());
    EXPECT_EQ(IPPeer(0x0A000001, 80, true).PeerAsString(), "10.0.0.1:80");
}

TEST(IPPeers, ConvertToAndFromSockaddr)
{
    const IPPeer peer(0x7F000001, 5000, true);
    sockaddr address;
    EXPECT_EQ(peer.ToSockAddr(&address), &address);
    const auto& in = reinterpret_cast<const sockaddr_in&>(address);
    EXPECT_EQ(in.sin_family, AF_INET);
    EXPECT_EQ(in.sin_port, htons(5000));
    EXPECT_EQ(in.sin_addr.s_addr, htonl(INADDR_LOOPBACK));
    EXPECT_TRUE(IPPeer(address) == peer);
}

TEST(IPPeers, AreEqualByAddressAndPort)
{
    const IPPeer peer(0x0A000001, 80, true);
    EXPECT_TRUE(peer == IPPeer(0x0A000001, 80, true));
    EXPECT_FALSE(peer == IPPeer(0x0A000002, 80, true));
    EXPECT_FALSE(peer == IPPeer(0x0A000001, 81, true));
    EXPECT_TRUE(IPPeer("Alpha", 80) == IPPeer("alpha", 80));
    EXPECT_FALSE(IPPeer("alpha", 80) == IPPeer("beta", 80));
    EXPECT_TRUE(IPPeer() == IPPeer());
    EXPECT_TRUE(peer < IPPeer(0x0A000002, 79, true));
    EXPECT_TRUE(peer < IPPeer(0x0A000001, 80 + 1, true));
    EXPECT_FALSE(peer < peer);
}

}
