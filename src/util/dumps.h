// Pictures and tables that stages leave in the dump folder, for whoever tunes them. A dump fails
// nothing: what goes wrong is logged.
#pragma once

#include <cstdint>
#include <span>

#include "base/short_text.h"
#include "lx.h"
#include "util/plane.h"

struct qz_lx_hist256;
struct qz_lx_warp_descr;

// The name of a picture: "ghost_map", or {"input_%02d", number} as for printf. It is formatted only
// while dumps are switched on.
class dump_name {
 public:
  dump_name(const char* format, ...) __attribute__((format(printf, 2, 3)));
  const char* c_str() const { return text.c_str(); }

 private:
  short_text<128> text;
};

// Pictures ----------------------------------------------------------------------------------------
//
// Each is written if its `level`, 1 or more, is not above the logger's level for frames, which only
// tests raise above 1. Its file is IMG_<time stamp>_<name>_<width>x<height>, with the ending of its
// kind.

// Raw files: _P420.yuv of nv12 and yuv420, always planar, and _P400.yuv of luma alone, to which the
// second adds a chroma of 0. Several are numbered from _01. One of another format ends the dump, as
// does a qz_frame without data.
void qz_lx_log_qz_frame(int level, std::span<const qz_frame> frames, const dump_name& name);
void qz_lx_log_yuv_frame(int level, std::span<const qz_lx_planar_image> images,
                         const dump_name& name);

// ull_<time stamp>_<width>x<height>_P420_<name>.yuv, with the trailer of `params` behind its
// planes. It is written whenever there is a logger.
void log_frame_with_trailer(const qz_frame& frame, const qz_lx_runtime_params& params,
                            const dump_name& name);

// PGM and PPM files of 8 bits. Samples of 16 bits are divided by 2^shift and saturated.
void qz_lx_log_pgm_frame_8u_p1(int level, plane<const uint8_t> image, const dump_name& name);
void qz_lx_log_pgm_frame_16u_p1(int level, plane<const uint16_t> image, int shift,
                                const dump_name& name);
void qz_lx_log_ppm_frame_8u_p3(int level, rgb_planes<const uint8_t> image, const dump_name& name);
void qz_lx_log_ppm_frame_16u_p3(int level, rgb_planes<const uint16_t> image, int shift,
                                const dump_name& name);

// A PPM file of 16 bits.
void qz_lx_log_ppm16_frame_16u_p3(int level, rgb_planes<const uint16_t> image,
                                  const dump_name& name);

// A PPM file of an nv12 frame, or a PGM file with the same ending of a raw one; at level 1.
void qz_lx_log_ppm_frame(const qz_frame& frame, const dump_name& name);

// Tables ------------------------------------------------------------------------------------------
//
// These are written whenever there is a logger: the caller tests its bit of the dump mask.

// warp_params_<time stamp>.log. `motions` holds nine numbers for each frame; `descriptors` is null
// or has one for each.
void qz_lx_log_warp_params(std::span<const double> motions,
                           const qz_lx_warp_descr* const* descriptors = nullptr);

// histogram_<time stamp>.log
void qz_lx_log_histogram(std::span<const qz_lx_hist256> histograms);

// gamma_<time stamp>.log; nothing for a null table.
void qz_lx_log_gamma(std::span<const uint16_t> values);
