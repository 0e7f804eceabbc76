/*
 * Keeps one flag in each thread, so neither function needs a lock.
 */
#include "platform/main_thread.h"

namespace platform {
namespace {

thread_local bool is_main_thread = false;

}  // namespace

void MarkMainThread() { is_main_thread = true; }

bool OnMainThread() { return is_main_thread; }

}  // namespace platform
