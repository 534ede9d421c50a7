// The conversation of an image and its host in plain words.
#pragma once
#include <functional>
#include <map>
#include <string>

#include "host/mailbox.h"

namespace host {

// What is spoken on an endpoint.
struct Language {
  std::string endpoint;  // its name
  std::function<std::string(bool from_host, u64 word)> describe;
  bool is_about_records = false;  // what counts is said in shared memory
};
using Languages = std::map<u32, Language>;  // by the endpoint's number
extern const Languages kKernelLanguages;

std::string endpoint_name(u32 endpoint, const Languages& languages = kKernelLanguages);
std::string power_state_name(u32 state);

// What a word means; its digits on an endpoint of unknown language.
std::string describe(bool from_host, u32 endpoint, u64 word, const Languages& languages = kKernelLanguages);
// A line with time, direction and endpoint.
std::string to_text(const Traffic& traffic, const Languages& languages = kKernelLanguages);

}  // namespace host
