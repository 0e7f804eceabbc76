#ifndef DESKTOP_WIN_APPLICATION_CRASH_H_
#define DESKTOP_WIN_APPLICATION_CRASH_H_

// Three ways to end the process, with which a host tries out its crash reporting. Any thread.
class Crash {
 public:
  // By SIGABRT, without a word in the log.
  [[noreturn]] static void Abort();
  // By SIGSEGV, as a bad memory access does.
  [[noreturn]] static void Segfault();
  // As a failed check of the engine does: "CHECK failed: false" in the log, then SIGABRT.
  [[noreturn]] static void CheckFail();
};

#endif  // DESKTOP_WIN_APPLICATION_CRASH_H_
