// The layouts of the files. Samples are interleaved, narrowed and swapped on their way out.
#include "util/image_writers.h"

#include <array>

#include "util/color_planes.h"
#include "util/frame.h"
#include "util/output_file.h"
#include "util/owned_plane.h"
#include "util/planar_image.h"
#include "util/scalar_math.h"

namespace {

// The planes of U and V of a 4:2:0 frame, in rows of half its stride.
void put_half_rows(output_file& file, const qz_frame& frame, int sample_size) {
  // Marked as yuv420, a 16-bit frame can be passed to planes_of too. Its planes still count bytes,
  // hence the factor of the sample size: a width of 6 gives rows of 3 bytes, or of 6 for two-byte
  // samples.
  const yuv_planes planes = planes_of(as_planar(frame));
  const int bytes = frame.width / 2 * sample_size;
  file.put_rows(planes.u.region(0, 0, bytes, frame.height / 2));
  file.put_rows(planes.v.region(0, 0, bytes, frame.height / 2));
  // The file has half a row for each of luma: of an odd number, the last one shows nothing.
  file.put_rows(planes.u.region(0, frame.height - 1, bytes, frame.height % 2));
}

void put_visible_bytes(output_file& file, const qz_frame& frame) {
  switch (frame.format) {
    case qz_frame_format_yuy2:
    case qz_frame_format_nv12_16:
    case qz_frame_format_planar16:
      return;  // with an empty file
  }
  // For the two planar 4:2:0 formats these rows are only the luma, so their chroma has to follow.
  // For all other formats they already hold every plane, and for an unknown one they are empty.
  file.put_rows(full_rows_of(frame));
  if (frame.format == qz_frame_format_yuv420) put_half_rows(file, frame, 1);
  if (frame.format == qz_frame_format_yuv420_16) put_half_rows(file, frame, 2);
}

void put_planes(output_file& file, yuv_planes<uint8_t> planes) {
  for (int channel = 0; channel < 3; channel++) file.put_rows(planes[channel]);
}

int qz_lx_write_yuv420_frame_to_file(const qz_frame& frame, output_file& file) {
  put_planes(file, planes_of(frame));
  // The single puts are not checked; the file is asked once, after the last of them.
  LX_CHECK(file.is_written(), -1, QZ_LX_FRAME, "Failed to write to file.");
  return 0;
}

int qz_lx_write_nv12_frame_to_file(const qz_frame& frame, output_file& file) {
  file.put_rows(luma_of(frame));
  const plane<uint8_t> pairs = chroma_pairs_of(frame);
  // Two passes over the same pairs pull them apart: of a row U0 V0 U1 V1 the first takes bytes 0
  // and 2, the second bytes 1 and 3. All of U thus comes before all of V, and the file has the
  // plane order of one written from yuv420.
  for (int member : {0, 1}) {
    file.put_rows({pairs.width / 2, pairs.height},
                  [=](int x, int y) { return pairs[y][2 * x + member]; });
  }
  LX_CHECK(file.is_written(), -1, QZ_LX_FRAME, "Failed to write to file.");
  return 0;
}

int write_as_planes(const qz_frame& frame, output_file& file) {
  if (frame.format == qz_frame_format_yuv420) return qz_lx_write_yuv420_frame_to_file(frame, file);
  LX_CHECK(frame.format == qz_frame_format_nv12, -1,
           QZ_LX_FRAME.as("qz_lx_write_to_file_with_ftrn"), "A frame format isn't supported.");
  return qz_lx_write_nv12_frame_to_file(frame, file);
}

// A PGM file of level(x, y), a byte.
template <class Level>
int write_pgm(const char* path, ruk_size size, Level level) {
  constexpr log_source writer = QZ_LX_LOGGER.as("qz_lx_write_to_pgm");
  // Checked before the file is opened, as the path is needed for that.
  LX_CHECK(path, -1, writer, "Invalid argument");
  output_file file(path);
  LX_CHECK(file, -1, writer, "Couldn't open file");
  // A highest value of 255 tells readers to expect one byte per sample, so `level` must return a
  // type of exactly one byte.
  file.print("P5\n%i %i %i\n", size.width, size.height, 255);
  file.put_rows(size, level);
  LX_CHECK(file.is_written(), -1, writer, "Couldn't write data to PGM file");
  return 0;
}

// A PPM file of stored(sample), which has one byte or two.
template <class T, class Stored>
int write_ppm(const char* path, rgb_planes<const T> image, Stored stored) {
  // Tested before the file is opened, so that bad input creates none. Only the size of `r` is used
  // below; `g` and `b` must be at least as large.
  if (!image.r.data || !image.g.data || !image.b.data || image.r.empty()) return 1;
  output_file file(path);
  if (!file) return 1;
  // The type that `stored` returns decides, and the call inside sizeof is never run. A PPM reader
  // takes two bytes per sample once the highest value is above 255.
  const int highest = sizeof(stored(0)) == 1 ? 255 : 65535;
  file.print("P6\n%i %i %i\n", image.r.width, image.r.height, highest);
  file.put_rows(image.r.size(), [&](int x, int y) {
    // One pixel is an array of three samples, which interleaves the planes as R G B: 3 bytes, or 6
    // if `stored` returns two.
    return std::array{stored(image.r[y][x]), stored(image.g[y][x]), stored(image.b[y][x])};
  });
  return file.is_written() ? 0 : 1;
}

// Without the clamp the cast would wrap, and 256 would turn from white to black.
uint8_t as_byte(int value) { return uint8_t(std::clamp(value, 0, 255)); }

}  // namespace

