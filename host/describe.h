// The conversation on the kernel's endpoints in plain words.
#pragma once
#include <string>

#include "host/mailbox.h"

namespace host {

std::string endpoint_name(u32 endpoint);
std::string power_state_name(u32 state);

// What a word means; its digits where that is up to the application.
std::string describe(bool from_host, u32 endpoint, u64 word);
std::string to_text(const Traffic& traffic);  // a line with time, direction and endpoint
std::string to_text(const Traffic& traffic, const std::string& endpoint, const std::string& meaning);

}  // namespace host
