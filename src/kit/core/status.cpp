// The text of each status.
#include "kit/core/status.h"

const char* ruk_get_status_string(ruk_status code) {
  switch (int32_t(code)) {
#define STATUS(code, name, sentence) \
  case code:                         \
    return #name ": " sentence;
#define OTHER(code, name) \
  STATUS(code, name, "A condition of an operation that this kit does not carry.")
#define TEXT(code, text) \
  case code:             \
    return text;
    RUK_STATUS_LIST(STATUS, OTHER, TEXT)
    default:
      return ruk_get_status_string(rukStsUnknownStatusCodeErr);
  }
}
