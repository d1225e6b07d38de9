// LX: bursts of camera frames become one better frame. This file is all that a host needs.
//
// The life of a host:
//
//   qz_lx_init                once: makes the context
//     qz_lx_hdr_init          for each output size: makes an instance
//       qz_lx_hdr_compose     for each burst
//     qz_lx_hdr_uninit        (and so for dark bursts, with qz_lx_ull_...)
//   qz_lx_uninit              after the last instance has ended
//
// Ownership. What the host passes stays the host's: frames and their pixels, tuning data, tables,
// records of callbacks. The library keeps pointers only to the three records given to qz_lx_init
// and to what open_firmware returns: these must last until qz_lx_uninit. What the library makes
// goes back through the matching call. Reserved fields are 0.
//
// Memory. What a call has taken stays with the library for the next one, until the last instance
// ends. So do 16 GB of addresses, or a sixth of what RLIMIT_AS leaves: they take no memory, but
// count towards a limit that is set later.
//
// Threads. qz_lx_init and qz_lx_uninit must not overlap any other call. All other calls may run
// side by side, as long as no two of them use the same instance or write the same frame. A call
// shares its work with threads of the library. They start with the first such call, one for each
// further processor that its thread may use, take no signals but for their own faults and end when
// the library is unloaded. A process may exit or fork at any time; the child can go on with any
// instance on the processor that no call was using. A calling thread must not be cancelled; 256 KB
// of stack are ample for it. The library does not see a quota of processor time, such as that of a
// container: let the thread of the first call use only as many processors. With a quota of one, HDR
// takes 1.4 times as long if it may use eight.
//
// Arithmetic. Results do not depend on the number of threads, nor on the floating-point state of
// the caller, who finds that state as it was.
#ifndef LX_H
#define LX_H

#include <stddef.h>
#include <stdint.h>

#define LX_EXPORT __attribute__((visibility("default")))