int qz_write_to_file(const qz_frame& frame, const char* path) {
  output_file file(path);
  if (!file) return -1;
  put_visible_bytes(file, frame);
  LX_CHECK(file.is_written(), -1, QZ_LX_FRAME, "Failed to write to file.");
  return 0;
}

int qz_lx_write_to_file_with_ftrn(const qz_frame* frame, const char* path,
                                  const qz_lx_runtime_params* params) {
  LX_CHECK(frame && path && params, -1, QZ_LX_FRAME, "Bad input arguments.");
  output_file file(path);
  LX_CHECK(file, -1, QZ_LX_FRAME, "Failed to open file.");
  // The status is kept, not returned at once: the trailer below is written in either case, and a
  // format that was refused still yields -1 at the end.
  const int status = write_as_planes(*frame, file);
  file.print("FTRNV2");
  // The values go out one after another without names, so their order and types are the layout of
  // the trailer. The cast fixes the width of reserved4 at four bytes.
  file.put(params->reserved1, params->gain_a, params->gain_b, params->reserved2, params->reserved3,
           int32_t(params->reserved4), params->reserved5);
  return file.is_written() ? status : -1;
}

int qz_lx_planar_image_write(const qz_lx_planar_image& image, const char* path) {
  output_file file(path);
  if (!file) return 1;
  if (image.type == qz_lx_planar_tagged16) {
    file.print("BHBY2 ");
    // The header has two bytes for each side, so the casts set the size of the field, and sides
    // must stay below 65536.
    file.put(uint16_t(image.width), uint16_t(image.height));
    file.print("EHBP");
    file.put_rows(plane_of(image, 0));
    file.print("EP");
  } else if (image.type == qz_lx_planar_raw16 || image.type == qz_lx_planar_yuv420) {
    put_planes(file, planes_of(image));
  } else {
    // Any other type is written by way of a yuv420 copy, which lives until its planes are in the
    // file.
    const owned_planar_image converted = qz_lx_planar_image_clone(image, qz_lx_planar_yuv420);
    if (!converted) return 1;
    put_planes(file, planes_of(*converted));
  }
  return file.is_written() ? 0 : 1;
}

int qz_lx_write_to_pgm(const char* path, plane<const uint8_t> image) {
  LX_CHECK(image.data && !image.empty() && image.step >= image.width, -1, QZ_LX_LOGGER,
           "Invalid argument");
  return write_pgm(path, image.size(), [=](int x, int y) { return image[y][x]; });
}

int qz_lx_write_to_pgm_16u(const char* path, plane<const uint16_t> image, int shift) {
  if (!image.data || image.empty()) return 1;
  return write_pgm(path, image.size(), [=](int x, int y) {
    // Where the shift is too small for the range of the samples, values above 255 remain, and
    // as_byte turns them into 255.
    return as_byte(qz_lx_round_shift<int>(image[y][x], shift));
  });
}

int qz_lx_write_to_ppm_8u_p3(const char* path, rgb_planes<const uint8_t> image) {
  return write_ppm(path, image, [](uint8_t sample) { return sample; });
}

int qz_lx_write_to_ppm_16u_p3(const char* path, rgb_planes<const uint16_t> image, int shift) {
  return write_ppm(path, image,
                   [=](int sample) { return as_byte(qz_lx_round_shift(sample, shift)); });
}

int qz_lx_write_to_ppm16_16u_p3(const char* path, rgb_planes<const uint16_t> image) {
  return write_ppm(path, image, [](uint16_t sample) {
    // PPM stores the high byte first. Splitting by value gives that order on any machine: 0x1234
    // is written as 0x12, 0x34.
    return std::array{uint8_t(sample >> 8), uint8_t(sample)};
  });
}

qz_lx_algo_status qz_lx_write_to_ppm(const qz_lx_planar_image* image, const char* path) {
  if (!image) return QZ_LX_ALGO_BAD_ARGUMENT;
  // Gray has no chroma to convert, so it becomes a PGM file despite the name of the function.
  if (image->type == qz_lx_planar_gray) {
    return qz_lx_algo_status(qz_lx_write_to_pgm(path, plane_of(*image, 0)));
  }
  if (image->type == qz_lx_planar_nv12) {
    const owned_planar_image converted = qz_lx_planar_image_clone(*image, qz_lx_planar_yuv420);
    // The copy is yuv420, so this call goes on to the conversion below and does not come back
    // here.
    return converted ? qz_lx_write_to_ppm(converted.get(), path) : QZ_LX_ALGO_NO_MEMORY;
  }
  if (image->type != qz_lx_planar_yuv420) return QZ_LX_ALGO_FAILED;
  // The conversion needs R, G and B at full size, so these planes take the size of the image, not
  // that of its chroma.
  const owned_rgb_planes<uint8_t> rgb({image->width, image->height});
  if (!rgb) return QZ_LX_ALGO_NO_MEMORY;
  if (qz_lx_yuv420_to_rgb(planes_of(*image), rgb) != QZ_LX_ALGO_OK) return QZ_LX_ALGO_FAILED;
  return qz_lx_write_to_ppm_8u_p3(path, rgb) == 0 ? QZ_LX_ALGO_OK : QZ_LX_ALGO_FAILED;
}
