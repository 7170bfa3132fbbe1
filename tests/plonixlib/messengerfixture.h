#pragma once

#include <gmock/gmock.h>

#include <plonix/clientmessages.h>
#include <plonix/keys.h>
#include <plonix/plonixapp.h>

#include "messenger/transport/settings.h"
#include "rawpeer.h"
#include "support/application.h"
#include "support/files.h"
#include "support/print.h"
#include "support/sandbox.h"

namespace test {

using namespace plonix;
using namespace std::chrono_literals;
using plonix::Message; // GoogleTest has one too

/// Points the process's messengers at a private loopback port and key directory.
class MessengerFixture : public testing::Test {
protected:
    MessengerFixture()
    {
        std::filesystem::create_directories(m_Directory);
        File::SetAltPaths({m_Directory});
        PlonixApp::GetOptions().ClearAll();
        SetOption("ClientConnectTimeout", "600");

        m_Settings.commandLine = {{"127.0.0.1"}, static_cast<unsigned short>(m_Port), "127.0.0.1"};
        m_Settings.keepAlive = 1h;
        m_Settings.lostClient = 1h;
    }
    ~MessengerFixture() override { File::SetAltPaths(m_AltPaths); }

    static void SetOption(const String& key, const String& value)
    {
        PlonixApp::GetOptions().SetValue("Communication", key, value);
    }

    void WriteKey(const char* file, const std::string& key) const
    {
        Fill(m_Directory + "/" + file, key);
    }

    static std::shared_ptr<Message> Text(const std::string& text)
    {
        return RequestFailedMsg::Create(String(text));
    }

    /// Large enough that a few thousand fill all buffers between two programs.
    static std::string Padded(int number)
    {
        return std::to_string(number) + std::string(2000, '.');
    }

    static size_t TimesLogged(const std::string& text)
    {
        const std::string log = Logged();
        size_t count = 0;
        for (size_t at = log.find(text); at != log.npos; at = log.find(text, at + 1))
            ++count;
        return count;
    }

    const int m_Port = FreePort();
    const std::string m_Directory = Folder() + "/keys" + std::to_string(m_Port);
    const raw::Keys m_Keys;
    ConnectionSettings m_Settings;

private:
    const list<Path> m_AltPaths = File::GetAltPaths();
};

}
