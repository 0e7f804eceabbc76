#ifndef SYNCER_CORE_BASE_LOG_H_
#define SYNCER_CORE_BASE_LOG_H_

#include <cstdint>
#include <cstdlib>
#include <deque>
#include <memory>
#include <sstream>
#include <vector>

#include "syncer/core/base/mutex.h"

namespace google::protobuf {
template <typename Element>
class RepeatedPtrField;
}

namespace syncer {

class LogMessage;

// The process's log: keeps the newest 200 records and hands every record to each channel, in the
// order in which the channels were added. It is made at its first use and never destroyed.
class Log {
 public:
  // An output. It is called under the log's lock, so it must not wait for a thread that may log.
  class Channel {
   public:
    virtual ~Channel() = default;
    virtual void AddMessage(const LogMessage& message) = 0;
  };

  static Log* instance();

  void AddChannel(std::shared_ptr<Channel> channel);

  // Where no channel was added yet, one that writes to standard error is, and stays.
  void AddMessage(const LogMessage& message);

  // Appends the newest records, newest first, until out holds count of them; 0 asks for all.
  void GetRecentMessages(google::protobuf::RepeatedPtrField<LogMessage>* out, uint32_t count);

 private:
  Log() = default;

  Mutex mutex_;
  std::vector<std::shared_ptr<Channel>> channels_;
  std::deque<std::shared_ptr<LogMessage>> recent_;
};

// Writes "[file:line] message" to standard error.
class StderrLogChannel : public Log::Channel {
 public:
  void AddMessage(const LogMessage& message) override;
};

namespace internal {

// LogMessage::Level, without its header.
enum LogLevel { DATA = 0, INFO = 1, WARN = 2, ERROR = 3, LOCAL_DEBUG = 4 };

// A logging statement in progress.
class LogStream {
 public:
  LogStream(int32_t level, const char* file, int32_t line, const char* function)
      : level_(level), file_(file), line_(line), function_(function) {}

  template <typename Value>
  LogStream& operator<<(const Value& value) {
    stream_ << value;
    return *this;
  }

 private:
  friend class LogStreamLine;

  const int32_t level_;
  const char* const file_;
  const int32_t line_;
  const char* const function_;
  std::stringstream stream_;
};

// Assigning the finished stream to it ends the statement and makes the record.
class LogStreamLine {
 public:
  void operator=(const LogStream& stream);
};

}  // namespace internal
}  // namespace syncer

// LOG(WARN) << "SYNCER " << count << " objects left";
#define LOG(level)                                                                 \
  ::syncer::internal::LogStreamLine() =                                            \
      ::syncer::internal::LogStream(::syncer::internal::level, __FILE__, __LINE__, \
                                    static_cast<const char*>(__PRETTY_FUNCTION__))

// Ends the process, after a record that names the condition, where the condition is false.
#define CHECK(condition)                         \
  do {                                           \
    if (!(condition)) {                          \
      LOG(ERROR) << "CHECK failed: " #condition; \
      std::abort();                              \
    }                                            \
  } while (false)

#endif  // SYNCER_CORE_BASE_LOG_H_
