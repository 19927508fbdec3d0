#pragma once

#include <cstdint>
#include <vector>

namespace orvane::lvx {

class LVXOnedDecoderBase;

// Mean widths of the characters' elements over the rows that hold the whole symbol. A single row is too coarse to tell
// every character from its like, but the rows cross the edges of the modules at different places.
class SymbolProfile {
public:
    explicit SymbolProfile(const LVXOnedDecoderBase& decoder);

    // Whether the widths speak clearly for other characters than those read. The choices are those of a
    // CandidateChooser.
    bool Contradicts(const std::vector<int>& choices) const;

private:
    // Where the elements of the characters lie behind the start pattern and its gap.
    struct Layout {
        int elements = 0;  // of a character; 0 = the format has no profile
        int pitch = 0;     // from one character to the next, of ITF from one pair to the next
        int stride = 1;    // from element to element
        bool isInterleaved = false;

        int FirstElement(int character) const {
            return isInterleaved ? character / 2 * pitch + character % 2 : character * pitch;
        }
        int CountElements(int characters) const { return (isInterleaved ? characters / 2 : characters) * pitch; }
    };
    static Layout LayoutOf(uint64_t format);

    const LVXOnedDecoderBase& mDecoder;
    Layout mLayout;
    int mCharacters;
    std::vector<double> mWidths;  // as shares of all; empty when too few rows hold the symbol
};

}  // namespace orvane::lvx
