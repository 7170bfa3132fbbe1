#pragma once

#include <memory>

#include <wx/wxppanel.h>

namespace plonix {

class EngineInfo;
class JobInfo;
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

    std::unique_ptr<Pages> m_Pages;
};

}
