// Reads the configuration file: lines of key=value, and a table of the keys.
#include "api/config.h"

#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <string_view>
#include <variant>

#include "platform/platform.h"

namespace {

using text = char[1024];

// What a value changes depends on the type of its setting: a signed number is decimal, an unsigned
// one a mask in hexadecimal. Either changes only if the value begins with a number.
void assign(bool& setting, const char* value) {
  setting = std::string_view(value).starts_with("on");
}
void assign(int32_t& setting, const char* value) {
  char* end;
  const long number = std::strtol(value, &end, 10);
  if (end != value) setting = int32_t(number);
}
void assign(uint32_t& setting, const char* value) {
  char* end;
  const unsigned long number = std::strtoul(value, &end, 16);
  if (end != value) setting = uint32_t(number);
}
void assign(text& setting, const char* value) {
  std::snprintf(setting, sizeof setting, "%s", value);
}

struct key {
  const char* name;
  std::variant<bool*, int32_t*, uint32_t*, text*> setting;
};

// Takes the next line, or 127 characters of a longer one, whose rest is then a line of its own.
// Lines may end with a carriage return and a line feed.
bool next_line(std::FILE* file, char (&line)[128]) {
  size_t length = 0;
  while (length < sizeof line - 1) {
    int character = std::getc(file);
    if (character == '\r') {
      const int next = std::getc(file);
      if (next == '\n') {
        character = next;
      } else {
        std::ungetc(next, file);
      }
    }
    if (character == EOF) break;
    line[length++] = char(character);
    if (character == '\n') break;
  }
  line[length] = 0;
  return length > 0;
}

}  // namespace

qz_lx_settings qz_lx_read_settings() {
  qz_lx_settings settings;
  qz_lx_log_config& log = settings.log;
  assign(log.dirname, platform::dump_folder);
  std::FILE* const file = std::fopen(platform::config_path, "re");
  if (!file) return settings;

  assign(log.filename, platform::log_path);
  const key keys[] = {
      {"timestamp", &settings.timestamp_flag},
      {"dump", &settings.dump_mask},
      {"filename", &log.filename},
      {"dirname", &log.dirname},
      {"log_dest", &settings.log_dest},
      {"log_level", &log.log_level},
      {"print_level", &log.print_level},
      {"print_time", &log.print_time},
      {"print_module_name", &log.print_module_name},
      {"print_func_name", &log.print_func_name},
      {"print_line", &log.print_line},
  };
  char line[128];
  while (next_line(file, line)) {
    char* rest;
    const char* const name = strtok_r(line, "=\n", &rest);
    const char* const value = strtok_r(nullptr, "=\n", &rest);
    if (!value) continue;
    for (const key& known : keys) {
      if (std::strcmp(name, known.name) != 0) continue;
      std::visit([=](auto* setting) { assign(*setting, value); }, known.setting);
    }
  }
  std::fclose(file);
  log.log_frame_level = settings.dump_mask != 0;
  return settings;
}
