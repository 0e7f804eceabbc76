/*
 * Checks the calls about elements from the stored parcel to the finished text. The fixture pushes
 * an element's configuration, and each test then writes the manifest it needs straight into the
 * database. The tests of frames compare the page and the policy, in full or by telling parts, with
 * hostile or damaged manifests among them. The last two look at the files and at the debugging
 * report, with and without an application.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <re2/re2.h>

#include "syncer/core/store/keys.h"
#include "testing/files.h"
#include "testing/signed_in_user.h"

namespace syncer {
namespace {

using ::testing::HasSubstr;

class ElementsTest : public ::testing::Test, public testing::SignedInUser {
 protected:
  // Only the configuration is stored here. Until a test stores a manifest, a frame can't be made.
  ElementsTest() {
    ids["element"] = element_;
    Push("element_configs { id: $element }");
  }

  // Writes past the handlers, so the data may be damaged and the key may be one for a pending
  // parcel or for another id. The parcel itself names this element in any case.
  void StoreParcel(const std::string& key, const std::string& data) {
    Parcel parcel;
    parcel.set_type(Parcel::ELEMENT_RESOURCE_MANIFEST);
    parcel.set_key(element_);
    parcel.set_data(data);
    CHECK(engine.database.db->Put({}, key, parcel.SerializeAsString()).ok());
  }

  void StoreManifest(const std::string& manifest) { StoreParcel(key_, Binary(manifest)); }

  static std::string Binary(const std::string& manifest) {
    return testing::FromText<ElementResourceManifest>(manifest).SerializeAsString();
  }

  // With V for the version, which comes from the clock.
  calls::GetElementFrame::Response Frame(const std::string& request) {
    // Fails the test if the call fails, so failing calls are made with Call directly. The pattern
    // expects 16 digits; a version of another length would show up in the compared pages.
    auto frame = Call<calls::GetElementFrame>("element_config_id: $element " + request).value();
    RE2::GlobalReplace(frame.mutable_html(), "ver=[0-9]{16}", "ver=V");
    return frame;
  }

  // Has to be declared before key_, which is computed from it.
  const std::string element_ = testing::TestId(proto::id::ELEMENT_CONFIG, 1);
  const std::string key_ = ParcelKey(Parcel::ELEMENT_RESOURCE_MANIFEST, element_);
};

TEST_F(ElementsTest, TheControllerFrameLoadsTheApiAndByDefaultLittleIsAllowed) {
  StoreManifest("");
  // No type of frame is given, and the answer is the controller's page. One URL already has a
  // query and gets the version after "&", the other after "?".
  const auto frame = Frame(
      "elements_js_url: 'api.js?a=1' elements_ancillary_js_url: 'more.js' cdn_base_url: 'cdn'");
  EXPECT_EQ(frame.html(),
            "<!doctype html><html><body class=''>"
            "<script src='more.js?ver=V' data-api-ancillary='1'></script>"
            "<script src='api.js?a=1&ver=V' data-api='1'></script></body></html>");
  // The double spaces are expected: each source brings a space behind it, and the template has its
  // own between two lists. The directives without base domains say 'none'.
  EXPECT_EQ(frame.csp(),
            "default-src 'none'; connect-src 'self' cdn  ; font-src 'self' cdn  ; "
            "frame-src 'none'; img-src 'self' cdn  data: blob: ; media-src 'self' cdn  blob: ; "
            "script-src 'self' cdn  ; child-src 'none'; style-src 'self' cdn  'unsafe-inline' ; "
            "form-action 'none';");

  // Frame() hides the version, so the raw pages are compared here. They are equal only if both
  // calls got the same one.
  const std::string request = "element_config_id: $element";
  EXPECT_EQ(Call<calls::GetElementFrame>(request)->html(),
            Call<calls::GetElementFrame>(request)->html());
}

TEST_F(ElementsTest, TheViewFrameHasTheManifestsFilesAndSources) {
  // The parameters have double quotes, "<", "&" and ">" in them, all of which must reach the
  // attribute unchanged. The short source names show in the policy which list each came from.
  StoreManifest(R"(
      resources_sequence: 7 serialized_config_params: '{"a":"<&>"}'
      css_files { name: 'a.css' } css_files { name: 'b.css' } js_files { name: 'a.js' }
      resource_domains: 'r' frame_src_domains: 'old'
      csp_sources { connect_srcs: ['c1', 'c2'] font_srcs: 'fo' frame_srcs: 'fr' img_srcs: 'i2'
                    media_srcs: 'm' script_srcs: 'sc' style_srcs: 'st' worker_srcs: 'w' })");
  const std::string request = R"(
      frame_type: VIEW_FRAME mobile: true base_href: 'web' elements_css_url: 'api.css'
      cdn_base_url: 'cdn' extra_domains: 'x' img_src: 'i1')";
  const auto frame = Frame(request);
  EXPECT_EQ(frame.html(),
            "<!doctype html><html><head><base href='web/-/element/resource/" + element_ +
                "/7/'><link rel='stylesheet' href='api.css?ver=V' data-api='1'>"
                "<link rel='stylesheet' href='a.css'><link rel='stylesheet' href='b.css'>"
                "<link rel='preload' href='a.js' as='script' crossorigin='anonymous'></head>"
                "<body class='mobile'>"
                "<div id='vorn-element-root' data-config-params='{\"a\":\"<&>\"}'></div>"
                "<div id='vorn-container'></div></body></html>");
  // The base domains come in the order request, then manifest: "x" before "r". Likewise "i1" of
  // the request is before "i2" of the manifest, and the deprecated "old" is before "fr".
  EXPECT_EQ(frame.csp(),
            "default-src 'none'; connect-src 'self' cdn x r  c1 c2 ; "
            "font-src 'self' cdn x r  fo ; frame-src old fr ; "
            "img-src 'self' cdn x r  data: blob: i1 i2 ; media-src 'self' cdn x r  blob: m ; "
            "script-src 'self' cdn x r  sc ; child-src w ; "
            "style-src 'self' cdn x r  'unsafe-inline' st ; form-action 'none';");

  // A development address changes three things: it replaces the whole base, the preloads lose
  // their crossorigin attribute, and it becomes the last of the base domains.
  const auto in_development = Frame(request + " dev_base_href: 'dev'");
  EXPECT_THAT(in_development.html(), HasSubstr("<base href='dev'>"));
  EXPECT_THAT(in_development.html(), HasSubstr("href='a.js' as='script'>"));
  EXPECT_THAT(in_development.csp(), HasSubstr("script-src 'self' cdn x r dev  sc ;"));
}

TEST_F(ElementsTest, AScriptComesInTheFirstLanguageThatItHas) {
  // "dist/H-.js" has no language, and "dist/G-pt.js" belongs to another hash, so neither may be
  // chosen.
  StoreManifest(R"(
      js_files { name: 'main.js' hash: 'H' }
      localized_js_files { name: 'dist/H-de.js' } localized_js_files { name: 'dist/H-en.js' }
      localized_js_files { name: 'dist/H-zh-TW.js' } localized_js_files { name: 'dist/H-zh-CN.js' }
      localized_js_files { name: 'dist/H-.js' } localized_js_files { name: 'dist/G-pt.js' })");
  // "de-AT" falls back to "de". "pt" has no file for this script and gets the default. "en-GB"
  // gets main.js, which counts as English, before "de" is looked at. An empty code and "z" match
  // nothing. "zh-TW" matches exactly, while "zh-HK" takes the first "zh" in sorted order, "zh-CN".
  const std::pair<std::string, std::string> cases[] = {
      {"'de-AT'", "dist/H-de.js"},    {"'pt'", "main.js"},
      {"'en-GB', 'de'", "main.js"},   {"'pt', '', 'z', 'de'", "dist/H-de.js"},
      {"'zh-TW'", "dist/H-zh-TW.js"}, {"'zh-HK'", "dist/H-zh-CN.js"},
  };
  for (const auto& [codes, file] : cases) {
    EXPECT_THAT(Frame("frame_type: VIEW_FRAME language_codes: [" + codes + "]").html(),
                HasSubstr("'preload' href='" + file + "'"));
  }
}

TEST_F(ElementsTest, NoValueEndsItsAttributeOrIsTakenForAPlaceholder) {
  // Each value has a quote that would end its attribute. The style sheet also has the name of a
  // placeholder, which would turn into the parameters if Expand searched the values it puts in.
  StoreManifest(R"(serialized_config_params: "p'><script>" js_files { name: "j'" }
                   css_files { name: "c' $CONFIG_PARAMS" })");
  const std::string html =
      Frame(R"(frame_type: VIEW_FRAME dev_base_href: "d'" elements_css_url: "u'")").html();
  for (const char* attribute : {"='p&#39;><script>'", "='j&#39;'", "='c&#39; $CONFIG_PARAMS'",
                                "='d&#39;'", "='u&#39;?ver=V'"}) {
    EXPECT_THAT(html, HasSubstr(attribute));
  }
}

TEST_F(ElementsTest, NoSourceAddsADirective) {
  // In this text format '\n' is a line end and '\\0' a backslash and a zero. The semicolons, the
  // comma and the line end cost their sources their place; the backslash and "$FONT_SRC" mean
  // nothing special and stay as text.
  StoreManifest(R"(resource_domains: 'a; object-src *' frame_src_domains: 'a, b'
                   csp_sources { worker_srcs: 'a\nb' connect_srcs: ['\\0', 'a;', '$FONT_SRC'] })");
  const std::string policy = Frame("cdn_base_url: 'cdn'").csp();
  // Two of the directives lose their only source this way and must fall back to 'none', not to an
  // empty list.
  for (const char* directive : {"; connect-src 'self' cdn  \\0 $FONT_SRC ;", "; frame-src 'none';",
                                "; child-src 'none';"}) {
    EXPECT_THAT(policy, HasSubstr(directive));
  }
}

TEST_F(ElementsTest, AFrameNeedsItsConfigurationAndAWholeManifest) {
  const std::string request = "element_config_id: $element";
  EXPECT_FALSE(Call<calls::GetElementFrame>(request));
  // The sequence could still be read, but the stray byte at the end makes the manifest as a whole
  // invalid, and that is enough to refuse the frame.
  StoreParcel(key_, Binary("resources_sequence: 7") + "\xFF");
  EXPECT_FALSE(Call<calls::GetElementFrame>(request));
  // Now a manifest is stored under the thread's id, but there is no element configuration with
  // that id.
  StoreParcel(ParcelKey(Parcel::ELEMENT_RESOURCE_MANIFEST, ids["thread"]), "");
  EXPECT_FALSE(Call<calls::GetElementFrame>("element_config_id: $thread"));

  StoreManifest("");
  calls::GetElementFrame::Request unknown_type;
  unknown_type.set_element_config_id(element_);
  // A number that isn't one of the known types of frame. The call still succeeds, with an empty
  // page and a policy.
  unknown_type.set_frame_type(static_cast<calls::GetElementFrame::Request::FrameType>(3));
  const auto frame = Call<calls::GetElementFrame>(unknown_type, &changes).value();
  EXPECT_EQ(frame.html(), "");
  EXPECT_THAT(frame.csp(), HasSubstr("default-src 'none'"));
}

TEST_F(ElementsTest, TellsWhichFilesAreHere) {
  const std::string element = "element_config_id: $element ";
  // Nothing is stored yet, and the call succeeds all the same with an empty parcel.
  EXPECT_EQ(Call<calls::DebugElementConfig>(element)->ShortDebugString(), "parcel { }");

  StoreManifest(
      "resources_sequence: 7 js_files { name: 'a.js' hash: 'A' } "
      "css_files { name: 'b.css' hash: 'B' }");
  // Another manifest waits beside the current one. Until it takes over, its version has no files,
  // as the request for version 8 shows.
  StoreParcel(ParcelPendingKey(Parcel::ELEMENT_RESOURCE_MANIFEST, element_),
              Binary("resources_sequence: 8"));
  // The file's name is the element's id and the file's hash. Only the script is written, so the
  // style sheet is known to the manifest but has no file.
  const std::string file = engine.resource_directory() + "/" + element_ + "-A";
  testing::WriteFile(file, "script");

  using FilePath = calls::GetElementResourceFilePath;
  EXPECT_EQ(Call<FilePath>(element + "version: '7' path: 'a.js'").value().file_path(), file);
  EXPECT_FALSE(Call<FilePath>(element + "version: '7' path: 'b.css'"));
  EXPECT_FALSE(Call<FilePath>(element + "version: '8' path: 'a.js'"));

  const auto debug = Call<calls::DebugElementConfig>(element).value();
  EXPECT_EQ(debug.manifest().resources_sequence(), 7);
  EXPECT_EQ(debug.pending_manifest().resources_sequence(), 8);
  // The data has been unpacked into the manifests and isn't sent a second time.
  EXPECT_FALSE(debug.parcel().has_data() || debug.pending_parcel().has_data());
  ASSERT_EQ(debug.resource_hashes_size(), 2);
  // The sequence of the manifest is part of the path, so files of the same name in two versions
  // are told apart.
  EXPECT_EQ(debug.resource_hashes(0).ShortDebugString(),
            R"(path: "7:a.js" hash: "A" file_exists: true)");
  EXPECT_FALSE(debug.resource_hashes(1).file_exists());
}

TEST_F(ElementsTest, WithoutAnApplicationThereAreNoFiles) {
  StoreManifest("js_files { name: 'a.js' hash: 'A' }");
  // Handlers of its own on the same database, but with no application behind them.
  Handlers handlers(engine.database.database.get(), nullptr);
  // One text serves both calls, which have the element's id in the same place.
  const std::string request = "[null,\"" + element_ + "\"]";
  std::string text;
  EXPECT_FALSE(
      handlers.Call(calls::GET_ELEMENT_RESOURCE_FILE_PATH, request, &text, &changes, true));
  ASSERT_TRUE(handlers.Call(calls::DEBUG_ELEMENT_CONFIG, request, &text, &changes, true));
  calls::DebugElementConfig::Response debug;
  ASSERT_TRUE(debug.ParsePartialFromPbLiteString(text));
  EXPECT_TRUE(debug.has_manifest());
  // The manifest is read from the database, but the hash it names isn't listed, as the list comes
  // from the application's store.
  EXPECT_EQ(debug.resource_hashes_size(), 0);
}

}  // namespace
}  // namespace syncer
