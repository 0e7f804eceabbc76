#ifndef SYNCER_CORE_BASE_OBJECT_H_
#define SYNCER_CORE_BASE_OBJECT_H_

namespace google::protobuf {
class Message;
}

namespace syncer {

// A stored object of any kind. (syncer::Message is one of the kinds: what people write in a chat.)
using Object = google::protobuf::Message;

}  // namespace syncer

#endif  // SYNCER_CORE_BASE_OBJECT_H_
