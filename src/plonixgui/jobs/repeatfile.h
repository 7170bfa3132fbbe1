#pragma once

#include <memory>

#include <zelk/inifile.h>

namespace plonix {
using namespace zelk;

class Job;
class wxpListBox;

/// The jobs that the user has submitted most recently, in the file "RepeatJobs.ini". For the GUI
/// thread only.
class RepeatFile : public IniFile {
public:
    RepeatFile();

    /// The client's only one.
    static RepeatFile& Get();

    /// Loads the file of the current user. A missing file is not an error.
    void LoadJobs();

    /// Remembers a submitted job in place of an older one with the same name and summary, and saves
    /// the file. Throws if it cannot be written.
    void PushJob(const Job& job);
    /// Forgets the oldest jobs beyond this count. Does not save the file.
    void SetRepeatCount(uint64 count);

    /// Appends an entry for each job, the latest first.
    void FillList(wxpListBox& list) const;
    /// Returns a new job with the values of an entry of that list. Tells the user if that fails, and
    /// returns null.
    std::shared_ptr<Job> RepeatJob(const wxpListBox& list, int entry) const;

private:
    uint64 m_RepeatCount = 20;
};

}
