// The always-on processor as the sensing coprocessor knows it: the owner of the memory that both share. It sets up a
// pair of rings for each endpoint that wants to go.
#pragma once
#include <deque>

#include "host/link_endpoint.h"

namespace host {

class AlwaysOnProcessor {
 public:
  explicit AlwaysOnProcessor(Session& session);

  bool is_up() const;  // the rings of every endpoint may be used

  std::deque<LinkEndpoint> links;  // motion, power of shared blocks, detents
};

}  // namespace host
