#pragma once

#include <string>
#include <vector>

namespace orvane::testing {

struct ProgramOutput {
    int exitCode = -1;     // -1: it wasn't started, or crashed
    std::string output;    // what it wrote to standard output
    std::string messages;  // what it wrote to standard error
};

// Runs a program with these words, without a shell. A name without a slash is looked up as a shell does.
ProgramOutput RunProgram(const std::string& program, const std::vector<std::string>& words);

}  // namespace orvane::testing
