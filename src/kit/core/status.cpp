// The text of each status.
#include "kit/core/status.h"

namespace {

struct status_text {
  int32_t code;
  const char* text;
};

constexpr status_text texts[] = {
#define STATUS(code, name, sentence) {code, #name ": " sentence},
#define OTHER(code, name) \
  {code, #name ": A condition of an operation that this kit does not carry."},
#define TEXT(code, text) {code, text},
    RUK_STATUS_LIST(STATUS, OTHER, TEXT)
#undef STATUS
#undef OTHER
#undef TEXT
};

}  // namespace

const char* ruk_get_status_string(ruk_status code) {
  for (const status_text& row : texts) {
    if (row.code == code) return row.text;
  }
  return ruk_get_status_string(rukStsUnknownStatusCodeErr);
}
