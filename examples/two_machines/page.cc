/*
 * Turns what a user would do into requests over the web view, and the answers into plain values.
 * Reads go through Load, which sends LOAD_DATA; actions go through Call, which sends CALL_HANDLER
 * with the handler's own request packed inside as a string. Listed and FindObject then join the
 * ids of an answer's lists with its objects. Nothing is kept here between calls but the web view's
 * pointer; the state of an edited document lives in the caller's Editor.
 */
#include "examples/two_machines/page.h"

#include <algorithm>
#include <random>
#include <stdexcept>

#include "handlers.pb.h"

namespace {

namespace handlers = proto::handlers;
using proto::bridge::FromJs;
using syncer::LoadData;
using Screen = LoadData::Request::BulkLoad;

// An answer has its lists as ids, and each object once beside them.
const LoadData::Response::Index* FindList(const LoadData::Response& answer,
                                          const std::string& prefix) {
  // The first list whose name starts with the prefix wins, so a prefix should fit no more than one
  // list of the answer. The pointer leads into the answer, and is good only as long as that lives.
  for (const LoadData::Response::Index& list : answer.indexes()) {
    if (list.name().starts_with(prefix)) return &list;
  }
  return nullptr;
}

// A linear search by id. The reference leads into the given records, so a caller must copy what it
// wants to keep before their message goes.
template <typename Record>
const Record& FindObject(const google::protobuf::RepeatedPtrField<Record>& records,
                         const std::string& id) {
  const auto found = std::ranges::find(records, id, &Record::id);
  if (found == records.end()) throw std::runtime_error("the answer lacks " + id);
  return *found;
}

// Gives copies of the objects in the order of the list, not of the records: entries b, a over
// records a, b give b, a. A list that is missing throws, while one that is there but empty gives
// an empty vector.
template <typename Record>
std::vector<Record> Listed(const LoadData::Response& answer, const std::string& prefix,
                           const google::protobuf::RepeatedPtrField<Record>& records) {
  const LoadData::Response::Index* const list = FindList(answer, prefix);
  if (list == nullptr) throw std::runtime_error("the answer lacks the list " + prefix);
  std::vector<Record> listed;
  for (const auto& entry : list->entries())
    listed.push_back(FindObject(records, entry.object_id()));
  return listed;
}

// The editor names its sections itself.
std::string NewSectionId(const syncer::Document& document) {
  // Two random numbers stand one after the other, so that two sections hardly ever get the same
  // id.
  std::random_device random;
  return "temp:C:" + document.shard_chars() + std::to_string(random()) + std::to_string(random());
}

}  // namespace

LoadData::Response Page::Load(const LoadData::Request& request) {
  FromJs message;
  message.set_op(FromJs::LOAD_DATA);
  *message.mutable_load_data() = request;
  return web_view_->Ask(message).load_data();
}

LoadData::Response Page::LoadScreen(Screen::Type screen, const std::string& id) {
  LoadData::Request request;
  request.add_bulk_loads()->set_type(screen);
  request.mutable_bulk_loads(0)->set_arg0(id);
  return Load(request);
}

// A load may see the service's answer half stored. Then an update follows, and it is asked again.
LoadData::Response Page::LoadDocument(const std::string& thread_id) {
  LoadData::Response answer;
  web_view_->WaitUntil([&] {
    // Each try overwrites the answer, so what is returned is the one that met the condition. A
    // document without an id counts as not yet there.
    answer = LoadScreen(Screen::THREAD, thread_id);
    return !answer.objects().documents().empty() && answer.objects().documents(0).has_id();
  });
  return answer;
}

// Messages supplies the Request and Response types, and must belong to the handler that is passed:
// the compiler can't tell if the two don't match.
template <typename Messages>
typename Messages::Response Page::Call(handlers::Handler handler,
                                       const typename Messages::Request& request) {
  FromJs message;
  message.set_op(FromJs::CALL_HANDLER);
  message.mutable_call_handler()->set_handler(handler);
  request.SerializePartialToPbLiteString(message.mutable_call_handler()->mutable_request_pblite());
  const syncer::CallHandler::Response answer = web_view_->Ask(message).call_handler();
  typename Messages::Response response;
  // A refused call and a response that can't be parsed end alike, in an exception with the
  // handler's name. A caller that gets a response therefore needn't ask for success.
  if (!answer.success() || !response.ParsePartialFromPbLiteString(answer.response_pblite()))
    throw std::runtime_error(handlers::Handler_Name(handler) + " failed");
  return response;
}

