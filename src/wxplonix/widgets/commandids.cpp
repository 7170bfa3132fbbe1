#include <wx/commandids.h>

#include <map>
#include <tuple>

namespace plonix {

int GetCommandId(const String& menuKind, const String& command, const String& item)
{
    constexpr int k_First = 30000;

    static auto& ids = *new std::map<std::tuple<String, String, String>, int>;
    const int next = k_First + static_cast<int>(ids.size());
    return ids.try_emplace({menuKind, command, item}, next).first->second;
}

}
