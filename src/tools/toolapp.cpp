#include "tools/toolapp.h"

#include <utility>

#include <plonix/appevents.h>
#include <plonix/messenger.h>
#include <plonix/productmessages.h>
#include <zelk/format.h>
#include <zelk/log.h>

#include "tools/output.h"

namespace plonix {

bool ToolApp::Startup(CommandLine& commandLine)
{
    MessengerConnectedEvt::AddHandler(this, [this](auto&) { m_NewConnection = true; });
    Handle<EndProductsMsg>([this](auto&) { OnEndOfProducts(); });
    return PlonixClientExecutable::Startup(commandLine);
}

void ToolApp::OnEndOfProducts()
{
    // The master also ends a product list whenever someone installs a product.
    if (m_NewConnection.exchange(false))
        OnConnected(/*first=*/!std::exchange(m_WasConnected, true));
}

void ToolApp::Send(const std::shared_ptr<Message>& message)
{
    Messenger::Send(message);
    m_Unsent.push_back(message->MessageID());
}

void ToolApp::Finish(ExitCode code)
{
    m_Finished = true;
    if (code != k_ExitSuccess)
        Fail(code);
}

bool ToolApp::WaitUntilSent()
{
    constexpr float k_Seconds = 0.1f;

    while (!m_Unsent.empty() && Messenger::WaitForSent(m_Unsent.front(), k_Seconds))
        m_Unsent.pop_front();
    return m_Unsent.empty();
}

bool ToolApp::Execute()
{
    if (m_Finished && WaitUntilSent())
        return false;
    return PlonixClientExecutable::Execute();
}

void ToolApp::Go()
{
    PlonixClientExecutable::Go();

    const bool sent = WaitUntilSent();
    if (!sent || !(m_Finished || m_RunsUntilStopped))
        Fail(k_ExitFailure);
    if (!sent)
        OnUnsentMessages(m_Unsent.size());
}

void ToolApp::OnUnsentMessages(size_t count)
{
    LogWarning(SFormat("Stopped before %zu message(s) could be sent", count));
}

bool ToolApp::OnException(const Exception* e)
{
    const String text =
        e ? "Terminated by " + e->Module() + " exception" : "Termianted by UNKNOWN excpetion";
    LogError(e ? text + ": " + e->Message() : text);
    TryPrintLine(text + "\n");
    return false;
}

}
