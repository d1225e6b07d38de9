// The library's log, and what its settings switch on: timing lines and debug dumps.
#pragma once

#include <cstdint>

#include "lx.h"

enum qz_lx_log_level : int32_t {
  QZ_LX_LOG_FATAL = 0,
  QZ_LX_LOG_ERROR,
  QZ_LX_LOG_WARNING,
  QZ_LX_LOG_INFO,
  QZ_LX_LOG_DEBUG,
  QZ_LX_LOG_TRACE,
};

enum qz_lx_log_dest : int32_t {
  QZ_LX_LOG_DEST_FILE = 0,
  QZ_LX_LOG_DEST_CONSOLE,
  QZ_LX_LOG_DEST_EXTERNAL,  // the host's callbacks
};

struct qz_lx_log_config {
  char filename[1024] = "";            // of the log file
  char dirname[1024] = "";             // the folder of the dumps
  int32_t log_level = QZ_LX_LOG_INFO;  // messages above it are dropped
  int32_t log_frame_level = 0;         // dumps above it are not written
  bool print_level = true;
  bool print_time = false;
  bool print_module_name = true;
  bool print_func_name = false;
  bool print_line = false;
  const qz_lx_log_env* env = nullptr;
};

// Installs the one logger: 0, or -1 after a complaint. An unknown destination installs none, and
// all messages are dropped. Neither call may overlap another call of the library.
int qz_lx_log_init(int32_t destination, const qz_lx_log_config& config);
void qz_lx_log_uninit();

bool qz_lx_log_is_installed();

// Writes one line: 0, or -1 without a logger. On a stream it ends the line, even if the text
// already has a line feed. May be called from any thread.
int qz_lx_log_message(qz_lx_log_level level, const char* module, const char* function,
                      const char* line, const char* format, ...)
    __attribute__((format(printf, 5, 6)));

// Who speaks: a module and a function. Without one, it is the function that the line stands in.
struct log_source {
  const char* module;
  const char* function = nullptr;

  constexpr log_source as(const char* name) const { return {module, name}; }
  constexpr log_source within(const char* here) const { return function ? *this : as(here); }
};

inline constexpr log_source QZ_LX_CHROMA = {"QZ_LX_CHROMA"};
inline constexpr log_source QZ_LX_DEGHOST = {"QZ_LX_DEGHOST"};
inline constexpr log_source QZ_LX_FRAME = {"QZ_LX_FRAME"};
inline constexpr log_source QZ_LX_FW_INIT = {"QZ_LX_FW_INIT"};
inline constexpr log_source QZ_LX_FW_INIT_SCE = {"QZ_LX_FW_INIT_SCE"};
inline constexpr log_source QZ_LX_GUIDED_FILTER = {"QZ_LX_GUIDED_FILTER"};
inline constexpr log_source QZ_LX_HDR = {"QZ_LX_HDR"};
inline constexpr log_source QZ_LX_HDR_CPU = {"QZ_LX_HDR_CPU"};
inline constexpr log_source QZ_LX_HDR_V2 = {"QZ_LX_HDR_V2"};
inline constexpr log_source QZ_LX_INIT = {"QZ_LX_INIT"};
inline constexpr log_source QZ_LX_LOGGER = {"QZ_LX_LOGGER"};
inline constexpr log_source QZ_LX_LUMA_BLEND_ENGINE_CPU = {"QZ_LX_LUMA_BLEND_ENGINE_CPU"};
inline constexpr log_source QZ_LX_MFNR = {"QZ_LX_MFNR"};
inline constexpr log_source QZ_LX_MFNR_DEGHOSTING = {"QZ_LX_MFNR_DEGHOSTING"};
inline constexpr log_source QZ_LX_PYRAMID_ENGINE_CPU = {"QZ_LX_PYRAMID_ENGINE_CPU"};
inline constexpr log_source QZ_LX_SCE = {"QZ_LX_SCE"};
inline constexpr log_source QZ_LX_SFNR_CHROMA = {"QZ_LX_SFNR_CHROMA"};
inline constexpr log_source QZ_LX_SFNR_CHROMA_ENGINE_REF = {"QZ_LX_SFNR_CHROMA_ENGINE_REF"};
inline constexpr log_source QZ_LX_SFNR_LUMA = {"QZ_LX_SFNR_LUMA"};
inline constexpr log_source QZ_LX_SFNR_LUMA_ENGINE_REF = {"QZ_LX_SFNR_LUMA_ENGINE_REF"};
inline constexpr log_source QZ_LX_ULL = {"QZ_LX_ULL"};
inline constexpr log_source QZ_LX_ULL_ENGINES = {"QZ_LX_ULL_ENGINES"};
inline constexpr log_source QZ_LX_ULL_QVE = {"QZ_LX_ULL_QVE"};
inline constexpr log_source QZ_LX_ULL_V1 = {"QZ_LX_ULL_V1"};
inline constexpr log_source QZ_LX_ULL_V2 = {"QZ_LX_ULL_V2"};
inline constexpr log_source QZ_LX_ULL_V2_REF = {"QZ_LX_ULL_V2_REF"};
inline constexpr log_source QZ_LX_WARP_ENGINE_QVE = {"QZ_LX_WARP_ENGINE_QVE"};
inline constexpr log_source QZ_LX_WARP_ENGINE_REF = {"QZ_LX_WARP_ENGINE_REF"};
inline constexpr log_source QZ_LX_WFB = {"QZ_LX_WFB"};
inline constexpr log_source QZ_LX_WFB_ENGINE_REF = {"QZ_LX_WFB_ENGINE_REF"};
inline constexpr log_source QZ_RQN_CONVERTER = {"QZ_RQN_CONVERTER"};
inline constexpr log_source SCE = {"SCE"};
inline constexpr log_source TQD_parser = {"TQD_parser"};

