#pragma once

#include <memory>

#include <zelk/string.h>
#include <zelk/uid.h>

namespace zelk {
class OptionsFile;
}

namespace plonix {
using namespace zelk;

class Engine;
class Job;

/// What the library asks the running program: its role and the farm data it holds.
///
/// The defaults describe a program with no special role and no data. Any thread may call the
/// queries, so overrides must be thread-safe.
class AppQueries {
public:
    /// Makes an object the result of Current() for the lifetime of the registration.
    class [[nodiscard]] Registration {
    public:
        explicit Registration(const AppQueries& queries);
        ~Registration();
        Registration(const Registration&) = delete;
        Registration& operator=(const Registration&) = delete;

    private:
        const AppQueries* m_Previous;
    };

    /// The application object, or the defaults if there is none.
    static const AppQueries& Current();
    /// The program's options file. Empty until the application has read it.
    static OptionsFile& GetOptions();

    virtual ~AppQueries() = default;

    /// The name under which the master lists this program.
    virtual String GetClientName() const { return {}; }

    /// True in the master program, whether it is the primary or a mirror.
    virtual bool IsMasterComponentProcess() const { return false; }
    /// True in a master that is not connected to another master.
    virtual bool IsTheMaster() const { return false; }
    virtual bool IsAMirror() const { return false; }
    virtual bool IsAnEngine() const { return false; }

    /// Returns null if the program holds no job or unit of work with this ID.
    virtual std::shared_ptr<Job> GetJobByID(const UID& id) const;
    virtual vector<UID> GetAllJobs() const;
    /// Maps a unit of work to its job. Other IDs map to themselves. Called while a message is
    /// packed, so it may take only leaf locks.
    virtual UID GetWorkParentID(const UID& id) const { return id; }
    /// True if engines have units of the job. Called under a job's entry lock.
    virtual bool HasWorkInProgress(const UID&) const { return false; }

    /// Returns an empty engine with a null ID if the engine is unknown.
    virtual Engine GetEngineByID(const UID& id) const;
    /// Ordered by ID.
    virtual vector<Engine> GetAllEngines() const;

    virtual String GetPoolName(const UID& id) const;
};

}
