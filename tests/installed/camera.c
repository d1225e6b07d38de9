// Photographs a chequered wall three times, and hands the frames to the README's host.
#include <lx.h>
#include <stdlib.h>
#include <string.h>

qz_lx_context* start_lx(void);
qz_lx_err take_hdr(qz_lx_context* lx, qz_frame* out, qz_frame* out_pv, const qz_frame in[3],
                   const qz_frame in_pv[3]);

static qz_frame photograph(int width, int height, int exposure) {
  const int size = width * height * 3 / 2;
  uint8_t* const pixels = memset(malloc(size), 128, size);
  for (int y = 0; y < height; y++) {
    for (int x = 0; x < width; x++) {
      // Evaluated from left to right, with the remainder last, so the bracket lies between 20 and
      // 79. Times an exposure of 3 that is at most 237, which fits a byte. An exposure of 0 gives
      // black.
      pixels[y * width + x] = exposure * (20 + x * 20 / width * (y * 15 / height) * 7 % 60);
    }
  }
  return (qz_frame){pixels, size, width, height, qz_frame_format_nv12, width, 0};
}

int main(void) {
  qz_frame in[3], in_pv[3], out = photograph(320, 240, 0), out_pv = photograph(80, 60, 0);
  for (int i = 0; i < 3; i++) {
    in[i] = photograph(320, 240, i + 1);
    in_pv[i] = photograph(80, 60, i + 1);
  }
  qz_lx_context* const lx = start_lx();
  const qz_lx_err status = take_hdr(lx, &out, &out_pv, in, in_pv);
  qz_lx_uninit(lx);
  // The output began black, so a first pixel other than 0 shows that it was written. The exit code
  // is 0 on success.
  return status != QZ_LX_ERR_NONE || *(uint8_t*)out.data == 0;
}
