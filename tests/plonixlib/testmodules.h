#pragma once

#include <fstream>

#include <plonix/modules.h>
#include <plonix/productevents.h>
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

}
