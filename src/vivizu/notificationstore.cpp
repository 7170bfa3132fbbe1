#include "notificationstore.h"

#include <plonix/damagedfile.h>
#include <zelk/calltrace.h>
#include <zelk/filestream.h>
#include <zelk/log.h>

#include "notification.h"

namespace plonix {

namespace {

Path StoreFile()
{
    return File::GetUserDir() / "Notifications.dat";
}

}

void NotificationStore::Load(Notifications& rules)
{
    _CallEntry here;

    InFile in(Path(), /*useAltFolders=*/false, /*bufferSize=*/-1, /*binaryString=*/true);
    in.ExceptionLevel(LogLevel::Debug); // a missing file is normal
    try {
        in.SetFilename(StoreFile(), /*useAltFolders=*/true);
    } catch (const Exception& e) {
        if (e.Error() == Err::NotFound)
            return;
        m_State = State::Unopened;
        throw;
    }

    in.ExceptionLevel(LogLevel::Error);
    try {
        unsigned int header = 0;
        unsigned int count = 0;
        in.Get(header);
        for (in.Get(count); count > 0; --count) {
            const auto rule = std::make_shared<Notification>();
            rule->Load(in);
            rules.push_back(rule);
        }
    } catch (const Exception&) {
        if (in.Filename() == StoreFile())
            m_State = State::Damaged;
        throw;
    }
    LogSystem("Loaded Notifications from: " + in.Filename());
}

void NotificationStore::Save(const Notifications& rules)
{
    _CallEntry here;

    const Path file = StoreFile();
    ProtectFile(file);
    ReplaceFile(
        file,
        [&](OutFile& out) {
            out.Put(0u); // a header that readers ignore
            out.Put(static_cast<unsigned int>(rules.size()));
            for (const auto& rule : rules)
                rule->Save(out);
        },
        /*binaryString=*/true);
    m_State = State::Intact;
    LogSystem("Saved Notifications to: " + file);
}

void NotificationStore::ProtectFile(const Path& file)
{
    if (m_State == State::Intact || !File::Exists(file))
        return;
    if (m_State == State::Damaged)
        return PreserveDamagedFile(file, "notification store");
    FileException::Throw(file, "NotificationStore", "Save", Err::NotOpened,
                         "The file is not replaced, because its rules could not be read");
}

}
