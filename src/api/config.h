// The configuration file: what the library logs and where, its timing lines and dumps.
#pragma once

#include "base/log.h"

struct qz_lx_settings {
  int32_t log_dest = QZ_LX_LOG_DEST_EXTERNAL;
  qz_lx_log_config log;
  // Where the file is silent, these two stay as they are.
  bool timestamp_flag = qz_lx_get_timestamp_flag();
  uint32_t dump_mask = qz_lx_get_dump_mask();
};

// The defaults, changed by the lines of the file if there is one.
qz_lx_settings qz_lx_read_settings();
