#include "sound.h"

#include <cmath>
#include <numbers>

#include <wx/log.h>
#include <wx/sound.h>

#include <zelk/buffer.h>

namespace plonix {
namespace {

/// Returns a chime of two notes in the format of a WAVE file.
std::string MakeChime()
{
    constexpr unsigned int samplesPerSecond = 11025;
    constexpr unsigned int samplesPerNote = samplesPerSecond / 3;
    constexpr double notes[] = {880, 659.26}; // Hz

    std::string samples;
    for (const double frequency : notes) {
        for (unsigned int i = 0; i < samplesPerNote; ++i) {
            const double seconds = static_cast<double>(i) / samplesPerSecond;
            const double volume = 100 * std::exp(-9 * seconds);
            const double wave = std::sin(2 * std::numbers::pi * frequency * seconds);
            samples += static_cast<char>(std::lround(128 + volume * wave));
        }
    }

    const auto number = [](unsigned int value, int bytes) {
        return std::string(reinterpret_cast<const char*>(&value), bytes);
    };
    const unsigned int size = samples.size();
    return "RIFF" + number(36 + size, 4) + "WAVE" // size of all that follows
        + "fmt " + number(16, 4) + number(1, 2) + number(1, 2) // PCM, one channel
        + number(samplesPerSecond, 4) + number(samplesPerSecond, 4) // and bytes per second
        + number(1, 2) + number(8, 2) // bytes and bits of a sample
        + "data" + number(size, 4) + samples;
}

std::string ReadSound(const Path& file)
{
    static const std::string s_Chime = MakeChime();
    if (file.Empty())
        return s_Chime;

    DynamicBuffer buffer;
    if (!SLoadFile(file, buffer))
        return {};
    return {reinterpret_cast<const char*>(buffer.Address()),
            static_cast<size_t>(buffer.Position())};
}

void Play(const std::string& data)
{
    const wxLogNull silent; // the toolkit would show a message
    wxSound sound;
    if (!data.empty() && sound.Create(data.size(), data.data()) && sound.IsOk())
        sound.Play(wxSOUND_ASYNC);
}

}

void PlaySoundFile(const Path& file, const WindowRef& window)
{
    CallInWindow(window, [data = ReadSound(file)] { Play(data); });
}

}
