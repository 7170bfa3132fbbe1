#include <plonix/keys.h>

#include <cstring>

#include <zmq.hpp>

#include <zelk/calltrace.h>
#include <zelk/filestream.h>
#include <zelk/log.h>

namespace plonix {
namespace {

constexpr int k_KeyLength = 40;
using KeyBuffer = char[k_KeyLength + 1];

/// The master's counterpart of one of this program's data directories.
Path MasterDirectory(const Path& own)
{
    return own.Empty() ? own : own.Branch() / "PlonixMaster";
}

void WriteKeyFile(const Path& file, const String& key, int permissions)
{
    ReplaceFile(file, [&](OutFile& out) { out.Put(key); }, /*binaryString=*/false, permissions);
}

String DerivePublicKey(const String& secretKey)
{
    KeyBuffer key;
    if (zmq_curve_public(key, secretKey.c_str()) != 0)
        throw zmq::error_t();
    return key;
}

void SaveNewKeys(const KeyPair& keys, const Path& directory)
{
    directory.MakeDir();
    SaveKeyPair(keys, directory);
    LogSystem("Created the Master's keys. Every other machine of the farm needs a copy of "
              + directory / k_PublicKeyFile);
}

}

KeyPair GenerateKeyPair()
{
    KeyBuffer publicKey;
    KeyBuffer secretKey;
    if (zmq_curve_keypair(publicKey, secretKey) != 0)
        throw zmq::error_t();
    return {publicKey, secretKey};
}

bool IsValidKey(const String& key)
{
    // The decoder indexes a table with each character, so the range is checked first.
    const auto printable = [](char c) { return c > ' ' && c <= '~'; };
    uint8_t decoded[k_KeyLength * 4 / 5];
    return key.Length() == k_KeyLength && std::ranges::all_of(key, printable)
        && zmq_z85_decode(decoded, key.c_str());
}

void SaveKeyPair(const KeyPair& keys, const Path& directory)
{
    // The private key comes first: a master cannot start with only the public one.
    WriteKeyFile(directory / k_PrivateKeyFile, keys.secretKey, 0600);
    WriteKeyFile(directory / k_PublicKeyFile, keys.publicKey, 0644);
}

Path FindKeyFile(const char* name)
{
    list<Path> directories = File::GetAltPaths();
    directories.push_front(".");
    directories.push_back(MasterDirectory(File::s_MachineDir));
    directories.push_back(MasterDirectory(File::s_UserDir));

    for (const Path& directory : directories) {
        if (!directory.Empty() && File::Exists(directory / name))
            return (directory / name).MakeAbsolute();
    }
    return {};
}

std::optional<String> ReadKeyFile(const Path& file)
{
    _CallEntry here;

    if (file.Empty())
        return std::nullopt;
    try {
        File in(file);
        in.ExceptionLevel(LogLevel::Debug);
        in.BeginUsing();
        unsigned char bytes[k_KeyLength];
        const int length = in.Read(bytes, k_KeyLength);
        const String key(reinterpret_cast<const char*>(bytes), std::max(length, 0));
        return IsValidKey(key) ? std::optional(key) : std::nullopt;
    } catch (const Exception&) {
        return std::nullopt;
    }
}

std::optional<KeyPair> LoadMasterKeys()
{
    const Path privateFile = FindKeyFile(k_PrivateKeyFile);
    if (const std::optional<String> secretKey = ReadKeyFile(privateFile))
        return KeyPair{DerivePublicKey(*secretKey), *secretKey};

    if (!privateFile.Empty())
        Exception::Throw("Keys", "LoadMasterKeys", Err::ReadFailed,
                         "The Master's private key is unreadable or invalid: " + privateFile);
    if (const Path publicFile = FindKeyFile(k_PublicKeyFile); !publicFile.Empty())
        Exception::Throw("Keys", "LoadMasterKeys", Err::NotFound,
                         "Found " + publicFile + " but no " + k_PrivateKeyFile
                             + ". A Master needs both files");
    return std::nullopt;
}

KeyPair CreateMasterKeys()
{
    const KeyPair keys = GenerateKeyPair();
    try {
        SaveNewKeys(keys, MasterDirectory(File::GetMachineDir()));
    } catch (const FileException&) {
        SaveNewKeys(keys, MasterDirectory(File::GetUserDir()));
    }
    return keys;
}

}
