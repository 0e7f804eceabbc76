// What any host might have. Where the engine has the same global name, the linker keeps one of the
// two without a word, and the minimal host hangs, aborts or prints nonsense.

#include <cstddef>
#include <cstdlib>
#include <functional>
#include <string>

class ThreadPool {
 public:
  explicit ThreadPool(size_t threads) : threads_(threads) {}
  ~ThreadPool() {}

  void Post(std::function<void()> task) {
    if (threads_ == 1) task();
  }

 private:
  size_t threads_;
};

std::string Base64Encode(const std::string&) { return "the host's own"; }

namespace {

const bool kGetsItsOwn = [] {
  std::string text;
  ThreadPool(1).Post([&] { text = Base64Encode(""); });
  if (text != "the host's own") std::abort();
  return true;
}();

}  // namespace
