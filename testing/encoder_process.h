#pragma once

#include <string>
#include <vector>

namespace orvane::testing {

struct EncoderOutput {
    bool succeeded = false;
    std::string output;    // what it wrote to standard output
    std::string messages;  // what it wrote to standard error
};

// Runs `zint` with these words, without a shell.
EncoderOutput RunEncoder(const std::vector<std::string>& words);

}  // namespace orvane::testing
