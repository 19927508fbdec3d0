#pragma once

#include <vector>

#include "main/lvx_barcodezoneformatdetection/format_classifier.h"
#include "platform/imaging/probe_line.h"

namespace orvane::lvx {

// Looks for the rings in the middle of an Aztec code, unless the locator has measured them.
class AztecCodeClassifier : public SingleFormatClassifier {
public:
    AztecCodeClassifier(const OVMatrix* image, const LVX_CodeArea& codeArea)
        : SingleFormatClassifier(image, codeArea), mBullseye(codeArea.aztec) {}
    void ComputeFeatures() override;
    bool UpdateCodeArea(LVX_CodeArea& codeArea) override;

private:
    // Runs like those of a line one module beside the centre: single modules around one of three. Positions in
    // ten-thousandths.
    struct Finding {
        bool isFullRange = false;  // two more single modules on each side
        bool isAcross = false;     // the line runs from edge 3 to edge 1
        int lineIndex = 0;
        int position = 0;  // where the line crosses the zone
        int centre = 0;    // of the pattern, along the line
        int length = 0;    // pixels
        int modules = 0;
        float moduleSize = 0;
        int score = 0;
        int outerRuns[4] = {};  // lengths of the two runs before and behind the pattern; 0 = the line ends there
    };
    // Findings that agree on one bull's-eye, by index.
    struct Group {
        std::vector<int> across, along;  // the first ordered by position
        int centre = 0;
        float moduleSize = 0;
        bool isFullRange = false;
        int score = 0;
    };

    void ProbeAcross();
    void ProbeLine(const OV_BinaryImageProbeLine::ParameterObject& settings, bool isAcross, int position,
                   bool mayBeFullRange);
    // The first finding of a further line that fits the group joins it; -1 when none does.
    int ProbeForGroup(Group& group, const OV_BinaryImageProbeLine::ParameterObject& settings, bool isAcross,
                      int position);
    std::vector<Group> GroupFindings() const;
    bool CanJoin(const Group& group, const Finding& finding) const;
    void Join(Group& group, int findingIndex) const;
    void CheckOuterRings(Group& group) const;
    bool Verify(Group& group);
    void ProbeBesideOnlyLine(Group& group);
    bool MeasureBullseye(const Group& group, const Finding& along, bool isFullRange);

    AztecInfo mBullseye;
    uint8_t mConfidence = 0;
    std::vector<OV_BinaryImageProbeLine> mLines;
    std::vector<Finding> mFindings;
};

}  // namespace orvane::lvx
