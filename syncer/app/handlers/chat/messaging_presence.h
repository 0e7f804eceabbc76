#ifndef SYNCER_APP_HANDLERS_CHAT_MESSAGING_PRESENCE_H_
#define SYNCER_APP_HANDLERS_CHAT_MESSAGING_PRESENCE_H_

#include <cstdint>
#include <string>

#include "syncer/app/handlers/common/replica_reader.h"

namespace syncer {

// When the thread's newest message that the service has confirmed was made; 0 without one. Others
// show "is typing" until they have a newer message from the user than that. Pass a real id.
int64_t NewestPermanentMessageUsec(ReplicaReader* reader, const std::string& thread_id);

}  // namespace syncer

#endif  // SYNCER_APP_HANDLERS_CHAT_MESSAGING_PRESENCE_H_
