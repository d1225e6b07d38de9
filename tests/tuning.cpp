// Finding records in tuning data, sound and damaged, and what their bytes do.
#include "api/tuning.h"

#include <cstring>

#include "any_target.h"
#include "base/log.h"
#include "tuning_blob.h"

namespace {

// A blob of records, whose header says what the file says unless a test changes it.
struct blob_builder {
  std::string bytes;

  explicit blob_builder(const char* tag = "OKTB") : bytes(24, 0) { bytes.replace(0, 4, tag); }

  blob_builder& add(uint16_t id, const std::string& payload, int missing = 0) {
    const auto size = uint32_t(8 + payload.size() + missing);
    const uint8_t format_and_padding[] = {6, 0};
    append(size);
    append(format_and_padding);
    append(id);
    bytes += payload;
    return *this;
  }
  template <class T>
  void append(const T& value) {
    bytes.append(reinterpret_cast<const char*>(&value), sizeof value);
  }
  void put(size_t offset, uint32_t value) { std::memcpy(bytes.data() + offset, &value, 4); }
};

class tuning : public testing::Test {
 protected:
  void SetUp() override { log_from(QZ_LX_LOG_INFO); }
  void TearDown() override { qz_lx_log_uninit(); }

  void log_from(qz_lx_log_level level) {
    qz_lx_log_uninit();
    qz_lx_log_init(QZ_LX_LOG_DEST_EXTERNAL, {.log_level = level,
                                             .print_level = false,
                                             .print_module_name = false,
                                             .print_func_name = true,
                                             .env = &host_log});
  }

  // The payload of record 708 up to the end of the data, and the lines that the search logged.
  std::string find(blob_builder blob) {
    blob.put(4, uint32_t(blob.bytes.size()));
    return find_as_it_is(blob.bytes);
  }
  std::string find_as_it_is(const std::string& bytes) {
    // On the heap, so that the address sanitizer sees a read behind the end.
    const std::vector<char> data(bytes.begin(), bytes.end());
    const qz_lx_binary_data binary = {data.data(), uint32_t(data.size())};
    const void* const payload = qz_lx_parse_tqd_record(&binary, 708, 2);
    if (!payload) return "none";
    return bytes.substr(static_cast<const char*>(payload) - data.data());
  }
};

const lines not_found = {"error [:qz_lx_parse_tqd_record:] Record (708) not found in TQD data."};

TEST_F(tuning, finds_the_first_record_of_its_id) {
  EXPECT_EQ(find(blob_builder("TQDX").add(707, "abc").add(708, "def").add(708, "xy")).substr(0, 3),
            "def");
  EXPECT_EQ(take_host_lines(), lines{});
}

TEST_F(tuning, looks_at_nothing_outside_the_data) {
  EXPECT_EQ(find(blob_builder()), "none");
  EXPECT_EQ(find(blob_builder().add(708, "a")), "none");
  EXPECT_EQ(find(blob_builder().add(708, "abcd", 1)), "none");
  EXPECT_EQ(find(blob_builder().add(1, "", -8).add(708, "abcd")), "none");
  EXPECT_EQ(find(blob_builder().add(1, "", INT32_MAX).add(708, "abcd")), "none");
  EXPECT_EQ(take_host_lines(),
            (lines{not_found[0], not_found[0], not_found[0], not_found[0], not_found[0]}));
}

TEST_F(tuning, refuses_other_data) {
  EXPECT_EQ(qz_lx_parse_tqd_record(nullptr, 708, 2), nullptr);
  EXPECT_EQ(find(blob_builder("HALB")), "none");
  EXPECT_EQ(find_as_it_is(blob_builder().bytes), "none");
  EXPECT_EQ(find_as_it_is("OKTB"), "none");
  const std::string by = "error [:validate_binary_data:] ";
  EXPECT_EQ(
      take_host_lines(),
      (lines{by + "Binary data is null pointer.",
             by + "Invalid binary data. Required tag is 1112820559 (OKTB) or 1480872276 (TQDX), "
                  "actual is 1112293704.",
             "info [:validate_binary_data:] Tags: TQDX (1480872276) OKTB (1112820559) "
             "HALB (1112293704) DRVB (1112953412)",
             by + "Invalid binary data. Advertised size in header (0) differs from actual size "
                  "(24).",
             by + "Invalid binary data. Advertised size in header (24) differs from actual size "
                  "(4)."}));
}

TEST_F(tuning, warns_only_of_a_wrong_checksum) {
  blob_builder blob;
  blob.add(708, "abcd");
  blob.put(20, 5);
  log_from(QZ_LX_LOG_DEBUG);
  EXPECT_EQ(find(blob), "abcd");
  const lines warning = take_host_lines();
  ASSERT_EQ(warning.size(), 1u);
  // Half of OKTB + 36 + 5 + 12 + (708 << 16 | 6) + abcd
  const uint32_t sum = 1112820559u + 36 + 5 + 12 + (708u << 16 | 6) + 0x64636261u;
  EXPECT_EQ(warning[0], "info [:validate_binary_data:] Checksums don't match (calculated " +
                            std::to_string(sum >> 1) + ", header 5).");

  blob_builder sound;
  sound.add(708, "ab");
  sound.put(20, 1112820559u + 34 + 10 + (708u << 16 | 6));  // the sum of all other whole words
  EXPECT_EQ(find(sound), "ab");
  EXPECT_EQ(take_host_lines(), lines{});
}

class tuned_target : public testing::TestWithParam<target> {};
INSTANTIATE_TEST_SUITE_P(, tuned_target, testing::ValuesIn(targets));

// The HDR record switches the map of luma ghosts off, and its byte for chroma ghosts moves no gain:
// if the gains of the two were taken for each other, that byte would do nothing.
TEST_P(tuned_target, heeds_each_byte_of_its_record) {
  using payload = std::array<uint8_t, 10>;
  const target where = GetParam();
  const payload usual = where.is_hdr ? payload{255, 0, 255, 100, 255, 153, 153, 0, 195, 95}
                        : where.id == QZ_LX_TARGET_V2_REF
                            ? payload{255, 0, 0, 144, 60, 60, 26, 0, 0, 0}
                            : payload{255, 0, 0, 144, 60, 60, 162, 0, 0, 26};
  const ull_call drawn = small_burst_for(where);
  any_host host;
  const auto tuned = [&](const payload& bytes) {
    const tuning_blob blob(where.is_hdr ? 708 : 707, bytes);
    host.make_instance(where, drawn.output.width, drawn.output.height, &blob.data);
    return host.outputs_of(drawn);
  };
  const outputs expected = tuned(usual);
  for (int i = 0; i < 10; i++) {
    payload changed = usual;
    changed[i] ^= 255;
    // The upper byte of the level does nothing: only a level of 0 differs from this one.
    EXPECT_EQ(tuned(changed) == expected, i == 1) << "byte " << i;
  }
}

}  // namespace
