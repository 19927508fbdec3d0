#include "dpm/grid_decoding.h"

#include <algorithm>
#include <utility>

#include "dpm/cell_features.h"
#include "dpm/cell_sampling.h"
#include "dpm/module_labels.h"
#include "pipeline/format_groups.h"
#include "platform/base/mathutils.h"

namespace orvane::lvx {
namespace {

struct LineRange {
    int first, count;
};

// A QR code has an odd number of lines, any other code an even one: else the first or the last line is none of it.
std::vector<LineRange> ChooseLineRanges(int count, bool isQR) {
    if ((count % 2 != 0) == isQR) return {{0, count}};
    return {{0, count - 1}, {1, count - 1}};
}

// One way of reading the modules of a grid.
struct Candidate {
    ModuleMatrix modules;
    int CountDecided() const {
        return static_cast<int>(std::count_if(modules.values.begin(), modules.values.end(), [](uint8_t value) {
            return value == kDarkModule || value == kLightModule;
        }));
    }
    int CountUncertain() const {
        return static_cast<int>(std::count(modules.values.begin(), modules.values.end(), kUncertainModule));
    }
};

class GridDecoding {
public:
    GridDecoding(const DPMDecodeContext& context, const FeatureGrid& grid)
        : mContext(context),
          mGrid(grid),
          mIsQR(context.formatGroup == BFG_QR),
          mRoles(mIsQR ? BorderRoles{{0, 3}, {1, 2}} : DetectDataMatrixBorderRoles(mGrid)) {}

    bool DecodeByLightness() {
        constexpr int kMostUncertain = 6, kMostDark = 190, kMostUnclear = 200;
        ModuleMatrix modules(mGrid.GetRows(), mGrid.GetColumns());
        for (int row = 0; row < modules.rows; ++row) {
            for (int column = 0; column < modules.columns; ++column) {
                const int lightness = MathUtils::truncate((1 - mGrid.GetInkShare(row, column)) * 255);
                modules.At(row, column) = lightness < kMostDark      ? kDarkModule
                                          : lightness < kMostUnclear ? kUncertainModule
                                                                     : kLightModule;
            }
        }
        Orient(modules);
        if (modules.CountUncertain() > kMostUncertain) {
            for (uint8_t& value : modules.values) value = value < 128 ? kDarkModule : kLightModule;
        }
        return Decode(modules);
    }

    bool DecodeByFeatures() {
        std::vector<FeatureVerdict> verdicts =
            EvaluateCellFeatures(mGrid, mRoles, mIsQR, mContext.standardizer.noMarks);
        if (mContext.standardizer.noMarks && DecodeBySingleFeatures(verdicts)) return true;
        std::stable_sort(verdicts.begin(), verdicts.end(),
                         [](const FeatureVerdict& a, const FeatureVerdict& b) { return a.score > b.score; });
        std::vector<Candidate> candidates;
        for (const FeatureVerdict& verdict : verdicts) {
            if (!IsForModules(verdict.feature)) continue;
            if (verdict.usable || IsCountFeature(verdict.feature)) candidates.push_back(MakeCandidate(verdict));
        }
        DropContradicting(candidates);
        for (const Candidate& candidate : candidates) {
            if (DecodeTrimmed(candidate.modules)) return true;
        }
        return !mContext.standardizer.IsTimeUp() && DecodeByVote(candidates);
    }

    const DecodedModules& GetDecoded() const { return mDecoded; }

private:
    static constexpr int kMostUncertain = 5;

    bool Decode(const ModuleMatrix& modules) {
        if (mContext.standardizer.IsTimeUp()) return false;
        mDecoded = DecodeDPMModuleGrid(modules, mContext.formatGroup);
        return bool(mDecoded.decoded);
    }

    void Orient(ModuleMatrix& modules) const {
        if (mIsQR) {
            OrientQRModules(modules);
        } else {
            OrientDataMatrixModules(modules);
        }
    }

    bool DecodeOriented(ModuleMatrix modules, int mostUncertain) {
        Orient(modules);
        return modules.CountUncertain() <= mostUncertain && Decode(modules);
    }

    bool DecodeTrimmed(ModuleMatrix modules) {
        TrimLightBorderLines(modules);
        return DecodeOriented(std::move(modules), kMostUncertain);
    }

    bool DecodeBySingleFeatures(const std::vector<FeatureVerdict>& verdicts) {
        constexpr int kMostUncertainModules = 11;
        for (CellFeature feature : {CellFeature::kMeanGrey, CellFeature::kDarkDot}) {
            const FeatureVerdict& verdict = verdicts[static_cast<int>(feature)];
            if (verdict.usable &&
                DecodeOriented(BuildModuleMatrixFromFeature(mGrid, verdict, mRoles, mIsQR), kMostUncertainModules)) {
                return true;
            }
        }
        return false;
    }

    Candidate MakeCandidate(const FeatureVerdict& verdict) const {
        Candidate candidate{LabelModules(mGrid, verdict, mIsQR)};
        if (!IsCountFeature(verdict.feature) && candidate.CountUncertain() < candidate.CountDecided()) {
            candidate.modules = ResolveUncertainByNeighbours(candidate.modules, mGrid, verdict.feature);
        }
        return candidate;
    }

