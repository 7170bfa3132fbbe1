#include "system/erroroutput.h"

namespace zelk {

std::optional<String> ReadErrorsUntilExit(Process& process, std::chrono::seconds limit)
{
    const auto deadline = std::chrono::steady_clock::now() + limit;
    String errors;
    for (;;) {
        const auto left = deadline - std::chrono::steady_clock::now();
        if (left.count() <= 0)
            return std::nullopt;

        const Process::Activity activity = process.WaitForActivity(left);
        if (activity.error) {
            unsigned char buffer[1024];
            const int count = process.ErrorPipe()->Read(buffer, sizeof buffer);
            errors += std::string_view(reinterpret_cast<const char*>(buffer), count);
        } else if (activity.exited) {
            return errors;
        }
    }
}

}
