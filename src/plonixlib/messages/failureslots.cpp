#include <zelk/libstatic.h>
#include <zelk/log.h>

#include <plonix/appevents.h>
#include <plonix/appqueries.h>
#include <plonix/dispatchmessages.h>
#include <plonix/failures.h>

namespace plonix {
namespace {

/// Keeps this program's failure table in step with the master's.
class RestoreArchive final : public LibStatic, public Receiver {
public:
    RestoreArchive() : LibStatic("RestoreArchive") {}

private:
    void OnLibStartup(CommandLine&) override
    {
        FailureArchiveMsg::s_Signal.Connect(this, &RestoreArchive::OnFailureArchiveMsg);
        // A master does this itself, once its handlers have finished.
        if (!AppQueries::Current().IsMasterComponentProcess())
            MessengerDisconnectedEvt::AddHandler(this, [](auto&) { Failures::Clear(); });
    }

    void OnFailureArchiveMsg(const std::shared_ptr<FailureArchiveMsg>& message)
    {
        // The primary's table is the original, which no client may overwrite.
        if (AppQueries::Current().IsTheMaster())
            return;

        Failures::Restore(message->m_Archive);
        LogInfo("Received failure archive message");
    }
};

[[maybe_unused]] const RestoreArchive& s_RestoreArchive = *new RestoreArchive;

}
}
