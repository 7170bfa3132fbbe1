#include <zelk/signal.h>

namespace zelk::ThreadPolicy {

CommonMutex<>& GlobalThreaded::GetMutex()
{
    static auto& mutex = *new CommonMutex<>;
    return mutex;
}

}
