// The login of a session: Basic, or Digest without qop (RFC 2617).
#pragma once
#include <string>
#include <string_view>
#include <utility>

namespace quorlan {

class RtspLogin {
 public:
  RtspLogin(std::string user, std::string password) : user_(std::move(user)), password_(std::move(password)) {}
  // Takes the first challenge from the head of a 401 reply that this class can answer. Returns false if there is none.
  bool InitAuthorization(std::string_view head);
  // Returns the line with the login for a request, or an empty text as long as the server has not asked for a login.
  std::string CalcAuthorization(const std::string& method, const std::string& uri) const;
  const char* scheme() const;  // returns an empty text if there is none

 private:
  enum class Scheme { None, Basic, Digest } scheme_ = Scheme::None;
  const std::string user_, password_;
  std::string realm_, nonce_;
};

}  // namespace quorlan