    // Where the best candidate is sure of most modules, others that often contradict it are out.
    static void DropContradicting(std::vector<Candidate>& candidates) {
        constexpr size_t kMany = 6;
        constexpr double kMostUncertainShare = 0.4, kLeastAgreement = 0.9;
        if (candidates.size() < kMany) return;
        const Candidate& best = candidates.front();
        const int uncertain = best.CountUncertain();
        if (uncertain >= kMostUncertainShare * (uncertain + best.CountDecided())) return;
        const auto isDecided = [](uint8_t value) { return value == kDarkModule || value == kLightModule; };
        const std::vector<uint8_t> reference = best.modules.values;
        for (size_t i = candidates.size(); i-- > 1;) {
            const std::vector<uint8_t>& values = candidates[i].modules.values;
            int compared = 0, agreeing = 0;
            for (size_t j = 0; j < values.size(); ++j) {
                if (!isDecided(values[j]) || !isDecided(reference[j])) continue;
                ++compared;
                agreeing += values[j] == reference[j];
            }
            const bool contradicts = agreeing < kLeastAgreement * compared;
            if (contradicts && candidates[i].CountUncertain() > 5) candidates.erase(candidates.begin() + i);
        }
    }

    ModuleMatrix Vote(const std::vector<Candidate>& candidates) const {
        constexpr double kMajority = 0.6;
        ModuleMatrix modules(mGrid.GetRows(), mGrid.GetColumns());
        for (size_t i = 0; i < modules.values.size(); ++i) {
            int dark = 0, light = 0, all = 0;
            for (const Candidate& candidate : candidates) {
                const uint8_t value = candidate.modules.values[i];
                dark += value == kDarkModule;
                light += value == kLightModule;
                all += value != kUnjudgedModule;
            }
            if (dark > 0 && light > 0) continue;
            if (dark > kMajority * all) modules.values[i] = kDarkModule;
            if (light > kMajority * all) modules.values[i] = kLightModule;
        }
        if (!mIsQR) ApplyDataMatrixBorderPattern(modules, mRoles);
        return modules;
    }

    bool DecodeByVote(const std::vector<Candidate>& candidates) {
        ModuleMatrix modules = Vote(candidates);
        ResolveUncertainByLocalFeatures(modules, mGrid);
        if (DecodeOriented(modules, kMostUncertain)) return true;
        ResolveUncertainByLocalFeatures(modules, mGrid);
        return DecodeTrimmed(modules) || DecodeWithLocalFeatureVariants(modules);
    }

    bool DecodeWithLocalFeatureVariants(ModuleMatrix modules) {
        constexpr int kMostUncertainPrimary = 2;
        for (LocalFeatureCandidate& candidate : ResolveUncertainByLocalFeatures(modules, mGrid)) {
            Orient(candidate.primary);
            if (candidate.primary.CountUncertain() <= kMostUncertainPrimary) {
                if (Decode(candidate.primary)) return true;
                continue;
            }
            ModuleMatrix& alternative = candidate.alternative;
            Orient(alternative);
            const bool tellsLightOnly =
                candidate.feature == CellFeature::kTopDifference || candidate.feature == CellFeature::kLeftDifference;
            if (!tellsLightOnly) {
                if (Decode(alternative)) return true;
                continue;
            }
            for (uint8_t value : {kDarkModule, kLightModule}) {
                ModuleMatrix filled = alternative;
                std::replace(filled.values.begin(), filled.values.end(), uint8_t{kUnjudgedModule}, value);
                if (Decode(filled)) return true;
            }
        }
        return false;
    }

    const DPMDecodeContext& mContext;
    const FeatureGrid& mGrid;
    const bool mIsQR;
    const BorderRoles mRoles;  // a QR code has none; its darkest borders were drawn to the top and the left
    DecodedModules mDecoded;
};

}  // namespace

DecodedModules SampleAndDecodeModuleGrid(const DPMDecodeContext& context) {
    const bool isQR = context.formatGroup == BFG_QR;
    const int fewestLines = isQR ? 21 : 8;
    ModuleCells cells;
    if (!SampleModuleCells(context, cells) || cells.empty()) return {};
    const FeatureGrid whole(cells);
    std::vector<FeatureGrid> grids;
    for (const LineRange& rows : ChooseLineRanges(whole.GetRows(), isQR)) {
        for (const LineRange& columns : ChooseLineRanges(whole.GetColumns(), isQR)) {
            if (std::min(rows.count, columns.count) < fewestLines) continue;
            grids.emplace_back(whole, rows.first, rows.count, columns.first, columns.count);
        }
    }
    for (const bool byFeatures : {false, true}) {
        if (!byFeatures && !context.standardizer.noMarks) continue;
        for (const FeatureGrid& grid : grids) {
            GridDecoding decoding(context, grid);
            if (byFeatures ? decoding.DecodeByFeatures() : decoding.DecodeByLightness()) return decoding.GetDecoded();
        }
    }
    return {};
}

}  // namespace orvane::lvx
