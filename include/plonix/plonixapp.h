#pragma once

#include <memory>

#include <plonix/appqueries.h>
#include <zelk/application.h>
#include <zelk/optionsfile.h>

namespace plonix {
using namespace zelk;

class Message;
class PathTranslationsMsg;
class PlonixObject;

/// The base class of every farm program's application object.
///
/// Library code asks about the program through `AppQueries`. Startup and Cleanup run on the main
/// thread; the other members are thread-safe.
class PlonixApp : public Application,
                  public AppQueries,
                  public HasSlots<ThreadPolicy::LocalThreaded> {
public:
    /// Null if there is no application object.
    static PlonixApp* GetPlonixApp();

    /// Reads the options and triggers PlonixAppStartupEvt, whose handlers can veto the start.
    bool Startup(CommandLine& commandLine) override;
    void Cleanup() override;

    /// Returns an empty string for an unknown job or parameter.
    virtual String GetJobParameter(const UID& id, const String& name) const;
    /// Omits the names that the job does not have.
    virtual PlonixObject GetJobParameters(const UID& id, const vector<String>& names) const;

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
