#pragma once

#include <fstream>

#include <plonix/modules.h>
#include <plonix/productevents.h>
#include <zelk/commandstring.h>
#include <zelk/file.h>

#include "plonixlib/testprocess.h"

/// Helpers for tests of the built-in job types.
namespace test {

/// Creates the file and its directory.
inline void WriteFile(const Path& path, std::string_view content)
{
    path.Branch().MakeDir();
    std::ofstream(path.c_str(), std::ios::binary) << content;
}

/// Gives the program an empty "Modules" directory for as long as it exists.
class ModulesDirectory {
public:
    ~ModulesDirectory() { File::s_AppDir = m_RealAppDir; }

    void Write(const String& name, std::string_view content) const
    {
        WriteFile(File::GetAppDir() / "Modules" / name, content);
    }

    /// Installs the default products, as a master without a product database does.
    void InstallProducts() const
    {
        InstallJobClasses();
        InstallDefaultProductsEvt().Trigger();
    }

private:
    const Path m_RealAppDir = std::exchange(File::s_AppDir, NewDirectory());
};

/// A fixture with the default products, and a directory whose name contains a space and a '%'.
class BuiltInJobs : public testing::Test {
protected:
    BuiltInJobs() { Reinstall(); }

    void Reinstall() const
    {
        ProductManager::ResetProducts();
        m_Modules.InstallProducts();
    }

    static UID TypeOf(const String& product)
    {
        UID type;
        EXPECT_TRUE(JobFactory::FindType(product, type)) << product;
        return type;
    }

    static std::shared_ptr<ProcessJob> UnitOf(const String& product, const OptionMap& values)
    {
        return std::static_pointer_cast<ProcessJob>(NewUnit(*NewJob(TypeOf(product), values)));
    }

    /// Returns the arguments that the renderer receives, separated by '|'.
    static String ArgumentsOf(ProcessJob& unit)
    {
        Path executable;
        const vector<String> arguments = SplitCommand(unit.CreateCommandLine(executable));
        EXPECT_EQ(arguments.at(0), executable);
        return JoinStrings(arguments, "|");
    }

    /// Runs a unit that must fail, and returns its error.
    static String ErrorOf(ProcessJob& unit)
    {
        const WorkReports reports(unit);
        EXPECT_EQ(unit.Execute(), JobStatus::Unsuccessful);
        return reports.Last(p_LastError);
    }

    static OptionMap Detect(const String& product, const char* changed, OptionMap values)
    {
        EXPECT_TRUE(JobFactory::AutoDetect(TypeOf(product), changed, values));
        return values;
    }

    Path Write(const String& name, std::string_view content = "") const
    {
        WriteFile(m_Directory / name, content);
        return m_Directory / name;
    }

    const ModulesDirectory m_Modules;
    const Path m_Directory = NewDirectory() + "/100%s done";
};

}
