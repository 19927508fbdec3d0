/*
 * Tests the batch decoding with a fake postal decoder put into the module's function table, which
 * answers by the format mask of the unit and records each call. AddUnit creates a unit together
 * with its answer, and Decode plays the caller, starting batch after batch until all units are
 * counted. The tests then compare the recorded calls, the shared state of the zone and the results
 * left in the units, partly for several thread counts. The last test replaces the DataMatrix
 * deblurring in the same way and looks at its arguments.
 */
#include "decode/units/threaded_decoding.h"

#include <gtest/gtest.h>

#include <map>
#include <mutex>
#include <vector>

#include "deblur/grid/deblur_types.h"
#include "decode/module_function_table.h"
#include "settings/format_families.h"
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
// Keyed by the format mask of a unit, so units with equal masks get the answer that was added
// last.
std::map<uint64_t, Answer> answers;
std::mutex runsMutex;
std::vector<uint64_t> runs;

void AnswerByFormats(OVRef<matrixcore::Result>& out, uint64_t, LVX_CodeArea*, OVMatrix*, DecodeHints* hints) {
    {
        std::lock_guard lock(runsMutex);
        runs.push_back(hints->formats);
    }
    // AddUnit has already made an entry for its mask, so the lookup inserts nothing while several
    // threads read the map.
    const Answer& answer = answers[hints->formats];
    if (answer.format == 0) return;
    // The result has no result points, so it can't be taken for a part of another code and keeps
    // its confidence.
    out = MakeOVRefOfObject<matrixcore::Result>(answer.text, nullptr, nullptr,
                                                std::vector<OVRef<matrixcore::ResultPoint>>(), answer.format,
                                                matrixcore::ResultSize{1});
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
    // The table belongs to the module's single instance, so a fake decoder left in it would reach
    // later tests.
    ~ThreadedDecoding() override { table = savedTable; }
    void AddUnit(uint64_t formats, const Answer& answer = {}) {
        answers[formats] = answer;
        MultiThreadUnit& unit = units.emplace_back(&area, DM_DIRECT_BINARIZATION, 0);
        unit.unitId = static_cast<int>(units.size()) - 1;
        unit.hints.formats = formats;
        unit.hints.specification = &specification;
        // All units point to the same two values of the zone, which is how one result can rule out
        // later units.
        unit.bestConfidence = &area.bestConfidence;
        unit.decodedFormat = &area.decodedFormat;
    }
    // With the default stopCount above 0, results leave the stop flag alone.
    void Decode(int threads = 1, int stopCount = 100) {
        std::vector<OVRef<OVMatrix>> threadImages(threads);
        for (size_t next = 0; next < units.size();) {
            // The batch is a copy, while units itself goes in as allUnits, so a force mark lands
            // on the original and is seen by the next batch.
            std::vector<MultiThreadUnit> batch(units.begin() + next, units.end());
            const int counting = LVXBarcodeDecoder::TryDecode(
                {*wrapper, setting, batch, units, static_cast<int>(next), threads, threadImages, stopCount, stopFlag});
            // A count of 0 would keep this loop running forever.
            ASSERT_GT(counting, 0);
            // Only the counted units are copied back. Those behind may have been decoded or marked
            // as skipped in the copy, and they start afresh in the next batch.
            std::copy_n(batch.begin(), counting, units.begin() + next);
            next += counting;
        }
    }

    // Filled once in the module; here each test has its own decoders.
    ModuleFunctionTable& table = const_cast<ModuleFunctionTable&>(LVXModuleLoader::Instance().Table());
    // Must be declared after table, which it copies before the constructor body puts in the fake
    // decoder.
    const ModuleFunctionTable savedTable = table;
    LVX_CodeArea area{100, 100};
    LVX_BarcodeFormatSpecification specification;
    const DeblurModeSetting setting{DM_DIRECT_BINARIZATION};
    OVRef<DW_DeblurModes> wrapper = MakeOVRefOfObject<DW_DeblurModes>();
    std::vector<MultiThreadUnit> units;
    SharedValue<bool> stopFlag{false};
};

TEST_F(ThreadedDecoding, ABatchEndsWithTheFirstUnitThatFindsSomething) {
    for (int threads : {1, 2, 8}) {
        units.clear();
        area.decodedFormat = 0;
        // Unit 3 is the first with an answer, so four units count, even if a thread has already
        // read one of those from 6 on.
        for (int i = 0; i < 12; ++i) AddUnit((uint64_t(1) << i) | BF_KIX, {i == 3 || i > 5 ? uint64_t(BF_KIX) : 0, 90});
        std::vector<OVRef<OVMatrix>> threadImages(threads);
        const DecodeBatch batch{*wrapper, setting, units, units, 0, threads, threadImages, 100, stopFlag};
        EXPECT_EQ(LVXBarcodeDecoder::TryDecode(batch), 4) << threads;
        EXPECT_EQ(area.decodedFormat, BF_KIX);
    }
}

