// Writes a line to the host's log.
#pragma once

[[gnu::format(printf, 1, 2)]] void kpqLog(const char* format, ...);
