// The lines in which a front traces the frames that it is given.
#pragma once

#include "base/log.h"

// The order must match the conversions in the format strings below: the pointer for %p first, then
// size, stride, width, height and format.
#define FIELDS(frame) frame.data, frame.size, frame.stride, frame.width, frame.height, frame.format

inline void trace_input(log_source source, int i, const qz_frame& frame,
                        const qz_frame& post_view) {
  LX_LOG(TRACE, source,
         "Input frame %d data (%p), size (%d), stride (%d), width (%d), height (%d), format (%d)",
         i, FIELDS(frame));
  LX_LOG(
      TRACE, source,
      "Input pv frame %d data (%p), size (%d), stride (%d), width (%d), height (%d), format (%d)",
      i, FIELDS(post_view));
}

// No index here, unlike trace_input, because a call has one output and one post view. Both go by
// reference, so callers must rule out null pointers before tracing.
inline void trace_outputs(log_source source, const qz_frame& frame, const qz_frame& post_view) {
  LX_LOG(TRACE, source,
         "Output frame data (%p), size (%d), stride (%d), width (%d), height (%d), format (%d)",
         FIELDS(frame));
  LX_LOG(TRACE, source,
         "Output pv frame data (%p), size (%d), stride (%d), width (%d), height (%d), format (%d)",
         FIELDS(post_view));
}

#undef FIELDS
