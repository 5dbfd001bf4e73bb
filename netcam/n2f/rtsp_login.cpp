#include "netcam/n2f/rtsp_login.h"

extern "C" {
#include <libavutil/base64.h>
}
#include <optional>

#include "netcam/n2f/rtsp_message.h"
#include "netcam/usys/usys_log.h"
#include "platform/bytes.h"
#include "platform/md5.h"
#include "platform/text.h"

namespace quorlan {
namespace {

constexpr size_t kLongestValue = 255;

// Returns the value of a parameter from a list such as name=value, name="value".
std::optional<std::string_view> parameter(std::string_view list, std::string_view name) {
  while (!list.empty()) {
    const std::string_view key = platform::trim(take_until(list, "="));
    list = platform::trim(list);
    const bool quoted = list.starts_with('"');
    list.remove_prefix(quoted);
    const std::string_view value = quoted ? take_until(list, "\"") : platform::trim(take_until(list, ","));
    if (quoted) take_until(list, ",");
    if (platform::same_text(key, name) && value.size() <= kLongestValue) return value;
  }
  return {};
}

std::string md5_text(const std::string& text) {
  return platform::hex(platform::md5(platform::as_bytes(text)));
}

std::string base64(const std::string& text) {
  std::string out(AV_BASE64_SIZE(text.size()), '\0');
  av_base64_encode(out.data(), static_cast<int>(out.size()), platform::as_bytes(text).data(),
                   static_cast<int>(text.size()));
  out.pop_back();  // removes the terminating zero
  return out;
}

}  // namespace

bool RtspLogin::InitAuthorization(std::string_view head) {
  const auto challenges = rtsp_headers(head, "WWW-Authenticate");
  if (challenges.empty()) USYS_LOG("ParseDescribeAck: failed to parse WWW-Authenticate");
  for (std::string_view rest : challenges) {
    const std::string word(take_until(rest, " \t"));
    if (platform::same_text(word, "Basic")) {
      scheme_ = Scheme::Basic;
      return true;
    }
    if (!platform::same_text(word, "Digest") ||
        !platform::same_text(parameter(rest, "algorithm").value_or("MD5"), "MD5")) {
      USYS_LOG("CalcAuthorization: bad auth, %s", word.c_str());
      continue;
    }
    const auto realm = parameter(rest, "realm"), nonce = parameter(rest, "nonce");
    if (!realm || !nonce) {
      USYS_LOG("InitAuthorization: RtspParseString failed, %s", std::string(rest).c_str());
      continue;
    }
    realm_ = *realm;
    nonce_ = *nonce;
    scheme_ = Scheme::Digest;
    return true;
  }
  return false;
}

std::string RtspLogin::CalcAuthorization(const std::string& method, const std::string& uri) const {
  if (scheme_ == Scheme::None) return {};
  if (scheme_ == Scheme::Basic) return "Authorization: Basic " + base64(user_ + ':' + password_) + "\r\n";
  const std::string who = md5_text(user_ + ':' + realm_ + ':' + password_), what = md5_text(method + ':' + uri);
  return "Authorization: Digest username=\"" + user_ + "\",realm=\"" + realm_ + "\",nonce=\"" + nonce_ + "\",uri=\"" +
         uri + "\",response=\"" + md5_text(who + ':' + nonce_ + ':' + what) + "\"\r\n";
}

const char* RtspLogin::scheme() const {
  return scheme_ == Scheme::Basic ? "Basic" : scheme_ == Scheme::Digest ? "Digest" : "";
}

}  // namespace quorlan
