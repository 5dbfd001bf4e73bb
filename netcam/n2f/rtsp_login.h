// The login of an RTSP session: Basic, or Digest without qop (RFC 2617).
#pragma once
#include <string>
#include <string_view>
#include <utility>

namespace quorlan {

class RtspLogin {
 public:
  RtspLogin(std::string user, std::string password) : user_(std::move(user)), password_(std::move(password)) {}
  // Reads the head of the server's 401 reply, and chooses the first kind of login in it that this class knows. Returns
  // false if there is none.
  bool InitAuthorization(std::string_view head);
  // Returns the line with the login for a request. Returns an empty text as long as the server hasn't asked for a
  // login.
  std::string CalcAuthorization(const std::string& method, const std::string& uri) const;
  const char* scheme() const;  // returns "Basic" or "Digest", or an empty text if no login is needed

 private:
  enum class Scheme { None, Basic, Digest } scheme_ = Scheme::None;
  const std::string user_, password_;
  std::string realm_, nonce_;
};

}  // namespace quorlan
