#include "desktop/win/application/crash.h"

#include <signal.h>

#include <cstdlib>

#include "syncer/core/base/log.h"

void Crash::Abort() { std::abort(); }

void Crash::Segfault() {
  raise(SIGSEGV);

  // A real fault also ends a process whose handler returns, or that blocks or ignores the signal.
  signal(SIGSEGV, SIG_DFL);
  sigset_t fault;
  sigemptyset(&fault);
  sigaddset(&fault, SIGSEGV);
  pthread_sigmask(SIG_UNBLOCK, &fault, nullptr);
  raise(SIGSEGV);
  std::abort();
}

void Crash::CheckFail() { CHECK(false); }
