#pragma once

#include <utility>

namespace zelk {

/// Owns a file descriptor and closes it on destruction or reassignment. Copying duplicates the
/// descriptor. Descriptor 0 is valid; -1 means none.
///
/// Not thread-safe.
class _AutoHandle {
public:
    explicit _AutoHandle(int descriptor = -1) : m_Descriptor(descriptor) {}
    _AutoHandle(const _AutoHandle& other);
    _AutoHandle(_AutoHandle&& other) noexcept : m_Descriptor(other.Release()) {}
    _AutoHandle& operator=(_AutoHandle other) noexcept
    {
        std::swap(m_Descriptor, other.m_Descriptor);
        return *this;
    }
    ~_AutoHandle() { Close(); }

    void Set(int descriptor);
    void Close();
    /// Transfers ownership of the descriptor to the caller.
    int Release() { return std::exchange(m_Descriptor, -1); }
    int Get() const { return m_Descriptor; }
    bool IsValid() const { return m_Descriptor >= 0; }
    explicit operator bool() const { return IsValid(); }

private:
    int m_Descriptor;
};

}
