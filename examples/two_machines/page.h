#ifndef EXAMPLES_TWO_MACHINES_PAGE_H_
#define EXAMPLES_TWO_MACHINES_PAGE_H_

#include <string>
#include <vector>

#include "examples/two_machines/web_view.h"

using Lines = std::vector<std::string>;

// Stands in for the user interface, which is JavaScript in a real client. All that it shows is a
// data load, and all that the user does a handler call. Where one fails, it throws.
class Page {
 public:
  explicit Page(WebView* web_view) : web_view_(web_view) {}

  // Documents and chats are both "threads". The newest is first.
  struct InboxRow {
    std::string thread_id;
    std::string title;
  };
  std::vector<InboxRow> Inbox();
  // The titles of the documents that match.
  Lines Search(const std::string& query);

  // A new document's ids are temporary ones, which go on working when the real ones have come.
  struct Editor {
    std::string thread_id;
    syncer::Document document;
    int paragraphs = 0;
  };
  Editor CreateDocument(const std::string& title);
  void TypeParagraph(Editor* editor, const std::string& text);
  // The title, then the paragraphs.
  Lines Document(const std::string& thread_id);

  void SendMessage(const std::string& thread_id, const std::string& text);
  Lines Chat(const std::string& thread_id);

  bool HasUnsentEdits();

 private:
  syncer::LoadData::Response Load(const syncer::LoadData::Request& request);
  syncer::LoadData::Response LoadScreen(syncer::LoadData::Request::BulkLoad::Type screen,
                                        const std::string& id);
  syncer::LoadData::Response LoadDocument(const std::string& thread_id);
  template <typename Messages>
  typename Messages::Response Call(proto::handlers::Handler handler,
                                   const typename Messages::Request& request);

  WebView* const web_view_;
};

#endif  // EXAMPLES_TWO_MACHINES_PAGE_H_
