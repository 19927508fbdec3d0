#pragma once

#include <cstdint>
#include <vector>

#include "oned/linear_formats.h"
#include "oned/width_model.h"
#include "platform/imaging/probe_line.h"

namespace orvane::lvx {

class LVXOnedDecoderBase;
struct OnedPattern;

// The widths of a symbol's elements as all scan rows show them. A single row is too coarse to tell every character from
// its like, but the rows cross the edges of the modules at different places.
class SymbolProfile {
public:
    explicit SymbolProfile(const LVXOnedDecoderBase& decoder);

    // Whether the widths speak clearly for other characters than those read, or the symbol doesn't end where it was
    // read to. The choices are those of a CandidateChooser.
    bool Contradicts(const std::vector<int>& choices) const;

private:
    // A scan row on which the characters have their number of elements. Its ends may be damaged.
    struct Row {
        const std::vector<SegmentInfo>& elements;
        int first, stop;  // where the characters and the stop pattern begin
        double pixels;    // of the characters
    };
    using Characters = std::vector<const int*>;  // module counts of each

    void CollectRows();
    void AverageWidths();
    Characters GetCharacters(const std::vector<int>& choices) const;
    bool FitFreely(Characters characters, WidthModel& model) const;
    double MeasureError(const WidthModel& model, int character, const int* modules) const;
    const int* FindNearest(const WidthModel& model, int character, const int* except = nullptr) const;
    bool AreCharactersDoubtful(const WidthModel& model, const Characters& characters) const;

    const OnedPattern& GetEnd(bool atStart) const;
    int FindEndElement(const Row& row, bool atStart) const;  // the first one of the pattern
    bool StartStandsOut() const;
    double MeasureEnd(const WidthModel& model, const Row& row, bool atStart) const;
    enum class Beside { kAnything, kPaper, kNothing };
    Beside LookBeside(const Row& row, bool atStart) const;
    template <class IsEnd>
    bool HasBothEnds(const WidthModel& model, int leastShare, const IsEnd& isEnd) const;
    bool EndsAsRead(const WidthModel& model) const;

    const LVXOnedDecoderBase& mDecoder;
    CharacterLayout mLayout;
    int mCharacters;
    double mStep;  // modules from one width to the next
    std::vector<Row> mRows;
    bool mHasOtherLength = false;  // than the text
    std::vector<double> mWidths;   // of the characters' elements, as shares of all; empty when no row holds them
};

}  // namespace orvane::lvx
