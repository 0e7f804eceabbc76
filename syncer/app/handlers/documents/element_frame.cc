/*
 * Builds the HTML page and the content security policy of an element's frame from the request and
 * the element's manifest. Both are templates with names such as $BASE_HREF in them, which Expand
 * replaces from a map. Free text for the page passes through Attribute on its way into that map,
 * and each source for the policy passes through JoinSources, so a new placeholder needs the same
 * treatment. The two results are made independently of each other and nothing is kept between
 * calls.
 */
#include "syncer/app/handlers/documents/element_frame.h"

#include <algorithm>
#include <map>
#include <string_view>
#include <vector>

#include "syncer/core/base/log.h"

namespace syncer {
namespace {

using Request = proto::handlers::GetElementFrame::Request;
using Texts = google::protobuf::RepeatedPtrField<std::string>;

// The ancillary script comes before the main one, and plain script tags run in the order of the
// page.
constexpr std::string_view kControllerFrame =
    "<!doctype html><html><body class='$BODY_CLASS'>"
    "<script src='$ELEMENTS_ANCILLARY_JS_URL' data-api-ancillary='1'></script>"
    "<script src='$ELEMENTS_JS_URL' data-api='1'></script></body></html>";

// The base comes before the links, since the manifest's file names are relative and resolve
// against it. All attributes that take a value are in single quotes, which is what Attribute
// relies on. $CSS_FILES and $JS_PRELOADS stand for whole tags and may be empty.
constexpr std::string_view kViewFrame =
    "<!doctype html><html><head><base href='$BASE_HREF'>"
    "<link rel='stylesheet' href='$ELEMENTS_CSS_URL' data-api='1'>$CSS_FILES$JS_PRELOADS</head>"
    "<body class='$BODY_CLASS'>"
    "<div id='vorn-element-root' data-config-params='$CONFIG_PARAMS'></div>"
    "<div id='vorn-container'></div></body></html>";

// What isn't listed falls back to default-src and is refused, except for form-action, which has no
// such fallback and so is named here. The frame-src and child-src directives have no base domains,
// so their values may not be empty and go through OrNone.
constexpr std::string_view kPolicy =
    "default-src 'none'; "
    "connect-src $BASE_DOMAINS $CONNECT_SRC; "
    "font-src $BASE_DOMAINS $FONT_SRC; "
    "frame-src $FRAME_SRC; "
    "img-src $BASE_DOMAINS data: blob: $IMG_SRC; "
    "media-src $BASE_DOMAINS blob: $MEDIA_SRC; "
    "script-src $BASE_DOMAINS $SCRIPT_SRC; "
    "child-src $WORKER_SRC; "
    "style-src $BASE_DOMAINS 'unsafe-inline' $STYLE_SRC; "
    "form-action 'none';";

// In one pass over the template, so that no value is taken for a placeholder.
std::string Expand(std::string_view text, const std::map<std::string_view, std::string>& values) {
  std::string expanded;
  // Each round copies the text before the '$', adds the value and cuts both off the template, so
  // the next search sees only template text. A name that the map doesn't have makes at() fail.
  for (size_t at = text.find('$'); at != std::string_view::npos; at = text.find('$')) {
    // The name keeps its '$', as in the keys of the map, and ends at the first other character: in
    // "$CSS_FILES$JS_PRELOADS" that is the second '$'. Some character must follow each
    // placeholder, because without one the end would be npos, which remove_prefix can't take.
    const size_t end = text.find_first_not_of("ABCDEFGHIJKLMNOPQRSTUVWXYZ_", at + 1);
    expanded.append(text.substr(0, at)).append(values.at(text.substr(at, end - at)));
    text.remove_prefix(end);
  }
  return expanded.append(text);
}

// The page ---------------------------------------------------------------------------------------

// For an attribute in single quotes, which nothing else can end.
std::string Attribute(const std::string& value) {
  std::string escaped;
  // Turns "d'" into "d&#39;". Other characters, '<' and '&' among them, stay as they are, so a
  // character reference in the value is still decoded by the browser.
  for (const char c : value) escaped += c == '\'' ? "&#39;" : std::string_view(&c, 1);
  return escaped;
}

// "more.js" becomes "more.js?ver=V", and "api.js?a=1" becomes "api.js?a=1&ver=V".
std::string AppendUrlParameter(const std::string& url, const std::string& parameter) {
  return url + (url.find('?') == std::string::npos ? "?" : "&") + parameter;
}

// The codes are in order of preference, and each is tried in full before the next: first as it
// stands, then by its first two characters. With files for "de" and "en", the codes "en-GB" and
// "de" give the English file, although only "de" matches exactly.
std::string SelectLocalizedScript(const std::string& default_file, const Texts& language_codes,
                                  const std::map<std::string, std::string>& files_by_language) {
  for (const std::string& code : language_codes) {
    if (files_by_language.contains(code)) return files_by_language.at(code);
    // The prefix of an empty code would be empty and match every language, and "z" would match any
    // that begins with it.
    if (code.size() < 2) continue;
    for (const auto& [language, file] : files_by_language) {
      // The map is sorted, so "zh-HK" gets "zh-CN" before "zh-TW", in whatever order the manifest
      // lists them.
      if (language.starts_with(code.substr(0, 2))) return file;
    }
  }
  return default_file;
}

// One file for each of the manifest's scripts.
void CollectElementScripts(std::vector<std::string>* files, const Texts& language_codes,
                           const ElementResourceManifest& manifest) {
  constexpr size_t kSuffixSize = std::string_view(".js").size();
  for (const auto& script : manifest.js_files()) {
    // Localized files are tied to their script by its hash. With the hash "H" the prefix is
    // "dist/H-", and "dist/H-zh-TW.js" leaves 15 - 7 - 3 = 5 characters, the language "zh-TW".
    const std::string prefix = "dist/" + script.hash() + "-";
    std::map<std::string, std::string> files_by_language;
    for (const auto& localized : manifest.localized_js_files()) {
      const std::string& name = localized.name();
      // A name like "dist/H-.js" has no language. The check also keeps the unsigned subtraction
      // below from wrapping around.
      if (!name.starts_with(prefix) || name.size() <= prefix.size() + kSuffixSize) continue;
      files_by_language[name.substr(prefix.size(), name.size() - prefix.size() - kSuffixSize)] =
          name;
    }
    // Set after the loop, so that the script itself counts as the English one even if the manifest
    // has a "dist/H-en.js".
    files_by_language["en"] = script.name();
    files->push_back(SelectLocalizedScript(script.name(), language_codes, files_by_language));
  }
}

// The element's author serves its files from their own machine.
bool InDevelopment(const Request& request) { return !request.dev_base_href().empty(); }

// The address of a development machine is taken as it is. Otherwise the path has the manifest's
// sequence in it, as in "web/-/element/resource/<id>/7/", so the files of another manifest get
// other URLs. The slash at the end is needed: without it, relative names would replace the last
// part.
std::string ResourceBase(const Request& request, const ElementResourceManifest& manifest) {
  if (InDevelopment(request)) return request.dev_base_href();
  return request.base_href() + "/-/element/resource/" + request.element_config_id() + "/" +
         std::to_string(manifest.resources_sequence()) + "/";
}

// Keeps the manifest's order, on which it depends which of two equal rules wins.
std::string StyleSheets(const ElementResourceManifest& manifest) {
  std::string links;
  for (const auto& file : manifest.css_files())
    links += "<link rel='stylesheet' href='" + Attribute(file.name()) + "'>";
  return links;
}

// A preload fetches a file without running it, and the view page has no script tag for these.
std::string ScriptPreloads(const Request& request, const ElementResourceManifest& manifest) {
  std::vector<std::string> files;
  CollectElementScripts(&files, request.language_codes(), manifest);
  const char* const cross_origin = InDevelopment(request) ? "" : " crossorigin='anonymous'";
  std::string links;
  for (const std::string& file : files)
    links += "<link rel='preload' href='" + Attribute(file) + "' as='script'" + cross_origin + ">";
  return links;
}

// The policy -------------------------------------------------------------------------------------

// A semicolon begins a directive, a comma a policy, and a line end an HTTP header.
bool LeavesDirective(unsigned char c) { return c == ';' || c == ',' || c < 0x20 || c == 0x7F; }

// Each source with a space behind it.
template <typename Sources>
std::string JoinSources(const Sources& sources) {
  std::string joined;
  for (const std::string& source : sources) {
    // A source with such a character is left out whole. Cutting it would still allow something:
    // "a; object-src *" would leave "a".
    if (std::ranges::any_of(source, LeavesDirective)) {
      LOG(WARN) << "Left a source out of an element's policy: " << source;
    } else {
      joined += source + " ";
    }
  }
  return joined;
}

// Has to see the joined text, not the list: if the only source was "a, b", it has been left out
// and the directive must say 'none'. Browsers ignore 'none' beside other sources, so it is used
// only alone.
std::string OrNone(const std::string& sources) { return sources.empty() ? "'none'" : sources; }

// The sources that most directives share, for example "'self' cdn x r dev": the page's own origin,
// the CDN, the request's extra domains, the manifest's, and in development the author's machine.
std::vector<std::string> BaseDomains(const Request& request,
                                     const ElementResourceManifest& manifest) {
  std::vector<std::string> domains = {"'self'", request.cdn_base_url()};
  for (const Texts* more : {&request.extra_domains(), &manifest.resource_domains()})
    domains.insert(domains.end(), more->begin(), more->end());
  if (InDevelopment(request)) domains.push_back(request.dev_base_href());
  return domains;
}

// Only logs. The domains are still put into the policy.
void LogDeprecated(const char* kind, const Texts& domains, const Request& request) {
  for (const std::string& domain : domains) {
    LOG(ERROR) << "Deprecated " << kind << " domain '" << domain
               << "' in element config: " << request.element_config_id();
  }
}

}  // namespace

std::string ElementFrameHtml(const Request& request, const ElementResourceManifest& manifest,
                             const std::string& version) {
  const bool is_view = request.frame_type() == Request::VIEW_FRAME;
  // Only the page depends on the type of frame; ElementFramePolicy doesn't look at it.
  if (!is_view && request.frame_type() != Request::CONTROLLER_FRAME) return "";
  const auto api_url = [&](const std::string& url) {
    // The parameter is added first and the whole then escaped, so "u'" becomes "u&#39;?ver=V".
    return Attribute(AppendUrlParameter(url, "ver=" + version));
  };
  // One map serves both templates. A controller frame has no use for most of the values, and
  // Expand passes over those that its template doesn't name.
  return Expand(is_view ? kViewFrame : kControllerFrame,
                {
                    {"$BODY_CLASS", request.mobile() ? "mobile" : ""},
                    {"$ELEMENTS_CSS_URL", api_url(request.elements_css_url())},
                    {"$ELEMENTS_JS_URL", api_url(request.elements_js_url())},
                    {"$ELEMENTS_ANCILLARY_JS_URL", api_url(request.elements_ancillary_js_url())},
                    {"$BASE_HREF", Attribute(ResourceBase(request, manifest))},
                    {"$CSS_FILES", StyleSheets(manifest)},
                    {"$JS_PRELOADS", ScriptPreloads(request, manifest)},
                    {"$CONFIG_PARAMS", Attribute(manifest.serialized_config_params())},
                });
}

std::string ElementFramePolicy(const Request& request, const ElementResourceManifest& manifest) {
  LogDeprecated("resource", manifest.resource_domains(), request);
  LogDeprecated("frame_src", manifest.frame_src_domains(), request);
  const proto::elements::CspSources& sources = manifest.csp_sources();
  // The request's sources are filtered like the manifest's. In frame-src and img-src two lists are
  // joined, and OrNone is applied to the sum, since either list may be empty by itself.
  return Expand(kPolicy,
                {
                    {"$BASE_DOMAINS", JoinSources(BaseDomains(request, manifest))},
                    {"$CONNECT_SRC", JoinSources(sources.connect_srcs())},
                    {"$FONT_SRC", JoinSources(sources.font_srcs())},
                    {"$FRAME_SRC", OrNone(JoinSources(manifest.frame_src_domains()) +
                                          JoinSources(sources.frame_srcs()))},
                    {"$IMG_SRC", JoinSources(request.img_src()) + JoinSources(sources.img_srcs())},
                    {"$MEDIA_SRC", JoinSources(sources.media_srcs())},
                    {"$SCRIPT_SRC", JoinSources(sources.script_srcs())},
                    {"$STYLE_SRC", JoinSources(sources.style_srcs())},
                    {"$WORKER_SRC", OrNone(JoinSources(sources.worker_srcs()))},
                });
}

}  // namespace syncer
