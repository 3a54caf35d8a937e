#include <gtest/gtest.h>

#include <regex>

#include "source/source_files.h"

namespace {

std::vector<std::smatch> allMatches(const std::string& text, const std::regex& pattern) {
  return {std::sregex_iterator(text.begin(), text.end(), pattern), {}};
}

// Calls by name reach what the list of members names, and nothing else.
TEST(Interfaces, ListAllTheirMembers) {
  static const std::regex functionPattern(R"(virtual HRESULT (\w+)\([^;]*\) = 0;)");
  std::size_t listed = 0;
  for (const auto& header : sourceFiles("include/tvqe")) {
    const std::string text = textOfFile(header);
    for (std::size_t begin = 0; (begin = text.find("\nstruct ", begin)) != std::string::npos; ++begin) {
      const std::string body = text.substr(begin + 8, text.find("\n};", begin) - begin - 8);
      const std::string name = body.substr(0, body.find_first_of(" ;"));
      if (body.find(';') < body.find('{')) continue;  // declares it only
      const std::size_t list = body.find("using Members =");
      if (list == std::string::npos) continue;  // has no calls by name
      const std::string members = body.substr(list);
      for (const auto& function : allMatches(body, functionPattern)) {
        EXPECT_TRUE(std::regex_search(members, std::regex("&" + name + "::" + function[1].str() + "\\b")))
            << header << ": " << name << " doesn't list " << function[1];
        ++listed;
      }
    }
  }
  EXPECT_GT(listed, 400u);  // the headers are still read as they are written
}

}  // namespace
