// Reading and writing with libjpeg, a row of Y Cb Cr triples at a time.
#include "jpeg.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <memory>
#include <stdexcept>
#include <string_view>

// These two need <cstdio> before them.
#include <jerror.h>
#include <jpeglib.h>

namespace example {
namespace {

namespace fs = std::filesystem;
using namespace std::string_view_literals;

constexpr int exif_marker = JPEG_APP0 + 1, profile_marker = JPEG_APP0 + 2;

[[noreturn]] void fail_with_errno() { throw std::runtime_error(std::strerror(errno)); }

// The exception passes through libjpeg, which keeps all that it owns in the codec.
[[noreturn]] void on_error(j_common_ptr codec) {
  switch (codec->err->msg_code) {
    case JERR_INPUT_EMPTY:
    case JERR_NO_SOI:
      throw std::runtime_error("not a JPEG file");
    case JWRN_JPEG_EOF:
      throw std::runtime_error("the file is cut off");
    case JERR_FILE_WRITE:
      fail_with_errno();
  }
  char text[JMSG_LENGTH_MAX];
  codec->err->format_message(codec, text);
  throw std::runtime_error(text);
}

// After most warnings libjpeg would go on with made-up pixels. Three only tell of cameras' habits.
void on_message(j_common_ptr codec, int level) {
  const int code = codec->err->msg_code;
  const bool harmless =
      code == JWRN_EXTRANEOUS_DATA || code == JWRN_JFIF_MAJOR || code == JWRN_NOT_SEQUENTIAL;
  if (level < 0 && !harmless) on_error(codec);
}

template <class Record>
struct codec : Record {
  codec() : Record() {
    this->err = jpeg_std_error(&errors);
    errors.error_exit = on_error;
    errors.emit_message = on_message;
  }
  ~codec() { jpeg_destroy(reinterpret_cast<j_common_ptr>(static_cast<Record*>(this))); }
  jpeg_error_mgr errors;
};

using file = std::unique_ptr<std::FILE, decltype([](std::FILE* open) { std::fclose(open); })>;

file opened(std::FILE* stream) {
  if (!stream) fail_with_errno();
  return file(stream);
}

// The thumbnail would show the photograph and not what is made of it. The link to it lies behind
// the first directory, a list of 12-byte entries.
void unlink_thumbnail(std::vector<uint8_t>& exif) {
  constexpr size_t origin = 6;  // of the offsets
  const auto byte_at = [&](size_t place) { return place < exif.size() ? exif[place] : 0; };
  const bool is_little_endian = byte_at(origin) == 'I';
  const auto number_at = [&](size_t place, int size) {
    size_t number = 0;
    for (int i = 0; i < size; ++i) {
      number = number << 8 | byte_at(place + (is_little_endian ? size - 1 - i : i));
    }
    return number;
  };
  const size_t directory = origin + number_at(origin + 4, 4);
  const size_t link = directory + 2 + 12 * number_at(directory, 2);
  if (link + 4 <= exif.size()) std::fill_n(&exif[link], 4, 0);
}

// What is true of a result too. Other segments count the bytes of their file or map its pixels.
std::vector<segment> metadata_of(const jpeg_decompress_struct& jpeg) {
  std::vector<segment> kept;
  const auto keep = [&](std::string_view name) {
    for (jpeg_saved_marker_ptr it = jpeg.marker_list; it; it = it->next) {
      if (it->data_length < name.size()) continue;
      if (std::memcmp(it->data, name.data(), name.size()) != 0) continue;
      kept.push_back({it->marker, {it->data, it->data + it->data_length}});
    }
  };
  keep("Exif\0\0"sv);
  if (!kept.empty()) unlink_thumbnail(kept[0].data);
  if (jpeg.num_components == 3) keep("ICC_PROFILE\0"sv);  // a grey one does not suit colours
  return kept;
}

picture read_pixels(jpeg_decompress_struct& jpeg) {
  jpeg.out_color_space = jpeg.jpeg_color_space;
  jpeg.do_fancy_upsampling = FALSE;  // chroma is repeated, so the mean of four gives 4:2:0 back
  jpeg_start_decompress(&jpeg);
  const int channels = jpeg.output_components;
  std::vector<uint8_t> upper(jpeg.output_width * channels), lower(upper.size());
  const auto read_row = [&](uint8_t* row) { jpeg_read_scanlines(&jpeg, &row, 1); };
  read_row(upper.data());  // a false size fails here, before it takes gigabytes
  picture pixels(jpeg.output_width & ~1, jpeg.output_height & ~1);
  for (int y = 0; y < pixels.height; y += 2) {
    read_row(lower.data());
    uint8_t *above = pixels.luma(y), *below = pixels.luma(y + 1), *chroma = pixels.chroma(y / 2);
    for (int x = 0; x < pixels.width; ++x) {
      above[x] = upper[x * channels];
      below[x] = lower[x * channels];
      const int i = x / 2 * 6 + 1 + x % 2;  // Cb for an even x, Cr for an odd one
      chroma[x] = channels == 1 ? 128 : (upper[i] + upper[i + 3] + lower[i] + lower[i + 3] + 2) / 4;
    }
    if (jpeg.output_scanline < jpeg.output_height) read_row(upper.data());  // an odd last one, too
  }
  return pixels;
}

photograph decode(const std::string& path) {
  const file source = opened(std::fopen(path.c_str(), "rb"));
  codec<jpeg_decompress_struct> jpeg;
  jpeg_create_decompress(&jpeg);
  jpeg_stdio_src(&jpeg, source.get());
  for (const int marker : {exif_marker, profile_marker}) jpeg_save_markers(&jpeg, marker, 0xffff);
  jpeg_read_header(&jpeg, TRUE);
  if (jpeg.jpeg_color_space != JCS_YCbCr && jpeg.jpeg_color_space != JCS_GRAYSCALE) {
    throw std::runtime_error("its colours are neither YCbCr nor grey; export it as sRGB");
  }
  const int width = jpeg.image_width, height = jpeg.image_height;
  if (width < 2 || height < 2) throw std::runtime_error("the picture is too small");
  if (1.5 * width * height > INT32_MAX) throw std::runtime_error("the picture is too large");
  photograph photo = {path, width, height, read_pixels(jpeg), metadata_of(jpeg)};
  jpeg_finish_decompress(&jpeg);
  return photo;
}

void encode(file target, const picture& pixels, int quality, const std::vector<segment>& metadata) {
  codec<jpeg_compress_struct> jpeg;
  jpeg_create_compress(&jpeg);
  jpeg_stdio_dest(&jpeg, target.get());
  jpeg.image_width = pixels.width;
  jpeg.image_height = pixels.height;
  jpeg.input_components = 3;
  jpeg.in_color_space = JCS_YCbCr;
  jpeg_set_defaults(&jpeg);  // 4:2:0
  jpeg_set_quality(&jpeg, quality, TRUE);
  jpeg.optimize_coding = TRUE;
  // A JFIF header and Exif data each want to come first.
  jpeg.write_JFIF_header = metadata.empty() || metadata[0].marker != exif_marker;
  jpeg_start_compress(&jpeg, TRUE);
  for (const auto& [marker, data] : metadata) {
    jpeg_write_marker(&jpeg, marker, data.data(), data.size());
  }

  std::vector<uint8_t> triples(3 * pixels.width);
  uint8_t* row = triples.data();
  for (int y = 0; y < pixels.height; ++y) {
    const uint8_t *luma = pixels.luma(y), *chroma = pixels.chroma(y / 2);
    for (int x = 0; x < pixels.width; ++x) {
      row[3 * x] = luma[x];
      row[3 * x + 1] = chroma[x & ~1];
      row[3 * x + 2] = chroma[x | 1];
    }
    jpeg_write_scanlines(&jpeg, &row, 1);
  }
  jpeg_finish_compress(&jpeg);
  if (std::fclose(target.release()) != 0) fail_with_errno();
}

// What a stream of open_memstream() leaves behind.
struct memory {
  ~memory() { std::free(bytes); }
  char* bytes = nullptr;
  size_t size = 0;
};

}  // namespace

photograph read_jpeg(const std::string& path) try {
  std::error_code ignored;
  if (fs::is_directory(path, ignored)) throw std::runtime_error(std::strerror(EISDIR));
  return decode(path);
} catch (const std::runtime_error& error) {
  throw std::runtime_error("cannot read " + path + ": " + error.what());
}

void write_jpeg(const std::string& path, const picture& pixels, int quality,
                const std::vector<segment>& metadata) try {
  memory made;
  encode(opened(open_memstream(&made.bytes, &made.size)), pixels, quality, metadata);

  struct stat old;
  const bool is_new = lstat(path.c_str(), &old) != 0;
  const int number = open(path.c_str(), O_WRONLY | O_CREAT, 0666);
  if (number < 0) fail_with_errno();
  file target = opened(fdopen(number, "wb"));
  std::setbuf(target.get(), nullptr);  // so that a write that fails says so at once
  const auto write = [&](size_t begin, size_t end) {
    std::fseek(target.get(), begin, SEEK_SET);
    const size_t written = std::fwrite(made.bytes + begin, 1, end - begin, target.get());
    if (written != end - begin) fail_with_errno();
  };

  // Only what reaches beyond an old file needs room on the disk. It goes first: should it fail, the
  // old bytes are all still there.
  fstat(number, &old);
  const size_t old_size = old.st_size, shared = std::min(old_size, made.size);
  try {
    write(shared, made.size);
  } catch (...) {
    [[maybe_unused]] const int undone = is_new ? unlink(path.c_str()) : ftruncate(number, old_size);
    throw;
  }
  write(0, shared);
  if (old_size > made.size && ftruncate(number, made.size) != 0) fail_with_errno();
  if (std::fclose(target.release()) != 0) fail_with_errno();
} catch (const std::runtime_error& error) {
  throw std::runtime_error("cannot write " + path + ": " + error.what());
}

}  // namespace example
