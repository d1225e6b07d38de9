// The statuses inside the library, and checks that are one statement each.
//
// There are three vocabularies, each a type of its own: qz_lx_err for the host, the kit's
// ruk_status, whose negative codes some stages use as well, and the small codes below. Some
// functions return a plain int, 0 for success. The kit's functions and the small codes warn where
// they are ignored: a call that cannot fail, or whose failure is no matter, is cast to void.
#pragma once

#include <atomic>

#include "base/log.h"
#include "kit/core/status.h"
#include "lx.h"

enum [[nodiscard]] qz_lx_algo_status : int32_t;
enum qz_lx_algo_status : int32_t {
  QZ_LX_ALGO_OK = 0,
  QZ_LX_ALGO_FAILED = 1,  // a case that is not supported, or a call that failed
  QZ_LX_ALGO_NO_MEMORY = 2,
  QZ_LX_ALGO_BAD_ARGUMENT = 3,
};

// What the host is told of such a status.
inline qz_lx_err qz_lx_ovz_status_to_error(qz_lx_algo_status status) {
  switch (status) {
    case QZ_LX_ALGO_OK:
      return QZ_LX_ERR_NONE;
    case QZ_LX_ALGO_NO_MEMORY:
      return QZ_LX_ERR_NO_MEMORY;
    case QZ_LX_ALGO_BAD_ARGUMENT:
      return QZ_LX_ERR_BAD_ARGUMENT;
    default:
      return QZ_LX_ERR_PROCESSING;
  }
}

// Unless the condition holds, logs an error and returns the status, which a void function leaves
// empty.
//
//   LX_CHECK(frame, QZ_LX_ERR_BAD_ARGUMENT, QZ_LX_HDR, "Invalid input args.");
#define LX_CHECK(...) LX_CHECK_AT(__LINE__, __VA_ARGS__)
#define LX_CHECK_AT(line, condition, status, ...) \
  do {                                            \
    if (!(condition)) [[unlikely]] {              \
      LX_LOG_AT(line, ERROR, __VA_ARGS__);        \
      return status;                              \
    }                                             \
  } while (false)

// The error line of a ruk_status.
#define LX_LOG_KIT(status, source) \
  LX_LOG(ERROR, source, "RUK call failure %s", ruk_get_status_string(status))

// Logs and returns the ruk_status of a call if it is an error. Warnings pass.
#define LX_CHECK_KIT(call, source)                        \
  do {                                                    \
    if (const ruk_status failure = (call); failure < 0) { \
      LX_LOG_KIT(failure, source);                        \
      return failure;                                     \
    }                                                     \
  } while (false)

// What the pieces of a parallel loop report: their errors, combined bit by bit.
class shared_status {
 public:
  void report(ruk_status status) {
    if (status < 0) errors |= status;
  }
  ruk_status get() const { return ruk_status(errors.load()); }

 private:
  std::atomic<int32_t> errors = 0;
};