TEST_F(ThreadedDecoding, ResultsNameTheFormatOfTheZone) {
    AddUnit(BF_KIX, {BF_KIX, 15});
    AddUnit(BF_POSTNET, {BF_POSTNET, 16});
    AddUnit(BF_RM4SCC);
    AddUnit(BF_POSTNET | BF_PLANET);
    Decode();
    // The 15 isn't above the limit and names nothing, so POSTNET still runs. Its 16 names the
    // format, which spares the RM4SCC unit but not the one whose mask contains POSTNET too.
    EXPECT_EQ(runs, (std::vector<uint64_t>{BF_KIX, BF_POSTNET, BF_POSTNET | BF_PLANET}));
    EXPECT_EQ(area.decodedFormat, BF_POSTNET);
    EXPECT_EQ(area.bestConfidence, 0) << "not above what the task asks for";
}

// What a unit has found out about the add-on of a code that was read for sure.
TEST_F(ThreadedDecoding, TheFirstPlaceOfAnAddOnIsHandedOn) {
    struct Case {
        const char* name;
        int confidence, firstX;
        bool skipDecoding;
        int keptX;
    };
    // In the last case the confidence of 90 first sets the flag, and the missing place then clears
    // it again.
    for (const Case& c : std::vector<Case>{{"sure code with add-on", 90, 70, true, 70},
                                           {"doubtful code with add-on", 30, 70, false, 70},
                                           {"code without add-on", 90, -1, false, -1}}) {
        units.clear();
        area.linearRelay = LinearRelay();
        AddUnit(BF_EAN_13, {BF_EAN_13, c.confidence});
        // The fake decoder fills in no place, so it is set before decoding.
        units[0].linearRelay.firstX = c.firstX;
        Decode();
        EXPECT_EQ(area.linearRelay.skipDecoding, c.skipDecoding) << c.name;
        EXPECT_EQ(area.linearRelay.firstX, c.keptX) << c.name;
    }
}

TEST_F(ThreadedDecoding, SomeResultsDecideNothing) {
    // The mask has the pharmacode bit but the result names the two-track format, which must not
    // decide either.
    AddUnit(BF_PHARMACODE, {BF_PHARMACODE_TWO_TRACK, 95});
    AddUnit(kAddOnFormats, {BF_TWO_DIGIT_ADD_ON, 84, "12"});
    AddUnit(BF_KIX);
    Decode();
    EXPECT_EQ(runs.size(), 3u);
    EXPECT_EQ(area.decodedFormat, 0u);
    EXPECT_TRUE(units[0].success && units[1].success) << "they keep their results";
}

TEST_F(ThreadedDecoding, TheStopFlagSparesAllButForcedUnits) {
    // A low confidence is enough here, as the stop flag is set whatever the confidence. All masks
    // contain BF_KIX, so the format alone would let the second unit run.
    AddUnit(BF_KIX, {BF_KIX, 20});
    AddUnit(BF_KIX | BF_POSTNET);
    AddUnit(BF_KIX | BF_PLANET);
    units[2].force = true;
    Decode(1, 0);
    EXPECT_EQ(runs, (std::vector<uint64_t>{BF_KIX, BF_KIX | BF_PLANET}));
    EXPECT_TRUE(stopFlag);
}

// Formats that a result rules out, confidences and results follow from the order of the units, not of the threads.
TEST_F(ThreadedDecoding, AnyNumberOfThreadsFindsTheSame) {
    std::string expected;
    for (int threads : {1, 2, 4, 8}) {
        units.clear();
        area.bestConfidence = 0;
        area.decodedFormat = 0;
        for (int i = 0; i < 30; ++i) {
            const uint64_t kind = i % 4 == 0 ? BF_POSTNET : BF_KIX;
            // The confidences lie on both sides of the limit of 15. Unit 0 answers with 0 and
            // names nothing, then the 21 of unit 3 names BF_KIX and rules out later units without
            // that bit.
            AddUnit((uint64_t(1) << i) | kind, {i % 3 == 0 ? kind : 0, (i * 7) % 40, std::to_string(i)});
        }
        Decode(threads);
        std::string found = std::to_string(area.bestConfidence) + " " + std::to_string(area.decodedFormat);
        // A unit that was skipped and one that read nothing look the same here.
        for (const MultiThreadUnit& unit : units) found += unit.success ? " " + unit.result->text : " -";
        if (threads == 1) expected = found;
        EXPECT_EQ(found, expected) << threads;
    }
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
    // The corners reach beyond the 50 columns on both sides, from -5 to 60, so the bounds are
    // expected to be cut to 0 and 49. The rows lie inside the image and stay as they are.
    area.SetVertices({{{-5, 12000}, {60, 12010}, {55, 12100}, {3, 12090}}});
    // The size met most often is expected as the hint, and among equally frequent ones the later.
    // Without attempts both numbers are -1.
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
        // The unit reads nothing, so the captured arguments are all there is to check.
        EXPECT_EQ(Size(deblurCall.columns, deblurCall.rows), c.hint);
    }
    EXPECT_EQ(deblurCall.bounds.top, 12000);
    EXPECT_EQ(deblurCall.bounds.bottom, 12100);
    EXPECT_EQ(deblurCall.bounds.left, 0);
    EXPECT_EQ(deblurCall.bounds.right, 49);
}

}  // namespace
}  // namespace orvane::lvx
