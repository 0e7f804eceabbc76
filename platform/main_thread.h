#ifndef PLATFORM_MAIN_THREAD_H_
#define PLATFORM_MAIN_THREAD_H_

namespace platform {

// Makes the calling thread the one that runs the user interface.
void MarkMainThread();

// False on every thread that wasn't marked.
bool OnMainThread();

}  // namespace platform

#endif  // PLATFORM_MAIN_THREAD_H_
