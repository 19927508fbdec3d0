/*
 * Checks which groups of formats a located zone is read for, in which order, and when it is
 * dropped unread. The fixture builds a localization record whose next section is a fake reader
 * that notes the groups of the zones it is handed. Attempts sends a zone through
 * DecodeLocatedBarcode and returns those notes, so an empty list means that the reader was never
 * reached. Zones become earlier ones through Publish, and the tests on repeats therefore start
 * each case with a new phase cache. The tests after them call format counting, image lookup and
 * edge geometry directly.
 */
#include "localization/reading/immediate_decoding.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <utility>
#include <vector>

#include "localization/steps/image_sources.h"
#include "localization/steps/mode_helpers.h"
#include "pipeline/decoded_barcode.h"
#include "platform/imaging/regions/data_cache.h"
#include "platform/imaging/sections/section_processor.h"
#include "settings/barcode_format.h"
#include "settings/format_specification.h"
#include "settings/mode_values.h"
#include "settings/task_setting.h"
#include "testing/page_region.h"

namespace orvane::lvx {
namespace {

OVRef<DecodeBarcodeObject> Barcode(const OV_Quad& quad, BarcodeFormat format, int confidence) {
    auto barcode = MakeOVRefOfObject<DecodeBarcodeObject>();
    barcode->SetVertices(quad.GetVertices());
    barcode->SetFormat(format);
    barcode->SetConfidence(confidence);
    return barcode;
}

// Reads the groups that it can, and notes what it was asked for.
class DecodeSection : public ZoneReader {
public:
    using ZoneReader::ZoneReader;
    // Accepts whatever it is asked about, so a zone that goes unread in these tests was held back
    // before the reader and not by it.
    bool NeedDecodeZone(OVRef<SourceImagePhaseCache>, const LVX_CodeArea&, const OVRef<OVRegionImageInfo>&,
                        SectionOutputStruct*) override {
        return true;
    }
    void ClearDecodeSectionCache(const OVRef<OVRegionObject>&, const std::vector<OVRef<OVRegionObject>>&) override {}
    int ExecuteSection(OVRef<OVRegionObject> region, OVRef<SectionResultUnitBase>& unit, SectionOutputStruct* output,
                       bool) override {
        auto& zone = dynamic_cast<LocalizedBarcodeObject&>(*region);
        // Noted before the check of what is readable, so that failed attempts show up in the list
        // too.
        attempts.push_back(zone.formats.groups);
        // A failed attempt also returns 0 and hands back a unit, just one without elements. The
        // missing link on the zone is what tells it from a successful one.
        unit = MakeOVRefOfObject<SectionResultUnitBase>(nullptr, nullptr);
        if (!(zone.formats.groups & readable)) return 0;
        const auto barcode = Barcode(zone, BF_QR_CODE, 80);
        // A successful read shows in three places: the unit, the section output and the link on
        // the zone. The link is what the first test looks at afterwards.
        unit->AddElement(barcode);
        output->PushBackSectionResult(OST_DECODING, barcode);
        zone.SetLinkedObject(barcode);
        return 0;
    }
    std::vector<uint32_t> attempts;
    // A mask of groups. With the initial 0 no attempt succeeds, so the list shows the whole
    // sequence that would be tried.
    uint32_t readable = 0;
};

class ImmediateDecoding : public ::testing::Test {
protected:
    void SetUp() override {
        tree->Attach(&pool, nullptr);
        record->nextSectionProcessor = section.get();
        record->regionObject = page;
        record->sourceImageObject = page->GetSourceImageObject();
        record->sectionOutput = &output;
        record->sectionType = OST_LOCALIZATION;
        record->taskSetting = &task;
        cache = record->phaseCache = SourceImagePhaseCache::CreateInPool(record->sourceImageObject->GetHashID(), pool);
    }
    // A zone 90 wide and 80 high, with its first edge on top. Confidence and locator score are
    // high enough that the bars aren't judged once more; UnsureZonesMustShowBars lowers both to
    // get that check.
    OVRef<LocalizedBarcodeObject> Zone(uint32_t groups, int x = 100, int y = 100) const {
        LVX_CodeArea area(600, 600);
        area.SetVertices({{{x, y}, {x + 90, y}, {x + 90, y + 80}, {x, y + 80}}});
        area.formats = BarcodeFormatContainer(static_cast<int>(groups));
        area.localizationConfidence = 85;
        area.pdf417.locatorScore = 100;
        return MakeOVRefOfObject<LocalizedBarcodeObject>(area, BF_ALL,
                                                         LocatingImage{.imageSourceSets = &record->imageSourceSets},
                                                         page->GetRegionImageInfo(), record->sourceImageObject);
    }
    // Over the whole of the usual zone, as wide as the spaces between them.
    OVRef<OVMatrix> DrawBars(int count) const {
        const auto binary = MakeOVRefOfObject<OVMatrix>(600, 600, OVMatrix::k8U);
        // Bars and spaces share the 90 pixels evenly: 9 bars are 5 wide and start at 100, 110 and
        // so on up to 180, while a single bar is one block from 100 to 144. Integer division
        // rounds down, so counts that don't divide 45 leave the right end blank.
        const int width = 90 / (2 * count);
        // Ten rows more than the zone at both top and bottom, so that its edges don't fall on the
        // ends of the bars.
        for (int y = 90; y < 190; ++y) {
            for (int bar = 0; bar < count; ++bar) std::fill_n(binary->ptr(y) + 100 + 2 * bar * width, width, 255);
        }
        return binary;
    }
    void Publish(const OVRef<LocalizedBarcodeObject>& zone) { PublishRegion(*record, zone); }
    std::vector<uint32_t> Attempts(const OVRef<LocalizedBarcodeObject>& zone) {
        // The reader is shared by the whole test, so notes of the previous call have to go first.
        section->attempts.clear();
        OVRef<SectionResultUnitBase> unit;
        DecodeLocatedBarcode(*record, zone, &unit);
        return section->attempts;
    }

