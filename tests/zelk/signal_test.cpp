#include <gtest/gtest.h>
#include <zelk/signal.h>

#include <atomic>
#include <memory>
#include <stdexcept>
#include <thread>

namespace {

using namespace zelk;

template <class Policy>
class SignalTest : public testing::Test {
protected:
    using TestSignal = Signal1<int, Policy>;

    struct Other {
        virtual ~Other() = default;
    };

    /// Records its name and the values it receives. HasSlots is deliberately not its first base
    /// class.
    struct Listener : Other, HasSlots<Policy> {
        Listener(char name, std::string& calls) : name(name), calls(&calls) {}

        void OnSignal(int value)
        {
            (*calls += name) += std::to_string(value) + " ";
            if (then)
                then();
        }

        char name;
        std::string* calls;
        std::function<void()> then;
    };

    /// Returns the calls recorded since the last call of this function.
    std::string TakeCalls() { return std::exchange(m_Calls, {}); }

    std::string m_Calls;
    TestSignal m_Signal;
    Listener a{'a', m_Calls};
    Listener b{'b', m_Calls};
    Listener c{'c', m_Calls};
};

using Policies = testing::Types<ThreadPolicy::SingleThreaded, ThreadPolicy::LocalThreaded,
                                ThreadPolicy::GlobalThreaded>;
TYPED_TEST_SUITE(SignalTest, Policies);

#define HEAR &TestFixture::Listener::OnSignal

TYPED_TEST(SignalTest, CallsEachConnectionInOrder)
{
    EXPECT_TRUE(this->m_Signal.Empty());
    this->m_Signal.Connect(&this->b, HEAR);
    this->m_Signal.Connect(&this->a, HEAR);
    this->m_Signal.Connect(&this->b, HEAR);
    this->m_Signal.Emit(1);
    EXPECT_EQ(this->TakeCalls(), "b1 a1 b1 ");

    this->m_Signal.Disconnect(&this->b);
    this->m_Signal.Emit(2);
    EXPECT_EQ(this->TakeCalls(), "a2 b2 ");

    this->m_Signal.Disconnect(&this->c);
    this->b.DisconnectAll();
    this->a.DisconnectAll();
    this->m_Signal.Emit(3);
    EXPECT_EQ(this->TakeCalls(), "");
    EXPECT_TRUE(this->m_Signal.Empty());
}

TYPED_TEST(SignalTest, EitherSideCanBeDestroyedFirst)
{
    auto ear = std::make_unique<typename TestFixture::Listener>('d', this->m_Calls);
    auto signal = std::make_unique<typename TestFixture::TestSignal>();
    this->m_Signal.Connect(ear.get(), HEAR);
    signal->Connect(ear.get(), HEAR);
    signal->Connect(&this->a, HEAR);

    signal.reset();
    this->m_Signal.Emit(1);
    EXPECT_EQ(this->TakeCalls(), "d1 ");

    ear.reset();
    this->m_Signal.Emit(2);
    EXPECT_EQ(this->TakeCalls(), "");
}

TYPED_TEST(SignalTest, CopiesHaveTheConnectionsOfTheirSource)
{
    typename TestFixture::TestSignal second;
    this->m_Signal.Connect(&this->a, HEAR);
    this->m_Signal.Connect(&this->a, HEAR);
    second.Connect(&this->a, HEAR);
    second.Connect(&this->b, HEAR);

    {
        typename TestFixture::Listener copy = this->a;
        copy.name = 'A';
        this->m_Signal.Emit(1);
        second.Emit(1);
        EXPECT_EQ(this->TakeCalls(), "a1 a1 A1 A1 a1 b1 A1 ");

        this->b = copy;
        this->b.name = 'B';
        second.Emit(2);
        EXPECT_EQ(this->TakeCalls(), "a2 A2 B2 ");
    }

    const typename TestFixture::TestSignal copy = second;
    copy.Emit(3);
    EXPECT_EQ(this->TakeCalls(), "a3 B3 ");
    this->b.DisconnectAll();
    copy.Emit(4);
    EXPECT_EQ(this->TakeCalls(), "a4 ");
}

TYPED_TEST(SignalTest, ReceiversCanChangeConnectionsDuringEmit)
{
    struct {
        const char* what;
        std::function<void()> change;
        const char* first;
        const char* second;
    } const cases[] = {
        {"disconnects itself", [&] { this->a.DisconnectAll(); }, "a1 b1 ", "b2 "},
        {"disconnects the next", [&] { this->b.DisconnectAll(); }, "a1 ", "a2 "},
        {"connects", [&] { this->m_Signal.Connect(&this->c, HEAR); }, "a1 b1 ", "a2 b2 c2 "},
        {"copies a receiver",
         [&] {
             this->c = this->b;
             this->c.name = 'c';
         },
         "a1 b1 ", "a2 b2 c2 "},
        {"emits again",
         [&] {
             this->a.then = nullptr;
             this->m_Signal.Emit(0);
         },
         "a1 a0 b0 b1 ", "a2 b2 "},
    };
    for (const auto& each : cases) {
        this->m_Signal.Connect(&this->a, HEAR);
        this->m_Signal.Connect(&this->b, HEAR);
        this->a.then = each.change;
        this->m_Signal.Emit(1);
        EXPECT_EQ(this->TakeCalls(), each.first) << each.what;
        this->a.then = nullptr;
        this->m_Signal.Emit(2);
        EXPECT_EQ(this->TakeCalls(), each.second) << each.what;

        this->a.DisconnectAll();
        this->b.DisconnectAll();
        this->c.DisconnectAll();
    }
}

TYPED_TEST(SignalTest, AReceiverMayDestroyTheSignal)
{
    auto signal = std::make_unique<typename TestFixture::TestSignal>();
    signal->Connect(&this->a, HEAR);
    signal->Connect(&this->b, HEAR);
    this->a.then = [&] { signal.reset(); };
    signal->Emit(1);
    EXPECT_EQ(this->TakeCalls(), "a1 ");
}

TYPED_TEST(SignalTest, AnExceptionLeavesTheSignalUsable)
{
    this->m_Signal.Connect(&this->a, HEAR);
    this->m_Signal.Connect(&this->b, HEAR);
    this->a.then = [&] {
        this->b.DisconnectAll();
        throw std::runtime_error("no");
    };
    EXPECT_THROW(this->m_Signal.Emit(1), std::runtime_error);

    this->a.then = nullptr;
    this->m_Signal.Connect(&this->c, HEAR);
    std::jthread([&] { this->m_Signal.Emit(2); });
    EXPECT_EQ(this->TakeCalls(), "a1 a2 c2 ");
}

TEST(Signal, ForwardsReferencesAndValues)
{
    struct Listener : HasSlots<ThreadPolicy::LocalThreaded> {
        void OnSignal(std::string& reference, std::string value)
        {
            reference += value;
            value.clear();
        }
    } first, second;

    Signal2<std::string&, std::string> signal;
    signal.Connect(&first, &Listener::OnSignal);
    signal.Connect(&second, &Listener::OnSignal);
    std::string text;
    signal.Emit(text, "x");
    EXPECT_EQ(text, "xx");
}

/// Threads create and destroy signals and receivers while others emit.
TEST(Signal, NoReceiverIsCalledAfterDisconnecting)
{
    struct Listener : HasSlots<ThreadPolicy::LocalThreaded> {
        explicit Listener(std::atomic<int>& late) : late(late) {}
        ~Listener() override
        {
            DisconnectAll();
            gone = true;
        }
        void OnSignal() { late += gone; }

        std::atomic<int>& late;
        bool gone = false;
    };

    using TestSignal = Signal0<ThreadPolicy::LocalThreaded>;
    constexpr int k_Turns = 2'000;
    std::atomic<int> late = 0;
    TestSignal lasting[2];
    {
        vector<std::jthread> threads;
        for (int i = 0; i < 2; ++i) {
            threads.emplace_back([&] {
                for (int turn = 0; turn < k_Turns; ++turn) {
                    const TestSignal copy = lasting[turn % 2];
                    copy.Emit();
                    lasting[0].Emit();
                }
            });
            threads.emplace_back([&, i] {
                for (int turn = 0; turn < k_Turns; ++turn) {
                    Listener ear(late);
                    lasting[i].Connect(&ear, &Listener::OnSignal);
                    lasting[1 - i].Connect(&ear, &Listener::OnSignal);
                    lasting[i].Emit();
                }
            });
        }
    }
    EXPECT_EQ(late, 0);
    EXPECT_TRUE(lasting[0].Empty());
    EXPECT_TRUE(lasting[1].Empty());
}

}
