#ifndef SYNCER_APP_HANDLERS_CHAT_COMMENTS_H_
#define SYNCER_APP_HANDLERS_CHAT_COMMENTS_H_

#include <string>

#include "syncer.pb.h"
#include "syncer/app/handlers/common/local_edit.h"

// A comment is a message on an annotation, a highlighted part of a document. Only the last comment
// of each shows in the thread, so it carries a flag; and the document counts the comments of each.
namespace syncer {

// Makes a new message, whose author is set, the annotation's last comment. Returns how many there
// were before. Pass a real id.
int AppendToAnnotation(LocalEdit* edit, const std::string& annotation_id, Message* message);

// Sets the count of the message's annotation to count + delta, where the thread's document is
// stored. Only a new comment, a delta of 1, gives a count to an annotation that has none.
void UpdateAnnotationMessageCount(LocalEdit* edit, const Thread& thread, const Message& message,
                                  int count, int delta);

// For a message that was committed as deleted: hands the flag on, counts anew, and commits.
[[nodiscard]] bool UpdateAnnotationAfterMessageRemoval(LocalEdit* edit, const Message& removed);

}  // namespace syncer

#endif  // SYNCER_APP_HANDLERS_CHAT_COMMENTS_H_
