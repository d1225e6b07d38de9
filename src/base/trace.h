// The pair of trace lines around a function.
#pragma once

#include "base/log.h"
#include "base/owned.h"

// Writes the line of the entry here, and that of the exit when the scope ends.
#define LX_TRACE(source)                               \
  const log_source traced = (source).within(__func__); \
  LX_LOG(TRACE, traced, "{ %s", traced.function);      \
  const scope_guard trace_exit(                        \
      [=] { LX_LOG(TRACE, traced, "  %s : %d }", traced.function, __LINE__); })