#ifdef __cplusplus
extern "C" {
#endif

// Statuses ----------------------------------------------------------------------------------------

// As a rule a failure also writes a line to the log that says what went wrong. ULL on the unit may
// pass on what the host's `map` has returned: a status can be any 32-bit number.
#ifdef __cplusplus
enum qz_lx_err : int32_t {
#else
enum qz_lx_err {
#endif
  QZ_LX_ERR_NONE = 0,
  QZ_LX_ERR_PROCESSING = 2,  // a stage failed
  QZ_LX_ERR_NO_MEMORY = 4,
  QZ_LX_ERR_SIZE_MISMATCH = 8,
  QZ_LX_ERR_INTERNAL = 16,  // see each call
  QZ_LX_ERR_BAD_ARGUMENT = 32
};
typedef enum qz_lx_err qz_lx_err;

// Frames ------------------------------------------------------------------------------------------

// With h the height and s the stride, divisions rounded down. Colours are full-range BT.601, as in
// a JPEG file.
typedef enum qz_frame_format {
  qz_frame_format_nv12 = 0,       // h rows of Y, then h/2 rows of U V U V ...; 3hs/2 bytes
  qz_frame_format_yuv420 = 1,     // Y, then U at hs and V at 5hs/4 with stride s/2; 3hs/2 bytes
  qz_frame_format_yuv444 = 2,     // Y, U and V of h rows each; 3hs bytes
  qz_frame_format_raw = 3,        // Y alone; hs bytes
  qz_frame_format_rgba32 = 4,     // four bytes a pixel; hs bytes
  qz_frame_format_yuy2 = 5,       // Y U Y V for every two pixels; hs bytes
  qz_frame_format_nv12_16 = 6,    // as nv12, with samples of 16 bits
  qz_frame_format_yuv420_16 = 7,  // as yuv420, likewise
  qz_frame_format_planar16 = 8,   // any three planes of 16 bits, laid out as yuv444
  qz_frame_format_raw16 = 9,      // as raw, with samples of 16 bits
  qz_frame_format_yuv444_16 = 10  // as yuv444, likewise
} qz_frame_format;

// An image in one buffer. Neither its address nor its stride needs any alignment. A composition
// refuses one without pixels, or whose stride or size is too small for them. Each plane follows the
// last row of the one before: where a driver pads there, the host must move the chroma up.
typedef struct qz_frame {
  void* data;
  int32_t size;  // of the buffer, in bytes
  int32_t width;
  int32_t height;
  int32_t format;  // a qz_frame_format
  int32_t stride;  // bytes from one row of the first plane to the next
  int32_t reserved;
} qz_frame;

typedef enum qz_lx_planar_type {
  qz_lx_planar_gray = 0,
  qz_lx_planar_tagged16 = 1,  // one plane of 16 bits, written to files inside a container
  qz_lx_planar_raw16 = 2,     // one plane of 16 bits
  qz_lx_planar_yuv444 = 3,
  qz_lx_planar_yuv420 = 4,      // U and V have half the width and height, and the full stride
  qz_lx_planar_nv12 = 5,        // Y, and a plane of U V U V ...
  qz_lx_planar_two_planes = 6,  // laid out as nv12; nothing converts it
  qz_lx_planar_rgb = 7,         // three planes
  qz_lx_planar_rgb_packed = 8,  // one plane of R G B
  qz_lx_planar_bgra_packed = 9  // one plane of B G R A
} qz_lx_planar_type;

// An image whose planes lie apart and share one stride. Planes that its type lacks are null.
typedef struct qz_lx_planar_image {
  int32_t width;
  int32_t height;
  int32_t stride;  // in bytes
  int32_t type;    // a qz_lx_planar_type
  int32_t size;    // of all planes, in bytes
  void* plane0;
  void* plane1;
  void* plane2;
} qz_lx_planar_image;

typedef enum qz_lx_scale_interp {
  qz_lx_scale_interp_nearest = 0,
  qz_lx_scale_interp_lookup = 1,  // only with `gdc_model` 2
  qz_lx_scale_interp_bilinear = 2,
  qz_lx_scale_interp_bicubic = 3,
  qz_lx_scale_interp_super = 4,   // area averaging; only with `gdc_model` 0, to a smaller size
  qz_lx_scale_interp_lanczos = 5  // only with `gdc_model` 0
} qz_lx_scale_interp;

// The host's services -----------------------------------------------------------------------------

// The host's log. Each callback takes a line, and a null pointer. Some lines end in a line feed. A
// callback that is null has its lines dropped or sent to another. Calls come from any thread, and
// several may come at once.
typedef struct qz_lx_log_env {
  void (*debug)(const char* line, void* reserved);
  void (*error)(const char* line, void* reserved);
  void (*info)(const char* line, void* reserved);
} qz_lx_log_env;

// The host's access to its image processing unit, and to the firmware for it, of which the library
// brings none. Addresses are those that the unit sees; neither they nor handles are ever 0.
//
// A run is open_firmware (once), load_firmware, map and set_mapped_arg for argument 1 and perhaps
// 2, start_firmware, wait_for_firmware, unmap, unload_firmware. An extension is loaded, with 3 as
// `kind`, and given its arguments once; a run of it is set_firmware_enabled with 0 and 1,
// wait_extension, and 0 again. Finished firmware sets the second word of its argument 1 to 1.
//
// open_firmware is given one of these names, followed by _rhm21_7731 if `isp_model` is 7731, or 77
// with a stepping of 0, else by _rhm21_7730a2:
//
//   HDR              multires_v2, warping_v2, deghosting_v2, lumaproc, chromaproc
//   ULL, extensions  warping_v2_em, mfnr_em, sce_em
//
// All functions must be set. 0 is success and a negative result a failure. So is a positive one of
// map, unmap, set_mapped_arg and load_extension, and of the unloading of an extension. A failed
// unmap or unload is not repeated.
typedef struct qz_lx_acc_api {
  void* isp;  // the host's own; handed back to every call but open_firmware
  void* (*open_firmware)(const char* name, uint32_t* size);
  int (*load_firmware)(void* isp, void* image, uint32_t size, uint32_t* handle);
  int (*unload_firmware)(void* isp, uint32_t handle);
  int (*map)(void* isp, void* memory, size_t size, uint32_t* address);
  int (*unmap)(void* isp, uint32_t address, size_t size);
  void* reserved1;
  int (*set_mapped_arg)(void* isp, uint32_t handle, uint32_t number, uint32_t address, size_t size);
  int (*start_firmware)(void* isp, uint32_t handle);
  int (*wait_for_firmware)(void* isp, uint32_t handle);
  void* reserved2;
  uint32_t isp_model;
  uint32_t isp_stepping;
  uint32_t fw_version_major;  // for any but version 2.1 the names are null
  uint32_t fw_version_minor;
  int (*set_firmware_enabled)(void* isp, uint32_t handle, int enabled);
  int (*wait_extension)(void* isp, uint32_t handle);
  int (*load_extension)(void* isp, void* image, uint32_t size, uint32_t* handle, int kind);
} qz_lx_acc_api;

// Memory that the image processing unit can reach. `free` is given the size that `alloc` was.
// Used only when both are set and there is an acceleration API.
typedef struct qz_lx_mem_callbacks {
  void* (*alloc)(void* isp, size_t size);
  void (*free)(void* isp, void* block, size_t size, qz_lx_acc_api* acc);
} qz_lx_mem_callbacks;

// Start and end -----------------------------------------------------------------------------------

typedef struct qz_lx_context qz_lx_context;

// Reads the configuration file /etc/lx.cfg, if there is one, starts the log and stores a context
// through `out`: null if there is no memory. `acc`, `env` and `mem` may each be null; without `env`
// the library says once on the standard error stream that it has no log.
LX_EXPORT void qz_lx_init(qz_lx_context** out, qz_lx_acc_api* acc, const qz_lx_log_env* env,
                          const qz_lx_mem_callbacks* mem);

// Frees the context and ends the log, of which a process has only one. The host unloads extensions
// before.
LX_EXPORT void qz_lx_uninit(qz_lx_context* ctx);

// What the compositions share ---------------------------------------------------------------------

// Where an instance composes. Only QZ_LX_TARGET_HOST does without a context.
typedef enum qz_lx_target {
  QZ_LX_TARGET_HOST = 0,   // on the processor
  QZ_LX_TARGET_QVE = 1,    // as firmware on the image processing unit
  QZ_LX_TARGET_REF = 4,    // only HDR: on the processor, in the firmware's arithmetic
  QZ_LX_TARGET_V2_REF = 6  // only ULL: its version 2, on the processor
} qz_lx_target;

// Tuning parameters in the TQD format, as a file of the camera module holds them.
typedef struct qz_lx_binary_data {
  const void* data;
  uint32_t size;
} qz_lx_binary_data;

// HDR ---------------------------------------------------------------------------------------------

typedef struct qz_lx_hdr_instance qz_lx_hdr_instance;

// The tone curve that the frames were made with. HDR needs no gains or exposure times: it measures
// the frames. All zeros, or a table that does not rise, stand for the curve of BT.709, which the
// log notes with an error line. Frames with levels of 16 to 235 need a table with those codes, or
// skies turn grey; for version 2, expand them first.
typedef struct qz_lx_hdr_runtime_params {
  const uint16_t* gamma_table;  // the codes, 0 to 255, of the linear values 0 to 1023
  uint32_t reserved[4];
  uint32_t gamma_count;  // entries of the table: 1024 are read, or none if there are fewer
} qz_lx_hdr_runtime_params;

// Stores an instance for outputs of `width` x `height` through `out`, or null on failure. Record
// 708 of `tuning` tunes it; where that is missing or `tuning` is null, built-in values do, which
// the log notes with an error line. A target that HDR lacks is QZ_LX_ERR_BAD_ARGUMENT.
//
// QZ_LX_TARGET_QVE and QZ_LX_TARGET_REF are version 2. It keeps work frames of that size, and makes
// them anew for a middle frame of another. Without them, or a unit that maps them, the status is
// QZ_LX_ERR_INTERNAL.
LX_EXPORT qz_lx_err qz_lx_hdr_init(qz_lx_hdr_instance** out, qz_lx_context* ctx, int width,
                                   int height, const qz_lx_binary_data* tuning, int target);

LX_EXPORT qz_lx_err qz_lx_hdr_uninit(qz_lx_hdr_instance* instance);

// Composes three exposures of one scene into `output`, and scales that into `output_pv`.
//
// `inputs`     `count` = 3 NV12 frames, in this order: the dark, the middle, the bright exposure.
//              The result shows the scene where and as the middle one has it. None may be smaller
//              than the output in width, height, stride or size; of a larger one the centre is
//              used. THEIR PIXELS ARE OVERWRITTEN: they are the library's work memory. Each needs
//              a buffer that no other frame of the call shares.
// `input_pvs`  a small copy of each, its post-view, from which the exposures are measured: NV12 or
//              YUY2, as wide and high as `output_pv`, whose sides are 2 or more. They are only
//              read. 320 columns are enough: the luma of the result is then, on average, within
//              about 2 levels of what full-size ones give. With 16, parts may be 100 levels off.
// `output`, `output_pv`  NV12 frames with buffers of their own, which the host provides. Sides
//              should be even, those of the inputs too. What lies between the rows of `output` may
//              be overwritten, so it cannot be a part of a larger picture.
//
// An exposure is left out if it is shifted against the middle one by more than 3.9% of a side,
// shows another scene, is white or black all over, or is the brighter one where it should be the
// darker, as in a wrong order or when half a frame is missing. One that shows nothing but a few
// lights may be too. If only one is left out, no status tells. In version 1 an error line does, for
// any of these reasons: "Camera shake too large to register frame 0", or 2.
//
// QZ_LX_ERR_NONE           both outputs are written. With a tuned level of 0 they are copies of the
//                          middle frame and its post-view.
// QZ_LX_ERR_INTERNAL       the fallback: both outputs are written and show the middle exposure. So
//                          it ends when both others were left out, as they are as a rule with
//                          fewer than 77 rows, or when memory ran out. The record `output` may have
//                          taken the stride of the middle frame.
//                          But if only the post-view could not be scaled, `output` holds the
//                          composition, and `output_pv` the post-view of the dark exposure.
// QZ_LX_ERR_BAD_ARGUMENT   a format, a size or the count breaks a rule above; nothing is written.
// QZ_LX_ERR_NO_MEMORY      none to convert YUY2 post-views; nothing is written.
// QZ_LX_ERR_SIZE_MISMATCH  with a tuned level of 0, the middle frame and `output` differ in `size`.
//
// Version 2 reports its fallback only to the log, and returns QZ_LX_ERR_NONE, also where `output`
// has taken another stride. It also falls back when firmware fails, for an input smaller than the
// middle one, and beyond 8064 columns. Its QZ_LX_ERR_INTERNAL means that memory ran out before
// anything was written. On the unit it copies frames whose stride is not their width rounded up
// to 32.
LX_EXPORT qz_lx_err qz_lx_hdr_compose(qz_lx_hdr_instance* instance, qz_frame* output,
                                      qz_frame* output_pv, const qz_frame* inputs,
                                      const qz_frame* input_pvs, int count,
                                      const qz_lx_hdr_runtime_params* params);

// Does nothing and succeeds: a composition cannot be interrupted.
LX_EXPORT qz_lx_err qz_lx_hdr_abort(qz_lx_hdr_instance* instance);

// ULL: ultra-low light ----------------------------------------------------------------------------

typedef struct qz_lx_ull_handle qz_lx_ull_handle;

// What the camera knows of a dark burst. HDR has a record of its own, which puts other things in
// the same bytes: never pass this one in its place.
typedef struct qz_lx_runtime_params {
  int32_t reserved1;
  // Their product is the sensor's total gain, analogue times digital: 1 at its base sensitivity. It
  // is about the ISO speed / 100; a host that knows only this passes it as `gain_a`, with 1 as
  // `gain_b`. The noise that is taken out follows from the total. Small sensors have more of it:
  // version 2 leaves the grain of some phones, and takes it out at twice their total. Version 1
  // lifts the shadows unless the digital `gain_b` is 3 or more, or only one frame takes part.
  // Version 2 lifts them the less, the higher the total is; up to a total of 8 it leaves the luma
  // as the first frame has it, and it has its full effect from 16. Below that its colours are still
  // the enhanced ones, on luma that is less enhanced. With the built-in noise numbers it merges
  // nothing near 8.
  float gain_a;
  float gain_b;
  int32_t reserved2;
  int32_t reserved3;
  uint8_t reserved4;
  int32_t reserved5;
  // Version 1: null, or for frames that the host has aligned a flag for each; 0 takes it. With
  // flags the library aligns nothing.
  int32_t* frames_to_ignore;
  uint32_t reserved6;
} qz_lx_runtime_params;

// Stores an instance for frames of `width` x `height` through `out`, or null on failure. Record 707
// of `tuning` tunes it, or else built-in values, which the log notes with an error line: without
// `tuning` "Binary data is null pointer." The target chooses the version:
//
// QZ_LX_TARGET_HOST    version 1: merges up to 8 frames and enhances the contrast.
// QZ_LX_TARGET_QVE     version 1 as firmware, for frames of just this size. It takes up to 4 frames
//                      and merges 3. It aligns frames of 129 to 8064 columns; of others that the
//                      host has not aligned it uses the first alone. The extensions must be loaded
//                      while it composes.
// QZ_LX_TARGET_V2_REF  version 2: merges up to 10 frames with even sides, denoises luma and chroma
//                      by what the merge has left, and enhances the contrast.
//
// Any other target is QZ_LX_ERR_BAD_ARGUMENT or QZ_LX_ERR_INTERNAL.
LX_EXPORT qz_lx_err qz_lx_ull_init(qz_lx_ull_handle** out, qz_lx_context* ctx, int width,
                                   int height, const qz_lx_binary_data* tuning, int target);

LX_EXPORT qz_lx_err qz_lx_ull_uninit(qz_lx_ull_handle* handle);

// Composes a burst of dark, noisy frames into `output`, and scales that into `output_pv`.
//
// `inputs`     `count` NV12 frames of one exposure, as wide and high as the output, and for version
//              1 of one stride. The result shows the scene where and as the first has it. Frames
//              beyond the version's limit are not used. THEIR PIXELS ARE OVERWRITTEN. Each
//              needs a buffer that no other frame of the call shares.
// `input_pvs`  a small NV12 copy of each, as wide and high as `output_pv`. Only the first is read,
//              when the burst is passed by.
// `output`, `output_pv`  NV12 frames with buffers of their own, which the host provides. The second
//              is not the larger, and what lies between its rows may be overwritten.
//
// What has moved is taken from the first frame alone; version 2 looks for it only in luma. Of a
// frame that cannot be aligned, such as one that is shifted by more than 3.9% of a side or has
// fewer than about 80 rows, version 1 uses nothing, and version 2 what looks alike. With a tuned
// level of 0 the burst is passed by: the outputs are copies of the first frame and its post-view.
//
// QZ_LX_ERR_NONE  both outputs are written. If memory was short, a stage may have been left out.
// After any other status version 2 has passed the burst by, as far as the frames allow that.
// Version 1 has no picture then:
// QZ_LX_ERR_BAD_ARGUMENT, QZ_LX_ERR_SIZE_MISMATCH  a rule above is broken, or the gain is negative,
//                 which the log does not say; nothing is written. But with a tuned level of 0
//                 `output` may be, and the status may be QZ_LX_ERR_INTERNAL.
// QZ_LX_ERR_INTERNAL, QZ_LX_ERR_PROCESSING, QZ_LX_ERR_NO_MEMORY  memory ran out, or the frames are
//                 too small: a side below 64 pixels may be, and one of 1 in `output_pv` is.
// On the unit, QZ_LX_ERR_PROCESSING also means that firmware is missing or has failed, and a
// failure of the host's `map` is passed on as it is.
LX_EXPORT qz_lx_err qz_lx_ull_compose(qz_lx_ull_handle* handle, qz_frame* output,
                                      qz_frame* output_pv, const qz_frame* inputs,
                                      const qz_frame* input_pvs, int count,
                                      const qz_lx_runtime_params* params);

// Does nothing and succeeds.
LX_EXPORT qz_lx_err qz_lx_ull_abort(qz_lx_ull_handle* handle);

// The operations table ----------------------------------------------------------------------------

// The calls above and some for images, for a host that looks up one symbol only.
typedef struct qz_lx_ops_table {
  void (*init)(qz_lx_context** out, qz_lx_acc_api* acc, const qz_lx_log_env* env,
               const qz_lx_mem_callbacks* mem);
  void (*uninit)(qz_lx_context* ctx);

  // The firmware of ULL on the image processing unit. Neither call may overlap such a composition.
  // QZ_LX_ERR_BAD_ARGUMENT without an acceleration API. Loading fails only without memory: firmware
  // that the host lacks or refuses is logged, and missed when it is needed. Unloading lets go of
  // all, and is QZ_LX_ERR_INTERNAL if the host has reported a failure.
  qz_lx_err (*load_extensions)(qz_lx_context* ctx);
  qz_lx_err (*unload_extensions)(qz_lx_context* ctx);

  qz_lx_err (*hdr_init)(qz_lx_hdr_instance** out, qz_lx_context* ctx, int width, int height,
                        const qz_lx_binary_data* tuning, int target);
  qz_lx_err (*hdr_uninit)(qz_lx_hdr_instance* instance);
  qz_lx_err (*hdr_compose)(qz_lx_hdr_instance* instance, qz_frame* output, qz_frame* output_pv,
                           const qz_frame* inputs, const qz_frame* input_pvs, int count,
                           const qz_lx_hdr_runtime_params* params);

  qz_lx_err (*ull_init)(qz_lx_ull_handle** out, qz_lx_context* ctx, int width, int height,
                        const qz_lx_binary_data* tuning, int target);
  qz_lx_err (*ull_uninit)(qz_lx_ull_handle* handle);
  qz_lx_err (*ull_compose)(qz_lx_ull_handle* handle, qz_frame* output, qz_frame* output_pv,
                           const qz_frame* inputs, const qz_frame* input_pvs, int count,
                           const qz_lx_runtime_params* params);

  // An image with a stride that is a multiple of 64 and any content. A frame starts on a page, and
  // so does each plane of a planar image. Null for an unknown type or format, an impossible size,
  // or without memory.
  qz_lx_planar_image* (*planar_image_alloc)(int32_t width, int32_t height, int32_t type);
  qz_frame* (*frame_alloc)(int32_t width, int32_t height, int32_t format);
  // Only for what the two above made, or null.
  void (*planar_image_free)(qz_lx_planar_image* image);
  void (*frame_free)(qz_frame* frame);

  // Writes the pixels of `src` into `dst`, which is at least as large, in the type that `dst` has.
  // 0, or -1 for a missing plane, a stride that is too small, or types that are not among these:
  //   to yuv444       from yuv420, rgb, rgb_packed, bgra_packed
  //   to yuv420       from gray, yuv444, yuv420, nv12
  //   to nv12         from gray, yuv420, nv12
  //   to rgb          from yuv444, rgb_packed, bgra_packed
  //   to rgb_packed   from yuv444, yuv420, rgb, bgra_packed
  //   to bgra_packed  from yuv444, rgb, rgb_packed
  // From gray, the chroma is 0, which is green.
  int32_t (*planar_image_convert)(const qz_lx_planar_image* src, qz_lx_planar_image* dst);

  // Scales `src` to the size of `dst`, which has the same type: 0, or 1 on failure. `interpolation`
  // is a qz_lx_scale_interp. `gdc_model` 0 scales yuv444, yuv420 and rgb at the best quality; 1 and
  // 2 scale yuv420 and nv12 as the two versions of the image processing unit's distortion
  // correction do.
  int32_t (*scale_frame)(const qz_lx_planar_image* src, qz_lx_planar_image* dst,
                         int32_t interpolation, int32_t gdc_model);
} qz_lx_ops_table;

// Always the same table; may be called before qz_lx_init.
LX_EXPORT const qz_lx_ops_table* GetLxLibrary(void);

#ifdef __cplusplus
}
#endif

#endif
