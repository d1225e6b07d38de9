// One logger for all three destinations: a file, the console and the host's callbacks.
#include "base/log.h"

#include <algorithm>
#include <atomic>
#include <chrono>
#include <cstdarg>
#include <cstdio>
#include <optional>

#include "base/short_text.h"
#include "platform/platform.h"

namespace {

// Formats log lines and hands them either to a stream it writes itself or to the host, and a null
// stream is what tells the two cases apart. Messages pass a level test, get their beginning in a
// fixed-size text, and then go through one writer that does the final formatting. The installed
// logger is replaced without a lock, while the time stamp is atomic. The diagnostic switches are
// separate from the logger and outlive it. Stage timing reads a steady clock and ends up as plain
// log lines.
struct logger {
  qz_lx_log_config config;
  std::FILE* stream;  // null when the host's callbacks take the lines
};

std::optional<logger> installed;
bool timing_wanted = false;
uint32_t dumps_wanted = 0;
std::atomic<std::time_t> stamped_at;

// The beginning of a line, or a whole line for the host.
using line_text = short_text<1000>;

// Needs an installed logger. The number comes from the steady clock, so it serves to compare
// lines, not to tell the time of day.
void add_time(line_text& line) {
  if (!installed->config.print_time) return;
  qz_lx_time_stamp now;
  qz_lx_get_time_stamp(&now);
  const uint64_t milliseconds = now.seconds * uint64_t(1000) + now.microseconds / 1000;
  // A stream gets the low 32 bits, which start again from 0 after about 49.7 days; the host gets
  // the full count. 5 s and 250000 us give [5250].
  line.add("[%llu]", static_cast<unsigned long long>(installed->stream ? uint32_t(milliseconds)
                                                                       : milliseconds));
}

using callback = void (*)(const char* line, void* reserved);

// Who takes a line of this level, where the host takes the lines.
callback callback_for(qz_lx_log_level level) {
  if (installed->stream) return nullptr;
  // Only the pointer was copied at installation, so the host's record must outlive the logger.
  const qz_lx_log_env& host = *installed->config.env;
  // A missing callback passes the line on to the next: an error goes to error, else info, else
  // debug. A warning starts at info. If debug is null as well, the line is dropped.
  if (level <= QZ_LX_LOG_ERROR && host.error) return host.error;
  if (level <= QZ_LX_LOG_INFO && host.info) return host.info;
  return host.debug;
}

// Writes the formatted text behind the beginning of its line, which holds no %. Other threads may
// write, too: a stream takes the line in one call, and the host is called without a lock.
void write(line_text& line, callback host, const char* end, const char* format, va_list arguments) {
  if (std::FILE* stream = installed->stream) {
    const platform::decimal_point in_any_language;
    // The caller's format becomes part of the line and is expanded only below. So the limit of 999
    // characters applies to the format here, but to the finished text in the host's branch.
    line.add("%s%s", format, end);
    std::vfprintf(stream, line.c_str(), arguments);
    // Lines already written survive a crash of the process.
    std::fflush(stream);
  } else if (host) {
    // The line end is left out: the host gets the text alone.
    line.add(format, arguments);
    host(line.c_str(), nullptr);
  }
}

}  // namespace

int qz_lx_log_init(int32_t destination, const qz_lx_log_config& config) {
  if (installed) {
    LX_LOG(ERROR, QZ_LX_LOGGER, "QZ_LX_LOGGER: Logger already initialized");
    return -1;
  }
  std::FILE* stream = nullptr;
  if (destination == QZ_LX_LOG_DEST_FILE) {
    // An existing file is emptied, and the e keeps the descriptor from programs started by exec.
    stream = std::fopen(config.filename, "we");
    if (!stream) {
      std::fprintf(stderr, "QZ_LX_LOGGER: Could not open log file %s", config.filename);
      std::fputs("QZ_LX_LOGGER: Could not initialize file logger, check file path/name\n", stderr);
      return -1;
    }
  } else if (destination == QZ_LX_LOG_DEST_CONSOLE) {
    stream = stdout;
  } else if (destination != QZ_LX_LOG_DEST_EXTERNAL) {
    return 0;
  } else if (!config.env) {
    std::fputs("QZ_LX_LOGGER: External logging environment isn't provided\n", stderr);
    std::fputs("QZ_LX_LOGGER: Could not initialize external logger\n", stderr);
    return -1;
  }
  installed = {config, stream};
  qz_lx_log_update_timestamp();
  return 0;
}

void qz_lx_log_uninit() {
  // The console's stream belongs to the process and stays open. Without a logger this does
  // nothing.
  if (installed && installed->stream && installed->stream != stdout) {
    std::fclose(installed->stream);
  }
  installed.reset();
}

