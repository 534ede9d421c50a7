// The lines that a unit test's modules have written to the system log.
#pragma once
#include <string>
#include <vector>

extern std::vector<std::string> native_syslog;
