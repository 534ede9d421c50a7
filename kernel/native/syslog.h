// The lines that the tested modules have written to the system log.
#pragma once
#include <string>
#include <vector>

extern std::vector<std::string> native_syslog;
