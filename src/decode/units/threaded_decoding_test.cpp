#include "decode/units/threaded_decoding.h"

#include <gtest/gtest.h>

#include <map>
#include <mutex>
#include <vector>

#include "deblur/grid/deblur_types.h"
#include "decode/module_function_table.h"
#include "settings/format_specification.h"
#include "settings/mode_values.h"

namespace orvane::lvx {
namespace {

// Units of a postal zone are read by a decoder that answers by what the unit may report.
struct Answer {
    uint64_t format = 0;  // 0: nothing read
    int confidence = 0;
    std::string text = "text";
};
std::map<uint64_t, Answer> answers;
std::mutex runsMutex;
std::vector<uint64_t> runs;

void AnswerByFormats(OVRef<matrixcore::Result>& out, uint64_t, LVX_CodeArea*, OVMatrix*, DecodeHints* hints) {
    {
        std::lock_guard lock(runsMutex);
        runs.push_back(hints->formats);
    }
    const Answer& answer = answers[hints->formats];
    if (answer.format == 0) return;
    out = MakeOVRefOfObject<matrixcore::Result>(
        answer.text, nullptr, nullptr, std::vector<OVRef<matrixcore::ResultPoint>>(), answer.format, 1, 0, 0, 0);
    out->confidence = answer.confidence;
}

class ThreadedDecoding : public ::testing::Test {
protected:
    ThreadedDecoding() {
        table.DecodeMultiStateCode = AnswerByFormats;
        runs.clear();
        answers.clear();
        area.formats.groups = BFG_POSTAL;
    }
    ~ThreadedDecoding() override { table = savedTable; }
    void AddUnit(uint64_t formats, const Answer& answer = {}) {
        answers[formats] = answer;
        MultiThreadUnit& unit = units.emplace_back(&area, DM_DIRECT_BINARIZATION, 0);
        unit.unitId = static_cast<int>(units.size()) - 1;
        unit.hints.formats = formats;
        unit.hints.specification = &specification;
        unit.bestConfidence = &area.bestConfidence;
        unit.decodedFormat = &area.decodedFormat;
    }
    void Decode(int threads = 1, int stopCount = 100) {
        std::vector<OVRef<OVMatrix>> threadImages(threads);
        LVXBarcodeDecoder::TryDecode({*wrapper, setting, units, later, 0, threads, threadImages, stopCount, stopFlag});
    }

