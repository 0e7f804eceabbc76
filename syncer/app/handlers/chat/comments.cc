/*
 * Keeps the flag on an annotation's last comment and the count in the document in step as comments
 * come and go. Both follow from the annotation's list of messages. A new comment copies the
 * annotation from the one before it, and removing the last one copies it back, so the creator and
 * other fields travel with the flag.
 */
#include "syncer/app/handlers/chat/comments.h"

#include <vector>

#include "syncer/core/store/list_names.h"

namespace syncer {
namespace {

// Oldest first, without the deleted ones.
std::vector<std::string> CommentIds(LocalEdit* edit, const std::string& annotation_id) {
  return edit->Ids(lists::kMessagesOfAnnotation + annotation_id);
}

}  // namespace

// The new message must not be in the list yet, or it would be taken for its own predecessor.
int AppendToAnnotation(LocalEdit* edit, const std::string& annotation_id, Message* message) {
  const std::vector<std::string> ids = CommentIds(edit, annotation_id);
  Message* const previous =
      ids.empty() ? nullptr : edit->Read<Message>(ids.back(), TempIds::kDontFollow);
  Message::Annotation* const annotation = message->mutable_annotation();
  if (previous == nullptr) {
    annotation->set_creator_user_id(message->author_id());
  } else {
    *annotation = previous->annotation();
    if (annotation->is_last_for_annotation()) {
      previous->mutable_annotation()->set_is_last_for_annotation(false);
      edit->Mark(previous, Message::kAnnotationFieldNumber);
    }
  }
  // Set after the copy, whose id may still be a temporary one.
  annotation->set_id(annotation_id);
  annotation->set_is_last_for_annotation(true);
  return static_cast<int>(ids.size());
}

void UpdateAnnotationMessageCount(LocalEdit* edit, const Thread& thread, const Message& message,
                                  int count, int delta) {
  Document* const document = edit->Read<Document>(thread.document_id());
  if (document == nullptr) return;
  const std::string annotation_id = edit->RealId(message.annotation().id());
  const auto set_count = [&](proto::threads::AnnotationMetadata* metadata, int message_count) {
    metadata->set_annotation_id(annotation_id);
    metadata->set_message_count(message_count);
    edit->Mark(document, Document::kAnnotationMetadatasFieldNumber);
  };
  proto::threads::AnnotationMetadatas* const all = document->mutable_annotation_metadatas();
  for (proto::threads::AnnotationMetadata& metadata : *all->mutable_metadatas()) {
    // Either side may hold a temporary id, so both are resolved first; the matching entry then
    // gets the real one.
    if (edit->RealId(metadata.annotation_id()) != annotation_id) continue;
    set_count(&metadata, count + delta);
    return;
  }
  if (delta == 1) set_count(all->add_metadatas(), 1);
}

bool UpdateAnnotationAfterMessageRemoval(LocalEdit* edit, const Message& removed) {
  const Thread* const thread = edit->Read<Thread>(removed.thread_id());
  if (thread == nullptr) return false;
  if (!removed.has_annotation()) return true;

  const std::vector<std::string> ids = CommentIds(edit, edit->RealId(removed.annotation().id()));
  if (!ids.empty()) {
    Message* const last = edit->Read<Message>(ids.back());
    if (last == nullptr) return false;
    // With comments a, b and c, removing c gives its annotation to b, while removing a leaves b's
    // own as it was.
    if (removed.annotation().is_last_for_annotation()) {
      *last->mutable_annotation() = removed.annotation();
    }
    last->mutable_annotation()->set_is_last_for_annotation(true);
    edit->Mark(last, Message::kAnnotationFieldNumber);
  }
  // The removed message has left the list, so the list's size is already the new count and the
  // delta is 0.
  UpdateAnnotationMessageCount(edit, *thread, removed, static_cast<int>(ids.size()), 0);
  return edit->Commit();
}

}  // namespace syncer