// LX_LOG(ERROR, QZ_LX_HDR, "...", ...). In a lambda, QZ_LX_HDR.as("its_function") has the name.
#define LX_LOG(...) LX_LOG_AT(__LINE__, __VA_ARGS__)
// For a line whose number is fixed, because readers of logs know it by that.
#define LX_LOG_AT(line, level, source, ...)                                                 \
  qz_lx_log_message(QZ_LX_LOG_##level, (source).module, (source).within(__func__).function, \
                    LX_TEXT(line), __VA_ARGS__)
#define LX_TEXT(number) #number

// Writes information without a level, module or line feed.
int qz_lx_log_plain(const char* format, ...) __attribute__((format(printf, 1, 2)));

// 0 and empty without a logger.
int32_t qz_lx_log_get_level();
int32_t qz_lx_log_get_frame_level();
const char* qz_lx_log_get_dump_dir();

// The time that names the dumps of one compose call, such as 20150101_123000: first that of the
// installation.
struct qz_lx_log_stamp {
  char text[32] = "";
};
qz_lx_log_stamp qz_lx_log_get_timestamp();
void qz_lx_log_update_timestamp();

// Process-wide: whether stages write timing lines, and the dumps asked for, a bit each.
void qz_lx_set_diagnostics(bool timestamp_flag, uint32_t dump_mask);
bool qz_lx_get_timestamp_flag();
uint32_t qz_lx_get_dump_mask();

// At the start of a composition: gives it a time of its own, if it writes timing lines or dumps.
inline void stamp_diagnostics() {
  if (qz_lx_get_timestamp_flag() || qz_lx_get_dump_mask()) qz_lx_log_update_timestamp();
}

struct qz_lx_time_stamp {
  int32_t seconds;
  int32_t microseconds;
};
void qz_lx_get_time_stamp(qz_lx_time_stamp* out);

// Writes what a stage took, at least 1 ms. Callers take their stamps only while timing lines are
// switched on.
void qz_lx_log_timing(const char* stage, int stage_number, uint32_t second_number,
                      const qz_lx_time_stamp* end, const qz_lx_time_stamp* start);

// Times stages that follow each other. While timing lines are off it costs a test of their flag.
class stopwatch {
 public:
  stopwatch() { restart(); }
  void restart();

  // Writes the timing line of the stage that ends here; the next one begins.
  void lap(const char* stage, int stage_number = 0);

 private:
  qz_lx_time_stamp start = {};
};