bool qz_lx_log_is_installed() { return installed.has_value(); }

int qz_lx_log_message(qz_lx_log_level level, const char* module, const char* function,
                      const char* source_line, const char* format, ...) {
  if (!installed) return -1;
  const qz_lx_log_config& config = installed->config;
  // The range test also keeps the index into the level letters below valid. A dropped message
  // counts as success.
  if (level < QZ_LX_LOG_FATAL || level > QZ_LX_LOG_TRACE || level > config.log_level) return 0;
  line_text line;
  add_time(line);
  if (config.print_level) line.add("[%c]", "FEWIDT"[level]);
  if (config.print_module_name || config.print_func_name || config.print_line) {
    // Parts that are switched off leave their colons, so the default settings give [QZ_LX_HDR::].
    line.add("[%s:%s:%s] ", config.print_module_name ? module : "",
             config.print_func_name ? function : "", config.print_line ? source_line : "");
  }
  va_list arguments;
  va_start(arguments, format);
  write(line, callback_for(level), "\n", format, arguments);
  va_end(arguments);
  return 0;
}

int qz_lx_log_plain(const char* format, ...) {
  if (!installed) return -1;
  if (installed->config.log_level < QZ_LX_LOG_INFO) return 0;
  line_text line;
  add_time(line);
  va_list arguments;
  va_start(arguments, format);
  // The stream is tested first because the environment may be null when there is one. Unlike a
  // message with a level, this has no other callback to fall back on.
  write(line, installed->stream ? nullptr : installed->config.env->info, "", format, arguments);
  va_end(arguments);
  return 0;
}

int32_t qz_lx_log_get_level() { return installed ? installed->config.log_level : 0; }

int32_t qz_lx_log_get_frame_level() { return installed ? installed->config.log_frame_level : 0; }

// The pointer leads into the installed logger and ends with it.
const char* qz_lx_log_get_dump_dir() { return installed ? installed->config.dirname : ""; }

qz_lx_log_stamp qz_lx_log_get_timestamp() {
  qz_lx_log_stamp stamp;
  std::tm time;
  // Without a logger, or if the conversion fails, the text stays empty.
  if (installed && platform::local_time(time, stamped_at)) {
    std::strftime(stamp.text, sizeof stamp.text, "%Y%m%d_%H%M%S", &time);
  }
  return stamp;
}

void qz_lx_log_update_timestamp() { stamped_at = std::time(nullptr); }

void qz_lx_set_diagnostics(bool timestamp_flag, uint32_t dump_mask) {
  timing_wanted = timestamp_flag;
  dumps_wanted = dump_mask;
}

bool qz_lx_get_timestamp_flag() { return timing_wanted; }

uint32_t qz_lx_get_dump_mask() { return dumps_wanted; }

void qz_lx_get_time_stamp(qz_lx_time_stamp* out) {
  using namespace std::chrono_literals;
  const auto now = std::chrono::steady_clock::now().time_since_epoch();
  out->seconds = int32_t(now / 1s);
  // What is left after the whole seconds, 0 to 999999.
  out->microseconds = int32_t(now % 1s / 1us);
}

void qz_lx_log_timing(const char* stage, int stage_number, uint32_t second_number,
                      const qz_lx_time_stamp* end, const qz_lx_time_stamp* start) {
  // Widened before the multiplication, which could overflow 32 bits. A negative difference of
  // microseconds evens out: from 1 s 900000 us to 2 s 100000 us is 200000 us.
  const int64_t microseconds =
      (int64_t(end->seconds) - start->seconds) * 1000000 + end->microseconds - start->microseconds;
  const long milliseconds = std::max<long>(microseconds / 1000, 1);
  std::tm now;
  if (!platform::local_time(now)) return;
  qz_lx_log_plain("%30s (%02d): %08u consumed %4ld ms @ (%04d-%02d-%02d, %02d:%02d:%02d)\n", stage,
                  stage_number, second_number, milliseconds, now.tm_year + 1900, now.tm_mon + 1,
                  now.tm_mday, now.tm_hour, now.tm_min, now.tm_sec);
}

void stopwatch::restart() {
  if (timing_wanted) qz_lx_get_time_stamp(&start);
}

void stopwatch::lap(const char* stage, int stage_number) {
  if (!timing_wanted) return;
  qz_lx_time_stamp end;
  qz_lx_get_time_stamp(&end);
  qz_lx_log_timing(stage, stage_number, 0, &end, &start);
  // A fresh stamp, not `end`, so that writing the line isn't charged to the next stage.
  restart();
}
