// The configuration file: what the library logs and where, its timing lines and dumps.
#pragma once

#include "base/log.h"

struct qz_lx_settings {
  int32_t log_dest = QZ_LX_LOG_DEST_EXTERNAL;
  qz_lx_log_config log;
};

// The defaults, changed by the lines of the file if there is one. Its timing flag and dump mask
// take effect at once.
qz_lx_settings qz_lx_read_settings();
