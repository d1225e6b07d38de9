// Copies of frames and of their channels, and frames in another format. Statuses are 0 or -1.
#pragma once

#include "util/frame.h"

// Between frames of one format and size, each with its own stride. Of the 16-bit formats only raw16
// and yuv444_16 are copied.
int qz_copy_frame(const qz_frame* src, const qz_frame* dst);

// Between a plane and the top left of channel 0 (Y), 1 (U) or 2 (V) of an NV12 frame.
int qz_copy_nv12_channel(const qz_frame* src, plane<uint8_t> dst, int channel);
int qz_copy_to_nv12_channel(plane<const uint8_t> src, const qz_frame* dst, int channel);

// Despite its name, writes `src` into `dst`, a frame of its size, in the format that `dst` has:
//   to nv12    from nv12, yuv420, raw, yuy2
//   to yuv420  from nv12, yuv420, raw, yuv444
//   to yuv444  from yuv420, yuv444, rgba32 (read as B G R A)
//   to rgba32  from yuv444 (written as R G B A)
//   to yuy2    from nv12
// A raw frame gets a chroma of 0. Between nv12 and yuv420 the two may lie over the same bytes with
// one stride; a failure leaves those untouched. Only that pair logs its failures.
int convert_nv12_to_yuv420(const qz_frame* src, const qz_frame* dst);

// The same into a new frame; null on failure.
owned_frame qz_convert_frame(const qz_frame& src, int32_t format);

// From nv12 to yuv420 and back within the bytes of a frame, for callers that must not fail. The
// record's format is neither read nor changed. `spare_row` is work memory of `frame.width` bytes.
void split_chroma_in_place(const qz_frame& frame, uint8_t* spare_row);
void merge_chroma_in_place(const qz_frame& frame, uint8_t* spare_row);