    // The order of these members matters: the section is built from the task and the tree, so both
    // must be declared before it.
    LVX_BarcodeReaderTaskSetting task;
    OVDataManagerPool pool;
    OVRef<OVParameterTree> tree = MakeOVRefOfObject<OVParameterTree>("roi", "task", int{OST_DECODING});
    OVRef<DecodeSection> section = MakeOVRefOfObject<DecodeSection>(&task, tree, nullptr);
    OVRef<OVRegionObject> page = testing::MakePageRegion(MakeOVRefOfObject<OVMatrix>(600, 600, OVMatrix::k8U, 255));
    SectionOutputStruct output{"roi", nullptr, nullptr};
    OVRef<LVX_CodeAreaDecoder> record = MakeOVRefOfObject<LVX_CodeAreaDecoder>();
    OVRef<SourceImagePhaseCache> cache;
};

using Groups = std::vector<uint32_t>;

TEST_F(ImmediateDecoding, TriesOneKindOfCodeAfterTheOther) {
    // Linear and DataBar codes go to the reader together as one attempt, and Aztec gets one of its
    // own.
    EXPECT_EQ(Attempts(Zone(BFG_LINEAR | BFG_DATABAR | BFG_AZTEC)), (Groups{BFG_LINEAR | BFG_DATABAR, BFG_AZTEC}));
    EXPECT_EQ(Attempts(Zone(BFG_LINEAR | BFG_QR)), (Groups{BFG_LINEAR, BFG_QR}));
    const auto maybeMatrix = Zone(BFG_LINEAR | BFG_QR);
    // The state alone turns the order around: the matrix group now comes before the linear one.
    maybeMatrix->linearClassificationState = LCS_MAY_BE_MATRIX_CODE;
    EXPECT_EQ(Attempts(maybeMatrix), (Groups{BFG_QR, BFG_LINEAR}));

    section->readable = BFG_QR;
    const auto read = Zone(BFG_DATAMATRIX | BFG_QR | BFG_AZTEC);
    // The first success ends the sequence, so Aztec isn't tried any more. The zone's formats are
    // narrowed to the group that was read.
    EXPECT_EQ(Attempts(read), (Groups{BFG_DATAMATRIX, BFG_QR}));
    EXPECT_TRUE(read->GetLinkedObject());
    EXPECT_EQ(read->formats.groups, BFG_QR);
}

TEST_F(ImmediateDecoding, CrossedAndDistantZonesAreDropped) {
    const auto crossed = Zone(BFG_QR);
    // The first and third edges are the two diagonals and cross at (150, 150), so the corners
    // don't enclose a simple quadrilateral.
    crossed->SetVertices({{{100, 100}, {200, 200}, {200, 100}, {100, 200}}});
    EXPECT_EQ(Attempts(crossed), Groups{});
    // Both zones still reach into the image, to x = 29 and x = 31, so overlapping it isn't enough.
    // The limit lies between 59 and 61 pixels beyond the left border.
    EXPECT_EQ(Attempts(Zone(BFG_QR, -61)), Groups{});
    EXPECT_EQ(Attempts(Zone(BFG_QR, -59)), Groups{BFG_QR});
}

// Limits of formats without bars don't concern them.
TEST_F(ImmediateDecoding, LinearZonesNeedTheWantedShapeAndBars) {
    record->binaryImage = DrawBars(9);
    struct Case {
        const char* name;
        BarcodeFormat limited;
        std::vector<std::pair<float, float>> ratios;
        std::vector<BarcodeZoneBarCountRange> barCounts;
        bool isRead;
    };
    const auto bars = [](int least, int most) { return std::vector{BarcodeZoneBarCountRange(least, most, {1, 128})}; };
    // The zone's ratio is 90 / 80 = 1.125, which fits 1 to 2 but not 2 to 5. With 9 bars drawn,
    // the range from 9 to 20 shows that the lower bound is inclusive. The same place is read
    // several times without a new cache, because Attempts alone doesn't make a zone an earlier
    // one.
    for (const Case& c : {
             Case{"no limits", BF_CODE_39, {}, {}, true},
             Case{"just enough bars", BF_CODE_39, {}, bars(9, 20), true},
             Case{"too few bars", BF_CODE_39, {}, bars(10, 20), false},
             Case{"too many bars", BF_CODE_39, {}, bars(2, 8), false},
             Case{"wide enough", BF_CODE_39, {{1.0f, 2.0f}}, {}, true},
             Case{"too narrow", BF_CODE_39, {{2.0f, 5.0f}}, {}, false},
             Case{"limits of QR codes", BF_QR_CODE, {{2.0f, 5.0f}}, bars(10, 20), true},
         }) {
        // New settings for each case, so that limits of the previous one don't linger.
        LVX_BarcodeReaderTaskSetting limited;
        LVX_BarcodeFormatSpecification& specification = *limited.FindFormatSpecification(c.limited);
        specification.widthToHeightRatioBounds = c.ratios;
        specification.barcodeZoneBarCountRangeArray = c.barCounts;
        record->taskSetting = &limited;
        EXPECT_EQ(Attempts(Zone(BFG_LINEAR)), c.isRead ? Groups{BFG_LINEAR} : Groups{}) << c.name;
    }
}

// Zones that their locator isn't sure of are judged by their bars once more.
TEST_F(ImmediateDecoding, UnsureZonesMustShowBars) {
    struct Case {
        const char* name;
        uint32_t groups;
        int bars;
        Groups attempts;
    };
    // A failed check on bars removes the bar groups and not the whole zone: with QR among its
    // formats, the block is still read as QR.
    for (const Case& c : {
             Case{"bars", BFG_LINEAR, 9, {BFG_LINEAR}},
             Case{"one block of ink", BFG_LINEAR, 1, {}},
             Case{"one block that may be a QR code", BFG_LINEAR | BFG_QR, 1, {BFG_QR}},
             Case{"no rows of codewords", BFG_MICRO_PDF417, 1, {}},
         }) {
        record->binaryImage = DrawBars(c.bars);
        const auto zone = Zone(c.groups);
        // Both values are lowered, since Zone sets them so high that the check would be passed
        // over.
        zone->localizationConfidence = 50;
        zone->pdf417.locatorScore = 0;
        EXPECT_EQ(Attempts(zone), c.attempts) << c.name;
    }
}

TEST_F(ImmediateDecoding, RepeatedZonesAreReadOnce) {
    const auto linked = [&](const OVRef<LocalizedBarcodeObject>& zone, BarcodeFormat format, int confidence) {
        zone->SetLinkedObject(Barcode(*zone, format, confidence));
        return zone;
    };
    const auto overNeighbour = linked(Zone(BFG_AZTEC, 60), BF_AZTEC, 80);
    // Replaces the barcode that was just linked. The zone spans x = 60 to 150 and covers half of
    // the tested one at 100 to 190, but its barcode ends at 110. The case expects a read, so it is
    // the barcode's place that counts and not the zone's.
    overNeighbour->SetLinkedObject(Barcode(*Zone(BFG_AZTEC, 20), BF_AZTEC, 80));
    struct Case {
        const char* name;
        std::vector<OVRef<LocalizedBarcodeObject>> earlier;
        Groups attempts;
    };
    // An exact repeat is dropped after one earlier zone of the same group, while one shifted by
    // two pixels needs a second one close by. A confident barcode blocks the place for other
    // groups too: the Aztec code at (120, 120) covers 70 by 60 of the zone's 90 by 80 pixels and
    // stops the QR attempt. With confidence 20 it doesn't.
    for (const Case& c : {
             Case{"nothing here yet", {Zone(BFG_QR, 300)}, {BFG_QR}},
             Case{"the very same", {Zone(BFG_QR)}, {}},
             Case{"the same place, another code", {Zone(BFG_AZTEC)}, {BFG_QR}},
             Case{"nearly the same", {Zone(BFG_QR, 102)}, {BFG_QR}},
             Case{"nearly the same twice", {Zone(BFG_QR, 102), Zone(BFG_QR, 101, 101)}, {}},
             Case{"read", {linked(Zone(BFG_AZTEC, 120, 120), BF_AZTEC, 80)}, {}},
             Case{"the neighbour read, in a zone that reaches over here", {overNeighbour}, {BFG_QR}},
             Case{"read badly", {linked(Zone(BFG_AZTEC, 120, 120), BF_AZTEC, 20)}, {BFG_QR}},
         }) {
        // Without a new cache the zones published for the previous case would still count as
        // earlier ones.
        cache = record->phaseCache = SourceImagePhaseCache::CreateInPool(record->sourceImageObject->GetHashID(), pool);
        for (const auto& zone : c.earlier) Publish(zone);
        EXPECT_EQ(Attempts(Zone(BFG_QR)), c.attempts) << c.name;
    }
}

// A later search often finds them lower.
TEST_F(ImmediateDecoding, BarsThatWereTriedTwiceAreLeft) {
    struct Case {
        const char* name;
        int runs, right, top;
        LinearClassificationState state;
        Groups attempts;
    };
    // The first case is the one that is left out, and each other case changes a single value of
    // it. The earlier zones span y = 100 to 180: a top of 120 stays within them, whereas 60
    // reaches 40 pixels above. A right side of 170 makes the zone 70 wide instead of 90.
    for (const Case& c : {
             Case{"lower bands", 60, 190, 120, LCS_EXCLUDES_MATRIX_CODES, {}},
             Case{"of a short code", 30, 190, 120, LCS_EXCLUDES_MATRIX_CODES, {BFG_LINEAR}},
             Case{"of what may be a matrix code", 60, 190, 120, LCS_MAY_BE_MATRIX_CODE, {BFG_LINEAR}},
             Case{"fewer bars", 60, 170, 120, LCS_EXCLUDES_MATRIX_CODES, {BFG_LINEAR}},
             Case{"higher bars", 60, 190, 60, LCS_EXCLUDES_MATRIX_CODES, {BFG_LINEAR}},
         }) {
        cache = record->phaseCache = SourceImagePhaseCache::CreateInPool(record->sourceImageObject->GetHashID(), pool);
        // Two earlier zones, one pixel apart, stand for the two tries. Run count and state are set
        // on these and not on the zone under test.
        for (const int x : {100, 101}) {
            const auto earlier = Zone(BFG_LINEAR, x);
            earlier->linearClassificationState = c.state;
            earlier->linearRunCount = c.runs;
            Publish(earlier);
        }
        const auto zone = Zone(BFG_LINEAR);
        zone->SetVertices({{{100, c.top}, {c.right, c.top}, {c.right, 180}, {100, 180}}});
        EXPECT_EQ(Attempts(zone), c.attempts) << c.name;
    }
}

TEST_F(ImmediateDecoding, FormatsReadOftenEnoughAreLeftOut) {
    ASSERT_EQ(GetRemainingFormats(task, output) & BF_QR_CODE, BF_QR_CODE);
    LVX_BarcodeFormatSpecification& specification = *task.FindFormatSpecification(BF_QR_CODE);
    specification.expectedBarcodesCount = 2;
    for (int i = 0; i < 2; ++i) {
        // Checked before each result is added, so the format must remain with none and with one
        // barcode, and go once the second is there.
        EXPECT_EQ(GetRemainingFormats(task, output) & BF_QR_CODE, BF_QR_CODE);
        output.PushBackSectionResult(OST_DECODING, Barcode(*Zone(BFG_QR), BF_QR_CODE, 80));
    }
    EXPECT_EQ(GetRemainingFormats(task, output) & BF_QR_CODE, 0u);
    // Zero means no limit: the format returns although two barcodes have been read.
    specification.expectedBarcodesCount = 0;
    EXPECT_EQ(GetRemainingFormats(task, output) & BF_QR_CODE, BF_QR_CODE);
}

TEST_F(ImmediateDecoding, ImagesThatNobodyMadeArentFound) {
    const auto zone = Zone(BFG_QR);
    RegisterAreaImageSources(*record, *zone);
    EXPECT_FALSE(GetUnscaledTransformedGrayImage(*record).image);
    OVRef<LVX_CodeArea> area;
    OVRef<OVMatrix> image, transform;
    // The area comes back even without an image, with the zone's own corners. Callers therefore
    // have to check the image and can't rely on the area alone.
    GetGrayscaleImageForArea(*record, *zone, area, image, transform);
    EXPECT_FALSE(image);
    ASSERT_TRUE(area);
    EXPECT_EQ(area->GetVertices(), zone->GetVertices());
}

TEST(CoincidentEdges, LinearZonesShareLongEdges) {
    const auto zone = [](uint32_t groups, int y, bool turned) {
        const auto area = MakeOVRefOfObject<LVX_CodeArea>(600, 600);
        const OVQuadPoints v{{{100, y}, {300, y}, {300, y + 60}, {100, y + 60}}};
        // Starting from the opposite corner keeps the outline but swaps the numbers of opposite
        // edges: edge 0 is then the bottom one.
        area->SetVertices(turned ? OVQuadPoints{v[2], v[3], v[0], v[1]} : v);
        area->formats = BarcodeFormatContainer(static_cast<int>(groups));
        area->moduleSize = 2;
        return area;
    };
    EXPECT_EQ(CountCoincidentEdges(*zone(BFG_QR, 100, false), *zone(BFG_QR, 100, false), 3, 3).count, 4);
    // The same outline as before gives 2 instead of 4, as for linear codes the short ends aren't
    // counted.
    EXPECT_EQ(CountCoincidentEdges(*zone(BFG_LINEAR, 100, false), *zone(BFG_LINEAR, 100, false), 3, 3).count, 2);
    EXPECT_EQ(CountCoincidentEdges(*zone(BFG_LINEAR, 100, false), *zone(BFG_LINEAR, 100, false), 0.4f, 3).count, 0);
    // The second zone lies 20 pixels lower, so top and bottom no longer match. The sides at x =
    // 100 and x = 300 still lie on the same lines, and they are edges 1 and 3 in either numbering.
    const CoincidentEdges turned = CountCoincidentEdges(*zone(BFG_QR, 100, false), *zone(BFG_QR, 120, true), 3, 3);
    EXPECT_TRUE(turned.isReversed);
    EXPECT_EQ(turned.count, 2);
    EXPECT_TRUE(turned.flags[1] && turned.flags[3]);
}

TEST(LinearZoneEnds, MoveOntoTheLastBar) {
    // The first end cuts a slanting bar, whose other half lies one step outside; the second one stands on paper.
    OVMatrix binary(300, 500, OVMatrix::k8U);
    for (int y = 100; y <= 150; ++y) {
        // The upper half of column 100 is ink and the lower half is paper, so the end at x = 100
        // cuts through something.
        if (y < 125) binary.ptr(y)[100] = 255;
        std::fill_n(binary.ptr(y) + 80, 15, 255);
    }
    LVX_CodeArea area(500, 300);
    // These corners run down the left end first, so here edges 0 and 2 are the ends of the code.
    area.SetVertices({{{100, 100}, {100, 150}, {300, 150}, {300, 100}}});
    // The left end moves to 88, which lies within the bar from 80 to 94. The right end at 300 has
    // no ink and stays.
    EXPECT_EQ(ExtendLinearZoneEnds(binary, area), (OVQuadPoints{{{88, 100}, {88, 150}, {300, 150}, {300, 100}}}));
}

}  // namespace
}  // namespace orvane::lvx
