// A host in C: three NV12 exposures (dark, middle, bright) and their post-views become one picture.
#include <lx.h>
#include <stdio.h>

static void print(const char* line, void* reserved) { (void)reserved, puts(line); }

// Once, before the first picture; qz_lx_uninit follows the last.
qz_lx_context* start_lx(void) {
  static const qz_lx_log_env log = {.error = print};
  qz_lx_context* lx;
  qz_lx_init(&lx, NULL, &log, NULL);
  return lx;
}

// For each picture, on any thread.
qz_lx_err take_hdr(qz_lx_context* lx, qz_frame* out, qz_frame* out_pv, const qz_frame in[3],
                   const qz_frame in_pv[3]) {
  const qz_lx_hdr_runtime_params params = {0};  // the frames have the tone curve of BT.709
  qz_lx_hdr_instance* hdr;
  qz_lx_err status = qz_lx_hdr_init(&hdr, lx, out->width, out->height, NULL, QZ_LX_TARGET_HOST);
  if (status == QZ_LX_ERR_NONE) {
    status = qz_lx_hdr_compose(hdr, out, out_pv, in, in_pv, 3, &params);  // overwrites `in`
    qz_lx_hdr_uninit(hdr);
  }
  return status;
}
