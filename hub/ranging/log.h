// Log lines of everything about ranging, with the time that its reports have.
#pragma once
#include "hub/framework/log.h"
#include "hub/framework/time.h"

#define RHUNE_LOG_AT(level, tag, format, ...)        \
  HMX_log(level, "#bevrhune " tag " (%llu) " format, \
          static_cast<unsigned long long>(HMX_get_time()) __VA_OPT__(, ) __VA_ARGS__)
#define RHUNE_ERROR(...) RHUNE_LOG_AT(3, "[ERR]", __VA_ARGS__)
#define RHUNE_WARNING(...) RHUNE_LOG_AT(4, "[WRN]", __VA_ARGS__)
#define RHUNE_LOG(...) RHUNE_LOG_AT(5, "[]", __VA_ARGS__)
#define RHUNE_DEBUG(...) RHUNE_LOG_AT(7, "[DBG]", __VA_ARGS__)
