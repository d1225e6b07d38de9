// The names of the dumps' files, and the text of the tables.
#include "util/dumps.h"

#include "util/frame_convert.h"
#include "util/histogram.h"
#include "util/image_writers.h"
#include "util/output_file.h"
#include "util/planar_image.h"
#include "util/warp_descr.h"

namespace {

// Decides whether a dump is wanted, builds the path of its file and either passes it to a picture
// writer or prints a table as text. Leveled pictures end in dump_picture, which tests the level,
// puts the size into the name and reports a writer that fails. Tables and the frame with a trailer
// ask only whether a logger is installed. Paths are told apart by kind, time stamp and ending
// alone, so two dumps that agree in these share one path.
bool is_wanted(int level) { return level <= qz_lx_log_get_frame_level(); }

using path_text = short_text<sizeof qz_lx_log_config::dirname + 256>;

// <dump folder>/<kind>_<time stamp>, and an ending as for printf.
__attribute__((format(printf, 2, 3))) path_text dump_path(const char* kind, const char* ending,
                                                          ...) {
  path_text path;
  path.add("%s/%s_%s", qz_lx_log_get_dump_dir(), kind, qz_lx_log_get_timestamp().text);
  // The arguments belong to `ending` alone, so the common start of the path is added before them
  // by a call of its own.
  va_list arguments;
  va_start(arguments, ending);
  path.add(ending, arguments);
  va_end(arguments);
  return path;
}

// Has write(path), which returns 0 for success, make the file of a picture.
template <class Write>
void dump_picture(const char* function, int level, const dump_name& name, ruk_size size,
                  const char* ending, Write write) {
  // This comes before the path is built or the writer runs, so an unwanted dump costs little. Most
  // of the public functions below rely on it and have no test of their own.
  if (!is_wanted(level)) return;
  // A name of ghost_map at 640 x 480 with the ending .pgm gives IMG_<time
  // stamp>_ghost_map_640x480.pgm in the dump folder.
  const path_text path =
      dump_path("IMG", "_%s_%dx%d%s", name.c_str(), size.width, size.height, ending);
  // `function` is the __func__ of the public function; taken here, it would name dump_picture. The
  // empty second argument is the return value, of which a void function has none.
  LX_CHECK(write(path.c_str()) == 0, , QZ_LX_LOGGER.as(function),
           "Writing frame to file %s failed.", path.c_str());
}

// The end of the name of a raw file, for frame `index` of `count`.
struct yuv_ending {
  char text[32];

  yuv_ending(bool has_chroma, int index, int count) {
    const char* const layout = has_chroma ? "P420" : "P400";
    // A single has_chroma frame ends in _P420.yuv, the first of several in _P420_01.yuv. With one
    // frame the format does not use the number, and printf ignores surplus arguments.
    std::snprintf(text, sizeof text, count == 1 ? "_%s.yuv" : "_%s_%02d.yuv", layout, index + 1);
  }
};

// A table as rows of numbers, each `digits` wide.
template <class T>
void print_rows(output_file& file, const char* indent, int digits, plane<const T> table) {
  for (int y = 0; y < table.height; y++) {
    file.print("%s", indent);
    // `digits` is a least width: shorter numbers are padded on the left, longer ones are printed
    // in full and shift the columns.
    for (int x = 0; x < table.width; x++) file.print("%*d,", digits, table[y][x]);
    file.print("\n");
  }
}

// Looks at an array as a table without copying it, so the array must outlive the plane. Only full
// rows count: 256 values make 16 rows, 40 values make two and leave out the last eight.
template <class T>
plane<const T> in_rows_of_16(const T* values, size_t count) {
  // The step is in bytes, 32 for values of 16 bits.
  return {values, 16 * sizeof(T), 16, int(count / 16)};
}

// Reads nine numbers from `m`, as three rows of three.
void print_motion(output_file& file, int frame, const double* m) {
  file.print("motion_params[%d] = {\n", frame);
  file.print("  %02.8f, %02.8f, %02.8f,\n", m[0], m[1], m[2]);
  file.print("  %02.8f, %02.8f, %02.8f,\n", m[3], m[4], m[5]);
  file.print("  %02.8f, %02.8f, %02.8f \n", m[6], m[7], m[8]);
  file.print("};\n");
}

void print_descriptor(output_file& file, int frame, const qz_lx_warp_descr& descr) {
  const int width = descr.table_width, height = descr.table_height;
  // Rows lie row_entries apart, however few of them table_width uses, so the step must not be
  // derived from the width.
  constexpr int step = qz_lx_warp_descr::row_entries * sizeof(int32_t);
  file.print("warp_descr[%d].table_width = %d\n", frame, width);
  file.print("warp_descr[%d].table_height = %d\n", frame, height);
  file.print("warp_descr[%d].channel_height = %d\n", frame, descr.channel_height);
  file.print("warp_descr[%d].x_coords = {\n", frame);
  print_rows<int32_t>(file, "  ", 6, {descr.x_coords, step, width, height});
  file.print("};\nwarp_descr[%d].y_coords = {\n", frame);
  print_rows<int32_t>(file, "  ", 6, {descr.y_coords, step, width, height});
  file.print("};\n\n");
}

}  // namespace

