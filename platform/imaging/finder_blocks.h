#pragma once

#include <vector>

#include "platform/base/exported.h"
#include "platform/imaging/code_conn_block.h"
#include "platform/imaging/contour_scene.h"
#include "platform/imaging/finder_square.h"

// Nested contours as finder patterns.
namespace ORVANE_EXPORTED orvane {

class FinderBlockSearch {
public:
    explicit FinderBlockSearch(const ContourScene& scene);
    std::vector<CodeConnBlock> FindQrFinders() const;
    std::vector<CodeConnBlock> FindAztecFinders() const;
    std::vector<CodeConnBlock> FindBullseyes() const;  // of MaxiCode

private:
    bool FindQrFinder(int32_t hole, CodeConnBlock& out) const;
    bool FindAztecFinder(int32_t hole, CodeConnBlock& out) const;
    bool HasAztecDot(int32_t innerHole, double module, double tolerance) const;
    bool FindBullseye(int32_t hole, CodeConnBlock& out) const;
    template <class Find>
    std::vector<CodeConnBlock> Collect(const Find& find) const;

    double SideOf(int32_t contour) const;  // of a square with as many pixels
    RealPoint CentreOf(int32_t contour) const;
    bool AreConcentric(int32_t a, int32_t b, double tolerance) const;
    bool HasFinderRuns(const FinderSquare& square, int side, double module) const;

    const ContourScene& mScene;
    std::vector<int32_t> mLargestChild;
};

}  // namespace orvane
