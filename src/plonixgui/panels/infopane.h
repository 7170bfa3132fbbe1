#pragma once

#include <memory>

#include <wx/wxppanel.h>
#include <zelk/string.h>

namespace plonix {
using namespace zelk;

class EngineInfo;
class JobInfo;
class wxpStaticText;
struct WorkInfo;

/// Shows the details of the record that was selected last, in a set of tabs for each kind.
class InfoPane : public wxpPanel {
public:
    explicit InfoPane(wxWindow* parent);
    ~InfoPane() override;

    void SetToEngine(const std::shared_ptr<EngineInfo>& engine);
    void SetToJob(const std::shared_ptr<JobInfo>& job);
    void SetToWork(const std::shared_ptr<WorkInfo>& work);
    void SetToNone();

private:
    class Pages;
    template <class Info>
    class Follower;

    /// Shows the record that has the ID of `shown` now, or says that the farm has none.
    void Follow(const std::shared_ptr<EngineInfo>& shown);
    void Follow(const std::shared_ptr<JobInfo>& shown);
    void ShowRemoved(bool removed, const String& name);

    std::unique_ptr<Pages> m_Pages;
    wxpStaticText* m_Title; // hidden unless the record was removed
    std::unique_ptr<Follower<EngineInfo>> m_Engine;
    std::unique_ptr<Follower<JobInfo>> m_Job;
};

}
