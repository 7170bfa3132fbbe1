#pragma once

#include <optional>

#include <zelk/path.h>

/// The master's CURVE keys. Anyone who has the public key can control the farm, so neither key is
/// ever logged.
namespace plonix {
using namespace zelk;

inline constexpr const char* k_PublicKeyFile = "plonix_public.key";
inline constexpr const char* k_PrivateKeyFile = "plonix_private.key";

/// Each key is 40 characters of Z85.
struct KeyPair {
    String publicKey;
    String secretKey;
};

KeyPair GenerateKeyPair();
bool IsValidKey(const String& key);

/// Writes both key files; only the owner can read the private one. Throws a FileException.
void SaveKeyPair(const KeyPair& keys, const Path& directory);

/// Searches the current directory, the alternative directories, and the master's machine and user
/// directories, in this order. Returns an empty path if the file is in none of them.
Path FindKeyFile(const char* name);

/// Returns nothing if the file is missing or unreadable or does not start with a valid key.
std::optional<String> ReadKeyFile(const Path& file);

/// Derives the pair from the private key file. Returns nothing if neither file exists. Throws if
/// only the public key exists or the private key is unusable.
std::optional<KeyPair> LoadMasterKeys();

/// Saves a new pair in the master's machine directory or, failing that, its user directory.
KeyPair CreateMasterKeys();

}
