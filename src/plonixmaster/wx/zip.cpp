#include "wx/zip.h"

#include <algorithm>
#include <limits>
#include <memory>

#include <wx/mstream.h>
#include <wx/zipstrm.h>
#include <zelk/exception.h>

namespace plonix {
namespace {

using namespace zelk;

constexpr int k_CompressionLevel = 9;
constexpr size_t k_MaxCommentCharacters = 0xFFFF / 4; // the format allows 65535 bytes
constexpr size_t k_MaxEntrySize = std::numeric_limits<int>::max();

wxString ToComment(const std::string& text)
{
    const wxString decoded = wxString::FromUTF8(text);
    return (decoded.empty() ? wxString::From8BitData(text.data(), text.size()) : decoded)
        .Left(k_MaxCommentCharacters);
}

std::string ReadCurrentEntry(wxZipInputStream& zip)
{
    std::string contents;
    char chunk[16384];
    while (zip.IsOk() && contents.size() <= k_MaxEntrySize - sizeof chunk)
        contents.append(chunk, zip.Read(chunk, sizeof chunk).LastRead());

    // The end is reported only if the length and the checksum are right.
    if (zip.GetLastError() != wxSTREAM_EOF)
        Exception::Throw("Zip", "Unpack", Err::ReadFailed, "An entry of the archive is damaged");
    return contents;
}

}

std::string PackZip(const std::vector<ZipEntry>& entries, const std::string& comment)
{
    wxMemoryOutputStream memory;
    wxZipOutputStream zip(memory, k_CompressionLevel, wxConvUTF8);
    zip.SetComment(ToComment(comment));

    const auto add = [&](const ZipEntry& entry) {
        return zip.PutNextEntry(wxString::FromUTF8(entry.name))
            && zip.WriteAll(entry.contents.data(), entry.contents.size());
    };
    if (!std::ranges::all_of(entries, add) || !zip.Close())
        Exception::Throw("Zip", "Pack", Err::WriteFailed, "Could not compress the archive");

    std::string archive(memory.GetLength(), '\0');
    memory.CopyTo(archive.data(), archive.size());
    return archive;
}

std::optional<std::string> UnpackZipEntry(const std::string& archive, const std::string& name)
{
    wxMemoryInputStream memory(archive.data(), archive.size());
    wxZipInputStream zip(memory, wxConvUTF8);
    while (const std::unique_ptr<wxZipEntry> entry{zip.GetNextEntry()}) {
        if (entry->GetInternalName() == wxString::FromUTF8(name))
            return ReadCurrentEntry(zip);
    }

    if (!zip.Eof())
        Exception::Throw("Zip", "Unpack", Err::ReadFailed, "The archive is damaged");
    return std::nullopt;
}

std::string ZipComment(const std::string& archive)
{
    wxMemoryInputStream memory(archive.data(), archive.size());
    return wxZipInputStream(memory, wxConvUTF8).GetComment().utf8_string();
}

}