std::vector<Page::InboxRow> Page::Inbox() {
  const LoadData::Response answer = LoadScreen(Screen::INBOX, "");
  std::vector<InboxRow> rows;
  for (const syncer::Thread& thread : Listed(answer, "Thread/all", answer.objects().threads()))
    rows.push_back({thread.id(), thread.inbox_record().effective_title()});
  return rows;
}

// Takes two trips: the handler gives only the ids of the matches, and one load then fetches all
// their objects. Without a match the load still goes out, with no ids, and the result is empty.
Lines Page::Search(const std::string& query) {
  handlers::SearchAutocomplete::Request search;
  search.set_query(query);
  search.set_kinds(syncer::autocomplete::DOCUMENT);
  const auto found = Call<handlers::SearchAutocomplete>(handlers::SEARCH_AUTOCOMPLETE, search);

  LoadData::Request request;
  for (const auto& result : found.results().results()) {
    for (const auto& entry : result.entries()) request.add_object_ids(entry.id());
  }
  const LoadData::Response answer = Load(request);
  Lines titles;
  // Walks the ids that were asked for, not the threads that came, so the titles keep the order of
  // the matches. An id without a thread throws.
  for (const std::string& id : request.object_ids())
    titles.push_back(FindObject(answer.objects().threads(), id).inbox_record().effective_title());
  return titles;
}

Page::Editor Page::CreateDocument(const std::string& title) {
  handlers::CreateDocument::Request request;
  request.set_title(title);
  const std::string thread_id =
      Call<handlers::CreateDocument>(handlers::CREATE_DOCUMENT, request).thread_id();
  // Index 0 is there, because LoadDocument returns only once it has seen a document with an id.
  return {thread_id, LoadDocument(thread_id).objects().documents(0)};
}

// Sends one new section for each call. The count in the editor goes up before the call, so no two
// paragraphs typed through the same Editor share a position, even if a call throws. Copies of an
// Editor count on separately and would hand out the same positions.
void Page::TypeParagraph(Editor* editor, const std::string& text) {
  handlers::UpdateFromEditor::Request request;
  request.set_thread_id(editor->thread_id);
  request.set_document_id(editor->document.id());
  syncer::Section* const section = request.mutable_document_data()->add_sections();
  section->set_id(NewSectionId(editor->document));
  // Positions sort as texts: "b", "bb", "bbb".
  section->set_position(std::string(++editor->paragraphs, 'b'));
  section->set_position_path(section->position());
  section->mutable_content()->mutable_text()->set_text(text);
  Call<handlers::UpdateFromEditor>(handlers::UPDATE_FROM_EDITOR, request);
}

Lines Page::Document(const std::string& thread_id) {
  LoadData::Response answer = LoadDocument(thread_id);
  if (FindList(answer, "Section/") == nullptr) {
    // The engine lists no sections until it knows that it has all of them.
    handlers::LoadObject::Request request;
    request.set_id(thread_id);
    request.set_stage(handlers::LoadObject::COMPLETE);
    // The response isn't needed, since a failure throws. The document is then loaded again, as the
    // answer at hand can't gain the list.
    Call<handlers::LoadObject>(handlers::LOAD_OBJECT, request);
    answer = LoadDocument(thread_id);
  }
  Lines lines = {answer.objects().documents(0).title()};
  // If the list is still missing after the second load, this throws.
  for (const syncer::Section& section : Listed(answer, "Section/", answer.objects().sections()))
    lines.push_back("- " + section.content().text().text());
  return lines;
}

void Page::SendMessage(const std::string& thread_id, const std::string& text) {
  handlers::SendMessage::Request request;
  request.mutable_message()->set_thread_id(thread_id);
  request.mutable_message()->set_text(text);
  Call<handlers::SendMessage>(handlers::SEND_MESSAGE, request);
}

// Each message costs one more load, for its author: a chat of three messages takes four loads.
Lines Page::Chat(const std::string& thread_id) {
  const LoadData::Response answer = LoadScreen(Screen::THREAD, thread_id);
  Lines lines;
  for (const syncer::Message& message : Listed(answer, "Message/", answer.objects().messages())) {
    LoadData::Request request;
    request.add_object_ids(message.author_id());
    // This must be a copy. The answer that holds the user is a temporary, gone at the end of this
    // statement.
    const syncer::User author = FindObject(Load(request).objects().users(), message.author_id());
    lines.push_back(author.first_name() + ": " + message.text());
  }
  return lines;
}

// A failed call throws, so false means that the engine itself has said so.
bool Page::HasUnsentEdits() {
  return Call<handlers::DatabaseIsDirty>(handlers::DATABASE_IS_DIRTY, {}).is_dirty();
}
