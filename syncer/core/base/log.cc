/*
 * Takes each record into a short history and then on to the output channels, all under one lock,
 * so both see records from different threads in the same order. LogStreamLine turns a finished
 * stream into a record, stamps it with timestamp() and gives it to the single Log.
 */
#include "syncer/core/base/log.h"

#include <iostream>
#include <string>
#include <utility>

#include "syncer.pb.h"
#include "syncer/core/base/timestamp.h"

namespace syncer {
namespace {

constexpr size_t kMaxRecent = 200;

}  // namespace

Log* Log::instance() {
  static Log* const log = new Log;
  return log;
}

void Log::AddChannel(std::shared_ptr<Channel> channel) {
  Lock lock(&mutex_);
  channels_.push_back(std::move(channel));
}

void Log::AddMessage(const LogMessage& message) {
  Lock lock(&mutex_);
  if (channels_.empty()) channels_.push_back(std::make_shared<StderrLogChannel>());
  recent_.push_front(std::make_shared<LogMessage>(message));
  while (recent_.size() > kMaxRecent) recent_.pop_back();
  // By index, as a channel may log or add a channel itself.
  for (size_t i = 0; i < channels_.size(); ++i) {
    // The copy keeps the channel alive and reachable if its AddMessage adds a channel and the
    // vector moves its elements.
    const std::shared_ptr<Channel> channel = channels_[i];
    channel->AddMessage(message);
  }
}

void Log::GetRecentMessages(google::protobuf::RepeatedPtrField<LogMessage>* out, uint32_t count) {
  Lock lock(&mutex_);
  const size_t wanted = count != 0 ? count : recent_.size();
  for (const std::shared_ptr<LogMessage>& message : recent_) {
    // What out already holds counts too: with two entries and a count of 3, one record is added.
    if (static_cast<size_t>(out->size()) >= wanted) break;
    out->Add()->CopyFrom(*message);
  }
}

void StderrLogChannel::AddMessage(const LogMessage& message) {
  // In one piece, so that what others write to standard error can't split the line.
  std::cerr << "[" + message.file() + ":" + std::to_string(message.line()) + "] " +
                   message.message() + "\n"
            << std::flush;
}

namespace internal {

// Assignment binds more loosely than the insertion operator, so the whole chain is in the stream
// by the time this runs.
void LogStreamLine::operator=(const LogStream& stream) {
  LogMessage message;
  message.set_level(static_cast<LogMessage::Level>(stream.level_));
  message.set_file(stream.file_);
  message.set_line(stream.line_);
  message.set_function(stream.function_);
  message.set_message(stream.stream_.str());
  message.set_time(timestamp());
  Log::instance()->AddMessage(message);
}

}  // namespace internal
}  // namespace syncer
