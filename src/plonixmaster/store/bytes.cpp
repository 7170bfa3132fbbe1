#include "store/bytes.h"

#include <zelk/filestream.h>

namespace plonix {

std::string ReadBytes(const Path& file)
{
    InFile in(file, /*useAltFolders=*/false, /*bufferSize=*/0);
    const int64 size = in.Size();
    if (size > std::numeric_limits<int>::max())
        FileException::Throw(file, "Database", "ReadBytes", Err::TooLarge, "The file is too large");

    std::string bytes(size, '\0');
    bytes.resize(in.Read(bytes.data(), static_cast<int>(size)));
    return bytes;
}

void ReplaceBytes(const Path& file, std::string_view bytes, int permissions)
{
    const auto write = [&](OutFile& out) {
        out.Write(bytes.data(), static_cast<int>(bytes.size()));
    };
    ReplaceFile(file, write, /*binaryString=*/true, permissions);
}

BytesReader::BytesReader(std::string_view bytes)
    : InStream(/*bufferSize=*/-1, /*binaryString=*/true),
      m_Block(const_cast<char*>(bytes.data()), static_cast<int>(bytes.size()))
{
    Attach(&m_Block);
}

}
