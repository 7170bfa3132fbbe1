#include "threads/atthreadend.h"

#include <pthread.h>

#include <system_error>
#include <utility>

namespace zelk {
namespace {

struct ThreadEndCall {
    void (*function)(void*);
    void* data;
    ThreadEndCall* next;
};

constinit thread_local ThreadEndCall* t_ThreadEndCalls = nullptr;

void RunThreadEndCalls(void*)
{
    // A callback may register another one.
    while (ThreadEndCall* call = t_ThreadEndCalls) {
        t_ThreadEndCalls = call->next;
        call->function(call->data);
        delete call;
    }
}

pthread_key_t MakeThreadEndKey()
{
    pthread_key_t key;
    if (const int error = pthread_key_create(&key, RunThreadEndCalls))
        throw std::system_error(error, std::generic_category(), "pthread_key_create");
    return key;
}

}

void AtThreadEnd(void (*function)(void*), void* data)
{
    static const pthread_key_t key = MakeThreadEndKey();

    t_ThreadEndCalls = new ThreadEndCall{function, data, t_ThreadEndCalls};
    // A key's destructor runs only if the thread's value is not null.
    pthread_setspecific(key, &t_ThreadEndCalls);
}

}
