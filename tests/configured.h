// Tests of whole calls under a configuration file: what they time, and what they dump.
#pragma once

#include <map>

#include "library_test.h"

class configured : public testing::Test {
 protected:
  // By their names without the time stamp.
  using files = std::map<std::string, std::string>;

  void SetUp() override { platform::config_path = config_file.c_str(); }
  // The path set above points into a string of this fixture, so the usual one has to return before
  // the fixture goes.
  void TearDown() override { platform::config_path = usual_path; }

  // run() starts the library with host_log.
  template <class Run>
  lines stages_timed_by(Run run) {
    // The stream is a temporary that closes at the end of the statement, so the settings are in
    // the file before run() reads them.
    std::ofstream(config_file) << "timestamp=on";
    // Drops what earlier calls have logged, which would otherwise count as stages of this run.
    take_host_lines();
    run();
    lines stages;
    for (const std::string& line : take_host_lines()) {
      const size_t end = line.find(": 00000000 consumed ");
      // The name of a stage starts at the first character that is not blank from position 4 on,
      // and ends at the marker.
      const size_t start = line.find_first_not_of(' ', 4);
      if (end != line.npos) stages.push_back(line.substr(start, end - start));
    }
    return stages;
  }

  template <class Run>
  files files_dumped_by(uint32_t mask, Run run) {
    const test_folder dumps;
    std::ofstream(config_file) << "dump=" << std::hex << mask << "\ndirname=" << dumps.file("");
    run();
    files dumped;
    for (const auto& file : std::filesystem::directory_iterator(dumps.file(""))) {
      std::string name = file.path().filename();
      // The stamp is taken to be the 16 characters from the first "_2". A name without one makes
      // erase throw, which fails the test.
      dumped[name.erase(name.find("_2"), 16)] = content_of(file.path());
    }
    return dumped;
  }

  // Without the names' sizes and endings, between blanks.
  static std::string names_of(const files& dumped) {
    std::string names;
    for (const auto& [name, content] : dumped) {
      std::istringstream words(name.substr(0, name.rfind('.')));
      std::string kept;
      for (std::string word; std::getline(words, word, '_');) {
        // A name such as "soft_map_8x6_IMG.pgm" is reduced to "soft_map"; the underscore before
        // its first word then turns into the blank that separates names.
        const bool is_size = std::isdigit(word[0]) && word.find('x') != word.npos;
        if (!is_size && word != "IMG" && word != "P420") (kept += '_') += word;
      }
      kept[0] = ' ';
      names += kept;
    }
    return names.erase(0, 1);
  }

 private:
  const char* const usual_path = platform::config_path;
  const test_folder folder;
  const std::string config_file = folder.file("lx.cfg");
};
