#include <zelk/autohandle.h>

#include <fcntl.h>
#include <unistd.h>

#include <zelk/exception.h>

namespace zelk {

_AutoHandle::_AutoHandle(const _AutoHandle& other) : m_Descriptor(other.m_Descriptor)
{
    if (!other)
        return;
    m_Descriptor = fcntl(other.m_Descriptor, F_DUPFD_CLOEXEC, 0);
    if (!IsValid())
        Exception::Throw("AutoHandle", "operator=( const _AutoHandle & )", Err::NotCreated,
                         "DuplicateHandle failed to copy the source handle", k_LastOSError);
}

void _AutoHandle::Set(int descriptor)
{
    Close();
    m_Descriptor = descriptor;
}

void _AutoHandle::Close()
{
    if (IsValid())
        close(Release());
}

}
