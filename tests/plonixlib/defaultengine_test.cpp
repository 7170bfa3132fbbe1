#include <gmock/gmock.h>
#include <plonix/engineevents.h>
#include <plonix/enginemessages.h>

#include "support/application.h"
#include "support/print.h"

using namespace plonix;
using namespace testing;

TEST(DefaultEngineMsg, UpdatesTheDefaultEngineBeforeAnnouncingIt)
{
    CommandLine commandLine;
    ASSERT_TRUE(Application::GetApplication()->Startup(commandLine));

    vector<std::tuple<int, int, int>> changes;
    Receiver receiver;
    EngineDefaultChangedEvt::AddHandler(&receiver, [&](EngineDefaultChangedEvt& event) {
        changes.emplace_back(event.previous.Priority(), event.current.Priority(),
                             Engine().Priority());
    });
    for (const signed char priority : {50, 70}) {
        const auto message = DefaultEngineMsg::Create();
        message->SetPriority(priority);
        message->CallHandlers();
    }

    EXPECT_THAT(changes, ElementsAre(FieldsAre(0, 50, 50), FieldsAre(50, 70, 70)));
    test::EndApplication();
}
