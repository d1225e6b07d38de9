// The pair of trace lines around a function.
#pragma once

#include "base/log.h"
#include "base/owned.h"

// Writes the line of the entry here, and that of the exit when the scope ends.
#define LX_TRACE(module) LX_TRACE_AS(__func__, module)
#define LX_TRACE_AS(function, module)                   \
  LX_LOG_AS(function, TRACE, module, "{ %s", function); \
  const scope_guard trace_exit(                         \
      [name = function] { LX_LOG_AS(name, TRACE, module, "  %s : %d }", name, __LINE__); })
