#ifndef SYNCER_APP_HANDLERS_DOCUMENTS_ELEMENT_FRAME_H_
#define SYNCER_APP_HANDLERS_DOCUMENTS_ELEMENT_FRAME_H_

#include <string>

#include "handlers.pb.h"
#include "syncer.pb.h"

// The frame in which an embedded application ("element") runs. Its author wrote the manifest, so no
// text of it can end an attribute of the page, or add a directive to the policy.
namespace syncer {

// The page; empty for an unknown type of frame. The version goes into the URLs of the element API.
std::string ElementFrameHtml(const proto::handlers::GetElementFrame::Request& request,
                             const ElementResourceManifest& manifest, const std::string& version);

// The content security policy to load it with.
std::string ElementFramePolicy(const proto::handlers::GetElementFrame::Request& request,
                               const ElementResourceManifest& manifest);

}  // namespace syncer

#endif  // SYNCER_APP_HANDLERS_DOCUMENTS_ELEMENT_FRAME_H_
