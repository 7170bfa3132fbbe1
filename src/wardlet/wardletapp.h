#pragma once

#include "tools/toolapp.h"
#include "wardletrequests.h"

namespace plonix {

class PathTranslationsMsg;
class SetMasterOptionsMsg;

/// The program Wardlet, which configures the master.
///
/// It reads its switches once the master's products have arrived, because they can name products.
/// Product options, user limits and path translations are replaced as a whole, so it first fetches
/// the current ones.
class WardletApp final : public ToolApp {
public:
    bool Startup(CommandLine& commandLine) override;

private:
    /// What the run is waiting for, in order.
    enum class Step { Products, ProductOptions, UserLimits, Translations, Exit };

    void OnConnected(bool first) override;
    void OnSetMasterOptionsMsg(const SetMasterOptionsMsg& message);
    void OnPathTranslations(const PathTranslationsMsg& message);

    void ProcessCommandLine();
    void AskForProductOptions();
    void QueueMessages();
    void AskForUserLimits();
    void ProcessUserLimits(const OptionMap& options);
    void ProcessPathTranslations();
    void SendLastMessages();

    void SendOptions(const String& section, OptionMap values);
    void SendMachineAction(int action);

    vector<String> m_Words;
    bool m_JSON = false;
    WardletRequests m_Requests;
    Step m_Step = Step::Products;

    // As last received from the master.
    map<UID, OptionMap> m_ProductOptions;
    std::optional<TranslationTable> m_Translations;
};

}
