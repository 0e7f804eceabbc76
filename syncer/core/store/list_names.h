#ifndef SYNCER_CORE_STORE_LIST_NAMES_H_
#define SYNCER_CORE_STORE_LIST_NAMES_H_

// The name of every list. They are on the disk and in the windows' requests, so none may change,
// and a name that nobody writes is no error but an empty list: take them from here. One that ends
// in "/" stands for a family, and the id of a list's owner follows it: kEntriesOfFolder +
// folder_id.
//
// types_lists.cc tells what each stored list holds, and in what order.
namespace syncer::lists {

// Threads by their place in the inbox, the newest first.
inline constexpr char kAllThreads[] = "Thread/all";
inline constexpr char kStarredThreads[] = "Thread/starred";
inline constexpr char kUnreadThreads[] = "Thread/unread";
inline constexpr char kPrivateThreads[] = "Thread/private";
inline constexpr char kChats[] = "Thread/messages/all";
inline constexpr char kUnreadChats[] = "Thread/messages/unread";
inline constexpr char kChannels[] = "Thread/channel/all";
inline constexpr char kHomepageThreads[] = "Thread/homepage";  // in none of the user's workgroups
inline constexpr char kThreadsOfWorkgroup[] = "Thread/workgroup/";
inline constexpr char kThreadsOfWorkgroupStem[] = "Thread/workgroup";  // how those begin

// Threads in other orders.
inline constexpr char kCreatedThreads[] = "Thread/created";  // documents that the user made
inline constexpr char kSharedThreads[] = "Thread/shared";    // with the user
inline constexpr char kChannelsByAffinity[] = "Thread/channel/affinity";

// What a thread holds.
inline constexpr char kSectionsOfDocument[] = "Section/";
inline constexpr char kChildrenOfSection[] = "Section/child/";
inline constexpr char kMessagesOfThread[] = "Message/";
inline constexpr char kTextMessagesOfThread[] = "Message/message/";
inline constexpr char kMessagesOfAnnotation[] = "Message/annotation/";
inline constexpr char kMembersOfThread[] = "ThreadMember/";
inline constexpr char kInvitedMembersOfThread[] = "InvitedThreadMember/";

// Folders, and their entries.
inline constexpr char kSharedRootFolders[] = "Folder/standard/shared";
inline constexpr char kFoldersByAffinity[] = "Folder/affinity";
inline constexpr char kEntriesOfFolder[] = "FolderObject/folder/";
inline constexpr char kEntriesForObject[] = "FolderObject/object/";  // wherever it is filed
inline constexpr char kMembersOfFolder[] = "FolderMember/";
inline constexpr char kInvitedMembersOfFolder[] = "InvitedFolderMember/";

// Workgroups, and their links to folders.
inline constexpr char kAllWorkgroups[] = "Workgroup/all";
inline constexpr char kJoinedWorkgroups[] = "Workgroup/joined";  // by the user's own member records
inline constexpr char kWorkgroupsOfFolder[] = "Workgroup/";      // never written, but moved
inline constexpr char kMembersOfWorkgroup[] = "WorkgroupMember/";
inline constexpr char kLinksOfFolder[] = "FolderWorkgroup/folder/";
inline constexpr char kLinksOfWorkgroup[] = "FolderWorkgroup/workgroup/";

// People.
inline constexpr char kContactsByAffinity[] = "Contact/affinity";
inline constexpr char kMembersOfCompany[] = "CompanyMember/";
inline constexpr char kDisabledMembersOfCompany[] = "CompanyMember/disabled/";
inline constexpr char kInvitedMembersOfCompany[] = "InvitedCompanyMember/";

// The rest of what is stored.
inline constexpr char kAllSignals[] = "Signal/all";
inline constexpr char kSignalsOfThread[] = "Signal/thread/";
inline constexpr char kOpenUserRequests[] = "UserRequest/all";
inline constexpr char kElementConfigs[] = "ElementConfig/all";

// In memory only: see local_indexes.h.
inline constexpr char kUnreadSignals[] = "Signal/unread";
inline constexpr char kRecentContacts[] = "Contact/recent";
inline constexpr char kSiteContacts[] = "Contact/site";
inline constexpr char kSiteInviteContacts[] = "Contact/siteInvite";
inline constexpr char kSharingContacts[] = "Contact/sharing";
inline constexpr char kAddressBookByAffinity[] = "AddressBookContact/affinity";
inline constexpr char kSiteAddressBook[] = "AddressBookContact/site";
inline constexpr char kInvitedAddressBook[] =
    "AddressBookContact/invited";  // loaded, but always empty

}  // namespace syncer::lists

#endif  // SYNCER_CORE_STORE_LIST_NAMES_H_