dump_name::dump_name(const char* format, ...) {
  // 1 is the lowest level of a picture. If it is not wanted, no higher one is either, and the text
  // stays empty.
  if (!is_wanted(1)) return;
  va_list arguments;
  va_start(arguments, format);
  text.add(format, arguments);
  va_end(arguments);
}

void qz_lx_log_qz_frame(int level, std::span<const qz_frame> frames, const dump_name& name) {
  // Tested here as well as in dump_picture, so that unwanted dumps neither convert frames nor log
  // complaints about them.
  if (!is_wanted(level)) return;
  LX_CHECK(frames.data(), , QZ_LX_LOGGER, "Invalid input frame array (NULL pointer).");
  const int count = int(frames.size());
  for (int i = 0; i < count; i++) {
    // Returns from the whole function; frames before this one have already been written. The
    // message counts from 1, as the file names do.
    LX_CHECK(frames[i].data, , QZ_LX_LOGGER, "Invalid %d. input frame (NULL pointer).", i + 1);
    // Declared outside the branch because `frame` below may refer to it until the file is written.
    owned_frame converted;
    if (frames[i].format == qz_frame_format_nv12) {
      converted = qz_convert_frame(frames[i], qz_frame_format_yuv420);
      LX_CHECK(converted, , QZ_LX_LOGGER, "Failed to convert yuv420 frame to nv12 frame");
    }
    const qz_frame& frame = converted ? *converted : frames[i];
    // An nv12 frame is yuv420 by now, so one comparison is enough.
    const bool has_chroma = frame.format == qz_frame_format_yuv420;
    LX_CHECK(has_chroma || frame.format == qz_frame_format_raw, , QZ_LX_LOGGER,
             "Unsupported frame format");
    // The temporary yuv_ending lives until dump_picture returns, so a pointer to its text can be
    // passed.
    dump_picture(__func__, level, name, {frame.width, frame.height},
                 yuv_ending(has_chroma, i, count).text,
                 [&](const char* path) { return qz_write_to_file(frame, path); });
  }
}

void qz_lx_log_yuv_frame(int level, std::span<const qz_lx_planar_image> images,
                         const dump_name& name) {
  if (!is_wanted(level)) return;
  const int count = int(images.size());
  for (int i = 0; i < count; i++) {
    const qz_lx_planar_image& image = images[i];
    // Unlike a qz_frame, an nv12 image is not converted here but goes to its writer as it is.
    const bool has_chroma = image.type == qz_lx_planar_yuv420 || image.type == qz_lx_planar_nv12;
    LX_CHECK(has_chroma || image.type == qz_lx_planar_gray, , QZ_LX_LOGGER,
             "Unsupported frame format");
    dump_picture(__func__, level, name, {image.width, image.height},
                 yuv_ending(has_chroma, i, count).text,
                 [&](const char* path) { return qz_lx_planar_image_write(image, path); });
  }
}

void log_frame_with_trailer(const qz_frame& frame, const qz_lx_runtime_params& params,
                            const dump_name& name) {
  if (!qz_lx_log_is_installed()) return;
  const path_text path =
      dump_path("ull", "_%dx%d_P420_%s.yuv", frame.width, frame.height, name.c_str());
  qz_lx_write_to_file_with_ftrn(&frame, path.c_str(), &params);
}

void qz_lx_log_pgm_frame_8u_p1(int level, plane<const uint8_t> image, const dump_name& name) {
  dump_picture(__func__, level, name, image.size(), ".pgm",
               [&](const char* path) { return qz_lx_write_to_pgm(path, image); });
}

