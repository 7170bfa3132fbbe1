#pragma once

#include <signal.h>
#include <zelk/file.h>
#include <zelk/format.h>
#include <zelk/instream.h>
#include <zelk/process.h>

#include <filesystem>
#include <fstream>
#include <iterator>

#include "support/sandbox.h"

namespace test {

inline std::string ReadFile(const std::string& name)
{
    std::ifstream file(name);
    return std::string(std::istreambuf_iterator<char>(file), {});
}

/// Starts programs/sample.cpp and lets a test observe and control it.
class Sample {
public:
    /// `starter` is an optional wrapper command, such as `env TZ=UTC`.
    explicit Sample(const zelk::vector<zelk::String>& switches,
                    const zelk::vector<zelk::String>& starter = {})
    {
        static int runs = 0;
        m_LogFolder = Folder() + "/logs" + std::to_string(runs++);

        zelk::vector<zelk::String> command = starter;
        command.push_back(Program("sample"));
        command.insert(command.end(), switches.begin(), switches.end());
        command.insert(command.end(), {"-LogFolder", m_LogFolder});
        m_Process.Start(command);
        m_Output.Attach(m_Process.OutputPipe());
        m_Errors.Attach(m_Process.ErrorPipe());
    }
    ~Sample()
    {
        if (m_Process.IsRunning())
            m_Process.Kill();
    }

    unsigned long ID() const { return m_Process.ProcessID(); }
    void Send(int signal) { kill(static_cast<pid_t>(ID()), signal); }
    /// Returns the next line of standard output.
    zelk::String Line() { return m_Output.Line(); }

    /// Waits for the program to exit and returns its exit code.
    int Result()
    {
        m_Process.WaitFor();
        return m_Process.Result();
    }
    /// For tests that read standard error in their own way.
    zelk::Pipe& ErrorPipe() { return *m_Process.ErrorPipe(); }
    /// Reads standard error to end of file.
    std::string Errors()
    {
        std::string text;
        while (!m_Errors.EndOfFile())
            text += m_Errors.Line() + "\n";
        return text;
    }

    std::string Log() const { return ReadFile(m_LogFolder + "/History.log"); }
    /// The file that the program logs to until it has opened its log directory.
    zelk::Path StartupLogFile() const
    {
        return zelk::File::GetTempDir() / zelk::SFormat("Startup-%04lx.log", ID());
    }
    bool Has(const std::string& file) const
    {
        return std::filesystem::exists(m_LogFolder + "/" + file);
    }

private:
    std::string m_LogFolder;
    zelk::Process m_Process{zelk::Process::k_OutputPipe | zelk::Process::k_ErrorPipe};
    zelk::InStream m_Output;
    zelk::InStream m_Errors;
};

}
