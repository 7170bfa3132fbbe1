#pragma once

#include <memory>

#include <plonix/appqueries.h>
#include <zelk/application.h>
#include <zelk/optionsfile.h>

namespace plonix {
using namespace zelk;

class Message;
class PathTranslationsMsg;

/// The base class of every farm program's application object.
///
/// Library code asks about the program through `PlonixApp::Current()` and `GetOptions()`, which also
/// work without an application object. Startup and Cleanup run on the main thread; the other
/// members are thread-safe.
class PlonixApp : public Application,
                  public AppQueries,
                  public HasSlots<ThreadPolicy::LocalThreaded> {
public:
    /// Null if there is no application object.
    static PlonixApp* GetPlonixApp();
    /// The program's options file. Empty until Startup has read it.
    static OptionsFile& GetOptions();

    /// Reads the options and triggers PlonixAppStartupEvt, whose handlers can veto the start.
    bool Startup(CommandLine& commandLine) override;
    void Cleanup() override;

    /// Called for a received message that has neither a class handler nor a global handler.
    virtual void OnUnhandledMessage(const std::shared_ptr<Message>& message);

    void ProcessPathTranslationsMsg(const std::shared_ptr<PathTranslationsMsg>& message);

protected:
    void OnStatistics(FILE* file) override;

    virtual String OptionsFilename() const;
    /// Hooks for programs that restart themselves after an upgrade.
    virtual void SaveUpgradeInfo(const String&) {}
    virtual void FinishUpgradeRestart(CommandLine&) {}

private:
    /// Returns whether an options file was found.
    bool ReadOptions(CommandLine& commandLine);

    Registration m_Registration{*this};
};

}
