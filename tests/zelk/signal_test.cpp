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

    /// Notes its name and what it hears. HasSlots isn't its first base.
    struct Ear : Other, HasSlots<Policy> {
        Ear(char name, std::string& heard) : name(name), heard(&heard) {}

        void Hear(int value)
        {
            (*heard += name) += std::to_string(value) + " ";
            if (then)
                then();
        }

        char name;
        std::string* heard;
        std::function<void()> then;
    };

    /// What was heard since the last time.
    std::string Heard() { return std::exchange(m_Heard, {}); }

    std::string m_Heard;
    TestSignal m_Signal;
    Ear a{'a', m_Heard};
    Ear b{'b', m_Heard};
    Ear c{'c', m_Heard};
};

using Policies = testing::Types<ThreadPolicy::SingleThreaded, ThreadPolicy::LocalThreaded,
                                ThreadPolicy::GlobalThreaded>;
TYPED_TEST_SUITE(SignalTest, Policies);

#define HEAR &TestFixture::Ear::Hear

TYPED_TEST(SignalTest, CallsEachConnectionInOrder)
{
    EXPECT_TRUE(this->m_Signal.Empty());
    this->m_Signal.Connect(&this->b, HEAR);
    this->m_Signal.Connect(&this->a, HEAR);
    this->m_Signal.Connect(&this->b, HEAR);
    this->m_Signal.Emit(1);
    EXPECT_EQ(this->Heard(), "b1 a1 b1 ");

    this->m_Signal.Disconnect(&this->b);
    this->m_Signal.Emit(2);
    EXPECT_EQ(this->Heard(), "a2 b2 ");

    this->m_Signal.Disconnect(&this->c);
    this->b.DisconnectAll();
    this->a.DisconnectAll();
    this->m_Signal.Emit(3);
    EXPECT_EQ(this->Heard(), "");
    EXPECT_TRUE(this->m_Signal.Empty());
}

TYPED_TEST(SignalTest, EitherSideMayGoFirst)
{
    auto ear = std::make_unique<typename TestFixture::Ear>('d', this->m_Heard);
    auto signal = std::make_unique<typename TestFixture::TestSignal>();
    this->m_Signal.Connect(ear.get(), HEAR);
    signal->Connect(ear.get(), HEAR);
    signal->Connect(&this->a, HEAR);

    signal.reset();
    this->m_Signal.Emit(1);
    EXPECT_EQ(this->Heard(), "d1 ");

    ear.reset();
    this->m_Signal.Emit(2);
    EXPECT_EQ(this->Heard(), "");
}

TYPED_TEST(SignalTest, CopiesHaveTheConnectionsOfTheirSource)
{
    typename TestFixture::TestSignal second;
    this->m_Signal.Connect(&this->a, HEAR);
    this->m_Signal.Connect(&this->a, HEAR);
    second.Connect(&this->a, HEAR);
    second.Connect(&this->b, HEAR);

    {
        typename TestFixture::Ear copy = this->a;
        copy.name = 'A';
        this->m_Signal.Emit(1);
        second.Emit(1);
        EXPECT_EQ(this->Heard(), "a1 a1 A1 A1 a1 b1 A1 ");

        this->b = copy;
        this->b.name = 'B';
        second.Emit(2);
        EXPECT_EQ(this->Heard(), "a2 A2 B2 ");
    }

    const typename TestFixture::TestSignal copy = second;
    copy.Emit(3);
    EXPECT_EQ(this->Heard(), "a3 B3 ");
    this->b.DisconnectAll();
    copy.Emit(4);
    EXPECT_EQ(this->Heard(), "a4 ");
}

TYPED_TEST(SignalTest, ReceiversMayChangeTheConnectionsMeanwhile)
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
        EXPECT_EQ(this->Heard(), each.first) << each.what;
        this->a.then = nullptr;
        this->m_Signal.Emit(2);
        EXPECT_EQ(this->Heard(), each.second) << each.what;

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
    EXPECT_EQ(this->Heard(), "a1 ");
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
    EXPECT_EQ(this->Heard(), "a1 a2 c2 ");
}

TEST(Signal, HandsOnReferencesAndValues)
{
    struct Ear : HasSlots<ThreadPolicy::LocalThreaded> {
        void Hear(std::string& reference, std::string value)
        {
            reference += value;
            value.clear();
        }
    } first, second;

    Signal2<std::string&, std::string> signal;
    signal.Connect(&first, &Ear::Hear);
    signal.Connect(&second, &Ear::Hear);
    std::string text;
    signal.Emit(text, "x");
    EXPECT_EQ(text, "xx");
}

/// Signals and receivers come and go on several threads, while others emit.
TEST(Signal, NobodyIsCalledAfterItsDisconnection)
{
    struct Ear : HasSlots<ThreadPolicy::LocalThreaded> {
        explicit Ear(std::atomic<int>& late) : late(late) {}
        ~Ear() override
        {
            DisconnectAll();
            gone = true;
        }
        void Hear() { late += gone; }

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
                    Ear ear(late);
                    lasting[i].Connect(&ear, &Ear::Hear);
                    lasting[1 - i].Connect(&ear, &Ear::Hear);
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
