/*
 * Plays a user who makes random edits in a local database while other work may go on. Edit seeds
 * the generator and chooses one kind of edit; most of these take a stored object with Pick, change
 * it and pass it to Write, which marks, stores and announces it. EditDocument goes through the
 * storage's UpdateFromEditor instead. Both ways end by noting in edits_ the last text written to a
 * field, under the object's name and the field's number, and do so only after the store has
 * succeeded.
 */
#include "testing/random_user.h"

#include <algorithm>
#include <chrono>
#include <thread>

#include "rollouts.pb.h"
#include "syncer/core/base/id.h"
#include "syncer/core/base/order.h"
#include "syncer/core/base/timestamp.h"

namespace syncer::testing {
namespace {

using google::protobuf::FieldDescriptor;

constexpr int kIdField = 1;
constexpr int kFirstClientField = 200;  // the service never sees these

// The field is found by name because Object is the general message type; each object written must
// have a repeated int32 field "dirty".
void MarkDirty(int field, Object* object) {
  object->GetReflection()->AddInt32(object, object->GetDescriptor()->FindFieldByName("dirty"),
                                    field);
}

std::string GetString(const Object& object, const std::string& name) {
  return object.GetReflection()->GetString(object, object.GetDescriptor()->FindFieldByName(name));
}

}  // namespace

// Gives a name that survives a change of id. An object made here first has its temporary id as its
// id; when it later has another id and carries the first in temp_id, the name is still the same.
// Cells are named by their row and column.
std::string RandomUser::NameOf(const Object& object) {
  const std::string id = GetString(object, "id");
  if (ID::IsCellSectionId(id)) return "s:" + ID::GetRowId(id) + ";" + ID::GetColId(id);
  const std::string temp_id = GetString(object, "temp_id");
  return temp_id.empty() ? id : temp_id;
}

// Clears every other field in a copy and prints the rest, so a field that is not set gives an
// empty text.
std::string RandomUser::FieldText(const Object& object, int field) {
  const std::unique_ptr<Object> part(object.New());
  part->CopyFrom(object);
  std::vector<const FieldDescriptor*> fields;
  object.GetReflection()->ListFields(object, &fields);
  for (const FieldDescriptor* other : fields) {
    if (other->number() != field) part->GetReflection()->ClearField(part.get(), other);
  }
  return part->ShortDebugString();
}

void RandomUser::Edit(unsigned seed) {
  // Seeding anew for each edit makes its draws depend on the seed alone, not on how many draws
  // earlier edits took.
  random_.seed(seed);
  ++step_;
  // NewId's count starts again, so ids of one kind from two edits differ through the text and root
  // before the count.
  ids_ = 0;
  // Ten of the twenty numbers fall to the default, so half of the edits are to documents.
  switch (Draw(20)) {
    case 0:
      return AddDocument();
    case 1:
    case 2:
      return EditThread();
    case 3:
    case 4:
    case 5:
      return SendMessage();
    case 6:
    case 7:
      return EditMessage();
    case 8:
      return FileThread();
    case 9:
      return EditFolderObject();
    default:
      return EditDocument();
  }
}

void RandomUser::Write(const std::vector<Change>& changes) {
  // What the handler read may be out of date by now.
  if (Draw(4) == 0) std::this_thread::sleep_for(std::chrono::microseconds(Draw(2000)));
  std::vector<const Object*> objects;
  for (const Change& change : changes) {
    // A new object is marked as a whole.
    for (const int field : change.is_new ? std::vector<int>{kIdField} : change.fields) {
      // A new object gets just the id's number here, although the second loop still notes the
      // fields listed in its change.
      MarkDirty(field, change.object);
    }
    objects.push_back(change.object);
  }
  Changes written(Changes::kLocalStep);
  // Returning here also keeps edits_ as it was, so a failed write is not taken for an edit that
  // was made.
  if (!(*db_)->Write(objects, &written)) return;  // the disk failed, and the user is told
  host_->ApplyChanges(written);
  for (const Change& change : changes) {
    for (const int field : change.fields) {
      // Such a field is still marked and stored, just not noted.
      if (field >= kFirstClientField) continue;
      edits_[{NameOf(*change.object), field}] = FieldText(*change.object, field);
    }
  }
}

// With a root the id is "temp:", the kind's letter, ":", the root, a text, "." and a count.
// EditDocument relies on this layout to find the root again.
std::string RandomUser::NewId(proto::id::Type type, const std::string& root) {
  std::string id = std::string("temp:") + ID::CharFromType(type);
  if (!root.empty()) id += ":" + root;
  id += Text() + "." + std::to_string(++ids_);
  made_.insert(id);
  return id;
}

// For an object made here, half of the calls give its first, temporary id even if it has another
// by now, so that references by the old id are tried too.
std::string RandomUser::KnownId(const Object& object) {
  const std::string name = NameOf(object);
  return made_.count(name) > 0 && Draw(2) == 0 ? name : GetString(object, "id");
}

// Returns false and leaves *object as it was where nothing is stored, which FileThread relies on.
// The nested draw favours the first names in the map: of four objects, an even draw takes the
// first 25 times in 48 and the last once in 16. Kind must be the message class that belongs to
// type.
template <typename Kind>
bool RandomUser::Pick(proto::id::Type type, Kind* object) {
  std::map<std::string, Kind> objects;
  (*db_)->storage()->ReadType(type, [&](const leveldb::Slice& id, const Object& stored) {
    const auto [object, is_new] = objects.try_emplace(NameOf(stored));
    // An object may be stored under both its temporary and its later id. It counts once, and the
    // copy under the later id wins in whichever order the two are read.
    if (is_new || !ID::IsTempId(id)) object->second = static_cast<const Kind&>(stored);
  });
  if (objects.empty()) return false;
  // Most edits go to the same few, as in life.
  *object = std::next(objects.begin(), Draw(Draw(static_cast<int>(objects.size())) + 1))->second;
  return true;
}

// The thread gets its id first, since the document and the member copy it, and all three go into
// one Write. Fields such as thread_id are stored but not noted in edits_, as the changes do not
// list them.
void RandomUser::AddDocument() {
  // Few, so that some documents' ids begin alike.
  const std::string root = ID::FifteenBitsToString(Draw(8));
  Thread thread;
  thread.set_id(NewId(proto::id::THREAD, root));
  thread.set_author_id(db_->user_id);
  thread.set_inbox_position(timestamp());
  thread.set_personal(Draw(2) == 0);
  thread.mutable_inbox_record()->set_effective_title("Untitled");
  Document document;
  document.set_id(NewId(proto::id::DOCUMENT));
  document.set_thread_id(thread.id());
  document.set_root_id(thread.id());
  document.set_title(Text());
  thread.set_document_id(document.id());
  ThreadMember member;
  member.set_id(NewId(proto::id::THREAD_MEMBER));
  member.set_thread_id(thread.id());
  member.set_root_id(thread.id());
  member.set_user_id(db_->user_id);
  Write({{&thread, {Thread::kPersonalFieldNumber}, true},
         {&document, {Document::kTitleFieldNumber}, true},
         {&member, {ThreadMember::kUserIdFieldNumber}, true}});
}

void RandomUser::EditThread() {
  Thread thread;
  if (!Pick(proto::id::THREAD, &thread)) return;
  if (Draw(4) == 0) {
    // Flips the flag, so a deleted thread that is picked again comes back.
    thread.set_deleted(!thread.deleted());
    return Write({{&thread, {Thread::kDeletedFieldNumber}}});
  }
  thread.set_title(Text());
  thread.mutable_inbox_record()->set_effective_title(Text());
  Write({{&thread, {Thread::kTitleFieldNumber, Thread::kInboxRecordFieldNumber}}});
}

void RandomUser::SendMessage() {
  Thread thread;
  if (!Pick(proto::id::THREAD, &thread)) return;
  syncer::Message message;
  message.set_id(NewId(proto::id::MESSAGE));
  message.set_thread_id(KnownId(thread));
  // Copied rather than asked of KnownId again, which might give the thread's other id.
  message.set_root_id(message.thread_id());
  message.set_author_id(db_->user_id);
  message.set_created_usec(timestamp());
  message.set_text(Text());
  thread.set_sending_messages(true);
  Write({{&message, {syncer::Message::kTextFieldNumber}, true},
         {&thread, {Thread::kSendingMessagesFieldNumber}}});
}

void RandomUser::EditMessage() {
  syncer::Message message;
  if (!Pick(proto::id::MESSAGE, &message)) return;
  if (Draw(3) == 0) {
    message.set_deleted(true);
    return Write({{&message, {syncer::Message::kDeletedFieldNumber}}});
  }
  message.set_text(Text());
  Write({{&message, {syncer::Message::kTextFieldNumber}}});
}

void RandomUser::FileThread() {
  Thread thread;
  if (!Pick(proto::id::THREAD, &thread)) return;
  Folder folder;
  // Pick has to run before the draw: even when a new folder is made, the one it found is needed as
  // the parent.
  const bool is_new = !Pick(proto::id::FOLDER, &folder) || Draw(3) == 0;
  if (is_new) {
    // Taken before Clear wipes the folder. Where no folder was found, the id is empty and the new
    // folder gets no parent.
    const std::string parent_id = folder.id().empty() ? "" : KnownId(folder);
    folder.Clear();
    folder.set_id(NewId(proto::id::FOLDER));
    folder.set_parent_id(parent_id);
  }
  folder.set_title(Text());
  FolderObject entry;
  entry.set_id(NewId(proto::id::FOLDER_OBJECT));
  entry.set_folder_id(KnownId(folder));
  entry.set_root_id(entry.folder_id());
  entry.set_object_id(KnownId(thread));
  entry.set_position(Text());
  Write({{&folder, {Folder::kTitleFieldNumber}, is_new},
         {&entry, {FolderObject::kPositionFieldNumber}, true}});
}

void RandomUser::EditFolderObject() {
  FolderObject entry;
  if (!Pick(proto::id::FOLDER_OBJECT, &entry)) return;
  if (Draw(3) == 0) {
    entry.set_deleted(true);
    entry.clear_position();
  } else {
    entry.set_position(Text());
  }
  // Both fields are listed in either case, so deleting also notes the position as an empty text.
  Write({{&entry, {FolderObject::kPositionFieldNumber, FolderObject::kDeletedFieldNumber}}});
}

void RandomUser::EditDocument() {
  Document document;
  Thread thread;
  if (!Pick(proto::id::DOCUMENT, &document) ||
      !(*db_)->LoadObject(document.thread_id(), &thread, true)) {
    return;
  }
  // The whole list goes to UpdateFromEditor, whereas sections below holds just those that could be
  // loaded.
  const std::vector<std::string> section_ids = db_->Ids("Section/" + document.id());
  std::vector<Section> sections;
  for (const std::string& id : section_ids) {
    Section section;
    if ((*db_)->LoadObject(id, &section, true)) sections.push_back(section);
  }
  // In a temporary thread id, "temp:", the letter and ":" take 5 + 1 + 1 = 7 characters, and the
  // root's three follow. In another id, its first three characters serve as the root.
  const std::string root = thread.id().substr(ID::IsTempId(thread.id()) ? 7 : 0, 3);
  DocumentData edit;
  switch (Draw(8)) {
    case 0:
    case 1:
      AddSection(sections, root, &edit);
      break;
    case 2:
      AddTable(root, &edit);
      break;
    case 3:
    case 4:
    case 5:
      EditCell(sections, &edit);
      break;
    default:
      if (sections.empty()) return;
      const Section& section = sections[Draw(static_cast<int>(sections.size()))];
      Section* const edited = edit.add_sections();
      edited->set_id(section.id());
      // The editor may not have seen the newest version.
      edited->set_sequence(std::max<int64_t>(0, section.sequence() - Draw(2)));
      edited->mutable_content()->mutable_text()->set_text(Text());
      if (Draw(4) == 0) edited->set_position(Text());
      if (Draw(8) == 0) edited->set_deleted(true);
      break;
  }
  // EditCell adds nothing when the document has no row or no column.
  if (edit.sections().empty()) return;

  proto::rollouts::RolloutState rollouts;
  rollouts.set_syncer_position_path_update(true);
  Changes written(Changes::kLocalStep);
  if (!(*db_)->storage()->UpdateFromEditor(KnownId(thread), KnownId(document), edit, &written,
                                           section_ids, rollouts)) {
    return;
  }
  host_->ApplyChanges(written);
  for (const Section& section : edit.sections()) {
    for (const int field : {Section::kContentFieldNumber, Section::kPositionFieldNumber,
                            Section::kDeletedFieldNumber}) {
      const std::string text = FieldText(section, field);
      // The edit holds just what was changed. Noting an empty text for an unset field would wipe
      // out what an earlier edit wrote there.
      if (!text.empty()) edits_[{NameOf(section), field}] = text;
    }
  }
}

// A paragraph, alone or within another section.
void RandomUser::AddSection(const std::vector<Section>& sections, const std::string& root,
                            DocumentData* edit) {
  Section* const section = edit->add_sections();
  section->set_id(NewId(proto::id::SECTION, root));
  section->set_position(Text());
  section->mutable_content()->mutable_text()->set_text(Text());
  // Once there are sections, one new paragraph in three goes into one of them, which may be of any
  // type.
  if (sections.empty() || Draw(3) > 0) return;
  const std::string& parent_id = sections[Draw(static_cast<int>(sections.size()))].id();
  section->mutable_parents()->add_ids(parent_id);
  section->mutable_parents()->set_container_id(parent_id);
}

// Two rows and two columns; one cell is filled.
void RandomUser::AddTable(const std::string& root, DocumentData* edit) {
  for (const auto type :
       {proto::section::Section::TABLE_ROW_TYPE, proto::section::Section::TABLE_COL_TYPE}) {
    for (int i = 0; i < 2; ++i) {
      Section* const section = edit->add_sections();
      section->set_id(NewId(proto::id::SECTION, root));
      section->set_type(type);
      section->set_position(Text() + std::to_string(i));
    }
  }
  // The vector is a copy of the four new sections, needed because EditCell adds to the same edit
  // while it still uses their ids.
  EditCell({edit->sections().begin(), edit->sections().end()}, edit);
}

// Fills one cell where a random row and column meet, whether or not it exists already.
void RandomUser::EditCell(const std::vector<Section>& sections, DocumentData* edit) {
  std::vector<std::string> rows;
  std::vector<std::string> columns;
  for (const Section& section : sections) {
    if (section.type() == proto::section::Section::TABLE_ROW_TYPE) rows.push_back(section.id());
    if (section.type() == proto::section::Section::TABLE_COL_TYPE) columns.push_back(section.id());
  }
  if (rows.empty() || columns.empty()) return;
  const std::string& row = rows[Draw(static_cast<int>(rows.size()))];
  const std::string& column = columns[Draw(static_cast<int>(columns.size()))];
  Section* const cell = edit->add_sections();
  // Built from the row and column instead of by NewId, so that editing the same pair again gives
  // the same id.
  cell->set_id("temp:s:" + row + ";" + column);
  // The row comes before the column, as in the id.
  cell->mutable_parents()->add_ids(row);
  cell->mutable_parents()->add_ids(column);
  cell->mutable_content()->mutable_text()->set_text(Text());
}

}  // namespace syncer::testing
