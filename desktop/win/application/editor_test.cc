/*
 * Checks the exact text of the two calls, then runs generated lines as JavaScript and parses the
 * recorded argument back into a message. So a text counts as escaped well only if it survives the
 * whole way and causes a single call.
 */
#include "desktop/win/application/editor.h"

#include <gtest/gtest.h>

#include <sstream>
#include <string>
#include <utility>

#include "testing/javascript.h"

namespace syncer {
namespace {

using proto::bridge::FromJsResponse;
using proto::bridge::ToJs;

ToJs MessageWith(const std::string& text) {
  ToJs message;
  message.mutable_focus_message()->set_message_id(text);
  return message;
}

TEST(EditorTest, WritesTheTwoCalls) {
  ToJs message;
  ASSERT_TRUE(message.ParsePartialFromPbLiteString("[null,12]"));
  std::string js = "earlier";
  ASSERT_TRUE(Editor::GetJavaScript(message, &js));
  EXPECT_EQ(js, "platform.native.bridge.handleMessage([null,12])");
  ASSERT_TRUE(Editor::GetJavaScript(-1, FromJsResponse(), &js));
  EXPECT_EQ(js, "platform.native.bridge.invokeResponseCallback(-1,[])");

  std::ostringstream text;
  ASSERT_TRUE(Editor::OutputPbLite(message, &text));
  EXPECT_EQ(text.str(), "[null,12]");
}

TEST(EditorTest, LeavesTheOutputAloneWhereAMessageCannotBeWritten) {
  std::string js = "earlier";
  // The byte FF occurs nowhere in UTF-8, so the message can't be written and the earlier content
  // must remain.
  EXPECT_FALSE(Editor::GetJavaScript(MessageWith("a\xFF"), &js));
  EXPECT_EQ(js, "earlier");
}

TEST(EditorTest, TextsArriveAsDataInOneCall) {
  // Unescaped, this would close the string, the arrays and the call, and begin a second call,
  // which the count below would catch.
  const std::string escape = "\"]]);platform.native.bridge.handleMessage([[\"";
  const std::string large(20'000, '\\');
  // The backslash before the quote tests that it is escaped too. A lone E2 begins a character that
  // the quote cuts off: it arrives as U+FFFD, and the quote must not be swallowed with it.
  const std::pair<std::string, std::string> cases[] = {
      {escape, escape},
      {"\\" + escape, "\\" + escape},
      {"\xE2" + escape, "\uFFFD" + escape},
      {"\n\r\u2028\u2029'</script>\U0001F600", "\n\r\u2028\u2029'</script>\U0001F600"},
      {large, large},
  };
  for (const auto& [sent, arrives] : cases) {
    FromJsResponse response;
    response.mutable_import_file()->set_error_message(sent);
    std::string js;
    ASSERT_TRUE(Editor::GetJavaScript(7, response, &js));

    const auto calls = testing::RunScript(js);
    ASSERT_EQ(calls.size(), 1u);
    EXPECT_EQ(calls[0].function, "invokeResponseCallback");
    EXPECT_EQ(calls[0].request_id, 7);
    FromJsResponse received;
    ASSERT_TRUE(received.ParsePartialFromPbLiteString(calls[0].data));
    EXPECT_EQ(received.import_file().error_message(), arrives);
  }
}

}  // namespace
}  // namespace syncer