void qz_lx_log_pgm_frame_16u_p1(int level, plane<const uint16_t> image, int shift,
                                const dump_name& name) {
  // dump_picture knows nothing of `shift`; the lambda carries it to the writer, so writers with
  // different parameters share one path.
  dump_picture(__func__, level, name, image.size(), ".pgm",
               [&](const char* path) { return qz_lx_write_to_pgm_16u(path, image, shift); });
}

void qz_lx_log_ppm_frame_8u_p3(int level, rgb_planes<const uint8_t> image, const dump_name& name) {
  dump_picture(__func__, level, name, image.r.size(), ".ppm",
               [&](const char* path) { return qz_lx_write_to_ppm_8u_p3(path, image); });
}

void qz_lx_log_ppm_frame_16u_p3(int level, rgb_planes<const uint16_t> image, int shift,
                                const dump_name& name) {
  dump_picture(__func__, level, name, image.r.size(), ".ppm",
               [&](const char* path) { return qz_lx_write_to_ppm_16u_p3(path, image, shift); });
}

void qz_lx_log_ppm16_frame_16u_p3(int level, rgb_planes<const uint16_t> image,
                                  const dump_name& name) {
  dump_picture(__func__, level, name, image.r.size(), ".ppm",
               [&](const char* path) { return qz_lx_write_to_ppm16_16u_p3(path, image); });
}

void qz_lx_log_ppm_frame(const qz_frame& frame, const dump_name& name) {
  const std::optional<qz_lx_planar_image> view = qz_lx_planar_image_from_frame(frame);
  // A frame that has no such view leaves neither a file nor a message.
  if (!view) return;
  // The writer runs before dump_picture returns, while `view` still exists.
  dump_picture(__func__, 1, name, {frame.width, frame.height}, ".ppm",
               [&](const char* path) { return qz_lx_write_to_ppm(&*view, path); });
}

void qz_lx_log_warp_params(std::span<const double> motions,
                           const qz_lx_warp_descr* const* descriptors) {
  if (!qz_lx_log_is_installed()) return;
  const path_text path = dump_path("warp_params", ".log");
  output_file file(path.c_str());
  LX_CHECK(file, , QZ_LX_HDR, "Failed to open file %s", path.c_str());
  // 18 numbers make two frames, the second starting at motions[9]. Numbers after the last full
  // nine are ignored.
  for (int frame = 0; frame < std::ssize(motions) / 9; frame++) {
    print_motion(file, frame, &motions[9 * frame]);
    // Each entry is dereferenced, so an array that is given needs a valid pointer for every frame
    // of `motions`.
    if (descriptors) print_descriptor(file, frame, *descriptors[frame]);
  }
}

void qz_lx_log_histogram(std::span<const qz_lx_hist256> histograms) {
  if (!qz_lx_log_is_installed()) return;
  const path_text path = dump_path("histogram", ".log");
  output_file file(path.c_str());
  LX_CHECK(file, , QZ_LX_HDR, "Failed to open file %s", path.c_str());
  for (int i = 0; i < std::ssize(histograms); i++) {
    file.print("histogram[%d] = {\n", i);
    // Both tables have 256 entries and print as 16 rows of 16. The one headed cdf is the
    // histogram's `lut`.
    print_rows(file, "  ", 8, in_rows_of_16(histograms[i].bins, 256));
    file.print("};\n\ncdf[%d] = {\n", i);
    print_rows(file, "  ", 4, in_rows_of_16(histograms[i].lut, 256));
    file.print("};\n\n");
  }
}

void qz_lx_log_gamma(std::span<const uint16_t> values) {
  if (!qz_lx_log_is_installed() || !values.data()) return;
  const path_text path = dump_path("gamma", ".log");
  output_file file(path.c_str());
  LX_CHECK(file, , QZ_LX_LOGGER, "Failed to open file %s", path.c_str());
  file.print("# gamma = {\n");
  // The # in front sets this table apart from the bare numbers that follow it.
  print_rows(file, "#   ", 8, in_rows_of_16(values.data(), values.size()));
  file.print("# };\n\n");
  // One number to a line, including those after the last full row of 16, which the table above
  // leaves out.
  for (const int value : values) file.print("%d\n", value);
}