    // Filled once in the module; here each test has its own decoders.
    ModuleFunctionTable& table = const_cast<ModuleFunctionTable&>(LVXModuleLoader::Instance().Table());
    const ModuleFunctionTable savedTable = table;
    LVX_CodeArea area{100, 100};
    LVX_BarcodeFormatSpecification specification;
    const DeblurModeSetting setting{DM_DIRECT_BINARIZATION};
    OVRef<DW_DeblurModes> wrapper = MakeOVRefOfObject<DW_DeblurModes>();
    std::vector<MultiThreadUnit> units, later;
    SharedValue<bool> stopFlag{false};
};

TEST_F(ThreadedDecoding, ASureResultSparesTheOthers) {
    for (const auto& [confidence, expectedRuns] : std::map<int, size_t>{{40, 2}, {41, 1}}) {
        units.clear();
        runs.clear();
        area.decodedFormat = 0;
        AddUnit(BF_QR_CODE | BF_KIX, {BF_KIX, confidence});
        AddUnit(BF_KIX);
        Decode();
        EXPECT_EQ(runs.size(), expectedRuns) << confidence;
        EXPECT_TRUE(units[0].success);
    }
    area.decodedFormat = 0;
    specification.minResultConfidence = 60;
    units.clear();
    runs.clear();
    AddUnit(BF_QR_CODE | BF_KIX, {BF_KIX, 60});
    AddUnit(BF_KIX);
    Decode();
    EXPECT_EQ(runs.size(), 2u) << "the task asks for more";
}

TEST_F(ThreadedDecoding, ResultsNameTheFormatOfTheZone) {
    AddUnit(BF_KIX, {BF_KIX, 15});
    AddUnit(BF_POSTNET, {BF_POSTNET, 16});
    AddUnit(BF_RM4SCC);
    AddUnit(BF_POSTNET | BF_PLANET);
    Decode();
    EXPECT_EQ(runs, (std::vector<uint64_t>{BF_KIX, BF_POSTNET, BF_POSTNET | BF_PLANET}));
    EXPECT_EQ(area.decodedFormat, BF_POSTNET);
    EXPECT_EQ(area.bestConfidence, 0) << "not above what the task asks for";
}

TEST_F(ThreadedDecoding, IndustrialCodesLeaveCode39ItsChance) {
    AddUnit(BF_INDUSTRIAL_25 | BF_CODE_39, {BF_INDUSTRIAL_25, 90});
    AddUnit(BF_INDUSTRIAL_25);
    AddUnit(BF_INDUSTRIAL_25 | BF_CODE_39 | BF_KIX);
    Decode();
    EXPECT_TRUE(units[1].hints.skip);
    EXPECT_FALSE(units[2].hints.skip);
}

// What a unit has found out about the add-on of a code that was read for sure.
TEST_F(ThreadedDecoding, TheFirstPlaceOfAnAddOnIsHandedOn) {
    struct Case {
        const char* name;
        int confidence, firstX;
        bool skipDecoding;
        int keptX;
    };
    for (const Case& c : std::vector<Case>{{"sure code with add-on", 90, 70, true, 70},
                                           {"doubtful code with add-on", 30, 70, false, 70},
                                           {"code without add-on", 90, -1, false, -1}}) {
        units.clear();
        area.linearRelay = LinearRelay();
        AddUnit(BF_EAN_13, {BF_EAN_13, c.confidence});
        units[0].linearRelay.firstX = c.firstX;
        Decode();
        EXPECT_EQ(area.linearRelay.skipDecoding, c.skipDecoding) << c.name;
        EXPECT_EQ(area.linearRelay.firstX, c.keptX) << c.name;
    }
}

TEST_F(ThreadedDecoding, SomeResultsDecideNothing) {
    AddUnit(BF_PHARMACODE, {BF_PHARMACODE_TWO_TRACK, 95});
    AddUnit(kAddOnFormats, {BF_TWO_DIGIT_ADD_ON, 84, "12"});
    AddUnit(BF_KIX);
    Decode();
    EXPECT_EQ(runs.size(), 3u);
    EXPECT_EQ(area.decodedFormat, 0u);
    EXPECT_TRUE(units[0].success && units[1].success) << "they keep their results";
}

TEST_F(ThreadedDecoding, TheStopFlagSparesAllButForcedUnits) {
    AddUnit(BF_KIX, {BF_KIX, 20});
    AddUnit(BF_KIX | BF_POSTNET);
    AddUnit(BF_KIX | BF_PLANET);
    units[2].force = true;
    Decode(1, 0);
    EXPECT_EQ(runs, (std::vector<uint64_t>{BF_KIX, BF_KIX | BF_PLANET}));
    EXPECT_TRUE(stopFlag);
}

TEST_F(ThreadedDecoding, ManyThreads) {
    for (int i = 0; i < 40; ++i) AddUnit((uint64_t(1) << i) | BF_KIX, {i % 3 == 0 ? uint64_t(BF_KIX) : 0, i});
    Decode(8);
    EXPECT_EQ(runs.size(), 40u);
    EXPECT_EQ(area.bestConfidence, 39);
}

// What the DataMatrix deblurring is called with.
struct DeblurCall {
    PixelRect bounds;
    int columns = 0, rows = 0;
} deblurCall;

TEST_F(ThreadedDecoding, DeblurringStartsFromEarlierAttempts) {
    table.RunDeblurDataMatrix = [](OVRef<matrixcore::Result>&, const OVMatrix*, const PixelRect& bounds, float, bool,
                                   const int sizeHint[2], DecodeHints*, OVContourImg*) {
        deblurCall = {bounds, sizeHint[0], sizeHint[1]};
    };
    using Size = std::pair<int, int>;  // columns, rows
    struct Case {
        std::vector<Size> attempts;
        Size hint;
    };
    const OVMatrix grey(13000, 50, OVMatrix::k8U);
    area.formats.groups = BFG_DATAMATRIX;
    area.SetVertices({{{-5, 12000}, {60, 12010}, {55, 12100}, {3, 12090}}});
    for (const Case& c : std::vector<Case>{{{}, {-1, -1}},
                                           {{{5, 5}, {7, 1}, {5, 5}}, {5, 5}},
                                           {{{5, 5}, {7, 1}}, {7, 1}},
                                           {{{7, 1}, {7, 3}}, {7, 3}}}) {
        std::vector<OVRef<matrixcore::DataMatrixDecodeInfo>> infos;
        for (const auto& [columns, rows] : c.attempts) {
            infos.push_back(MakeOVRefOfObject<matrixcore::DataMatrixDecodeInfo>());
            infos.back()->columns = columns;
            infos.back()->rows = rows;
        }
        units.clear();
        AddUnit(BF_DATAMATRIX);
        units[0].unitType = DUT_DEBLUR;
        units[0].grayImage = &grey;
        units[0].dataMatrixDecodeInfos = &infos;
        Decode();
        EXPECT_EQ(Size(deblurCall.columns, deblurCall.rows), c.hint);
    }
    EXPECT_EQ(deblurCall.bounds.top, 12000);
    EXPECT_EQ(deblurCall.bounds.bottom, 12100);
    EXPECT_EQ(deblurCall.bounds.left, 0);
    EXPECT_EQ(deblurCall.bounds.right, 49);
}

}  // namespace
}  // namespace orvane::lvx
