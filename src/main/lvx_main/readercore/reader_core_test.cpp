/*
 * Checks how found barcodes become text results, and how BarcodeReaderCore treats pages,
 * orientations and damaged files. No barcode is really searched for: FoundBarcodes makes a graph
 * from a small template whose only task reports the regions it was given, whatever the picture
 * shows. The record tests send one picture through DecodeLMRImg by way of ReadPage, while the file
 * tests write temporary files and go through BarcodeReaderCore::DecodeFile.
 */
#include "main/lvx_main/readercore/reader_core.h"

#include <gtest/gtest.h>

#include <string>
#include <vector>

#include "main/lvx_main/readercore/reader_run.h"
#include "pipeline/decoded_barcode.h"
#include "platform/base/errorcodes.h"
#include "platform/imaging/ov_transform.h"
#include "testing/image_file_samples.h"
#include "testing/simple_task.h"

namespace orvane::lvx {
namespace {

OVRef<DecodeBarcodeObject> MakeBarcode(BarcodeFormat format, const std::string& text, const std::string& bytes,
                                       int confidence) {
    auto barcode = MakeOVRefOfObject<DecodeBarcodeObject>();
    barcode->SetFormat(format);
    barcode->SetText(text.c_str());
    // The length is passed separately, so the bytes may be empty or contain zeros.
    barcode->SetBytes(reinterpret_cast<const unsigned char*>(bytes.data()), static_cast<int>(bytes.size()));
    barcode->SetConfidence(confidence);
    barcode->SetRegionType(ORT_DECODED_BARCODE);
    return barcode;
}

// A template with one task that finds the given regions at (5, 5) to (15, 10) of each picture.
class FoundBarcodes {
public:
    // The target members are pasted as raw JSON behind the task list, so a text that isn't empty
    // has to start with a comma.
    explicit FoundBarcodes(const std::vector<OVRef<OVRegionObject>>& found, const std::string& targetMembers = "")
        : mParameter(MakeOVRefOfObject<OV_LMRParameter>()) {
        // EXPECT and not ASSERT, because the latter returns from the function and can't be used in
        // a constructor.
        EXPECT_EQ(mParameter->InitParameterFromString(
                      R"({"LumoraTemplates": [{"Name": "t", "TargetROIDefs": ["d"]}],
                          "TargetROIDefOptions": [{"Name": "d", "Tasks": ["a"])" +
                      targetMembers + "}]}"),
                  EC_OK);
        EXPECT_EQ(OVDependencyGraphImp::CreateRegionDependencyGraph(mParameter.get(), "t", graph), EC_OK);
        graph->SetDataManagerPool(&mPool);
        // Captures the vector by value, which lets callers pass a temporary list: the task runs
        // after the constructor has returned.
        const auto task = MakeOVRefOfObject<testing::SimpleTask>([found](OVTaskOutput* output, OVSemaphore*) {
            const OV_Quad quad({5, 5}, {15, 5}, {15, 10}, {5, 10});
            for (const OVRef<OVRegionObject>& result : found) {
                // A null entry can't be placed but is still reported below, so tests can see what
                // becomes of an empty result.
                if (result) result->InitOVRegionObject(output->GetInputRegion()->GetRegionImageInfo(), quad);
                output->AddTaskResult(MakeOVRefOfObject<OVTaskOutputAtomResult>(result));
            }
            return int(EC_TIMEOUT);  // what was found until then counts
        });
        graph->GetTargetDefNodesMap().at("d")->GetTargetDefSetting()->GetTaskMap().at("a")->SetTaskObject(task);
    }

    OVRef<OVDependencyGraph> graph;

private:
    OVDataManagerPool mPool;
    OVRef<OV_LMRParameter> mParameter;
};

std::vector<OwnedTextResult> ReadPage(const std::vector<OVRef<OVRegionObject>>& found,
                                      const std::string& targetMembers = "") {
    // Graph and task are destroyed on return, so the results that the tests look at must not
    // depend on them.
    const FoundBarcodes barcodes(found, targetMembers);
    return DecodeLMRImg(*barcodes.graph, MakeOVRefOfObject<OVMatrix>(40, 60, OVMatrix::k8U));
}

TEST(TextResults, RecordsOfALinearCode) {
    const auto results = ReadPage({MakeBarcode(BF_CODE_128, "abc", "abc", 120)});
    ASSERT_EQ(results.size(), 1u);
    const tagTextResult& result = *results[0];
    const tagLocalizationRecord& place = *result.localization;
    ASSERT_EQ(result.extendedCount, 1);
    const tagExtendedRecord& extended = *result.extended[0];

    EXPECT_EQ(result.format, BF_CODE_128);
    EXPECT_STREQ(result.formatName, "CODE_128");
    EXPECT_STREQ(result.text, "abc");
    // The localization names only the group of linear codes, while the result and its extended
    // record name the exact format.
    EXPECT_EQ(place.format, BF_ONED);
    EXPECT_STREQ(place.formatName, "ONED");
    EXPECT_EQ(extended.format, BF_CODE_128);
    // 120 was given; the confidence is limited to 100, and in the next test -5 is raised to 0.
    EXPECT_EQ(place.confidence, 100);
    EXPECT_EQ(extended.confidence, 100);
    EXPECT_STREQ(place.regionName, "regionName");
    EXPECT_STREQ(place.docName, "docName");
    // Corners run clockwise from the top left. The region is the whole picture here, so they equal
    // those the task set.
    EXPECT_EQ((std::vector<int>{place.x1, place.y1, place.x2, place.y2, place.x3, place.y3, place.x4, place.y4}),
              (std::vector<int>{5, 5, 15, 5, 15, 10, 5, 10}));
    EXPECT_TRUE(dynamic_cast<COneDCodeDetails*>(result.details));
    EXPECT_TRUE(dynamic_cast<COneDCodeDetails*>(extended.details));
    // Each record has details of its own; a shared object would have two owners.
    EXPECT_NE(result.details, extended.details);
}

TEST(TextResults, FormatsDecideOnDetails) {
    const auto results = ReadPage({MakeBarcode(BF_GS1_DATABAR_LIMITED, "1", "", -5), nullptr,
                                   MakeOVRefOfObject<OVRegionObject>(), MakeBarcode(BF_QR_CODE, "2", "22", 50)});
    // Four results went in: the null one and the plain region without a barcode are left out, so
    // the QR code is at index 1.
    ASSERT_EQ(results.size(), 2u);
    // Unlike CODE_128 above, this format isn't replaced by the group ONED, and it gets no details
    // object.
    EXPECT_EQ(results[0]->localization->format, BF_GS1_DATABAR_LIMITED);
    EXPECT_EQ(results[0]->localization->confidence, 0);
    EXPECT_FALSE(results[0]->details);
    // No bytes give a null pointer and not an empty array.
    EXPECT_FALSE(results[0]->bytes);
    EXPECT_EQ(results[0]->bytesLength, 0);
    EXPECT_STREQ(results[0]->text, "1");
    const auto* qr = dynamic_cast<CQRCodeDetails*>(results[1]->details);
    ASSERT_TRUE(qr);
    // The barcode was given no version, which shows as -1.
    EXPECT_EQ(qr->version, -1);
    EXPECT_EQ(results[1]->bytesLength, 2);
}

TEST(TextResults, CornersLieOnThePage) {
    const auto results = ReadPage({MakeBarcode(BF_QR_CODE, "2", "2", 50)}, R"(, "Region": {"Left": 50, "Top": 25})");
    ASSERT_EQ(results.size(), 1u);
    // The region's numbers are percentages of a picture 60 wide and 40 high: 50 % of 60 is 30 and
    // 25 % of 40 is 10. The task's corners count from there, so x1 is 35 and y3 is 20.
    EXPECT_EQ(results[0]->localization->x1, 30 + 5);
    EXPECT_EQ(results[0]->localization->y3, 10 + 10);
}

TEST(TextResults, CopiesOwnWhatTheyPointTo) {
    auto source = std::move(ReadPage({MakeBarcode(BF_CODE_39, "\xEF\xBB\xBF*A*", "A", 50)})[0]);
    auto& details = static_cast<COneDCodeDetails&>(*source->details);
    details.startCharsBytes = new unsigned char[1]{'*'};
    details.startCharsBytesLength = 1;
    // The second copy is made from the first, so anything that a copy fails to take over is
    // missing here too.
    const OwnedTextResult first = CopyTextResult(*source), second = CopyTextResult(*first);
    // With the source gone, a copy that shared one of its pointers would read freed memory below.
    source.reset();
    // The text was given with a UTF-8 byte order mark in front, which doesn't appear in the
    // result.
    EXPECT_STREQ(first->text, "*A*");
    EXPECT_STREQ(second->text, "*A*");
    EXPECT_EQ(static_cast<COneDCodeDetails&>(*second->details).startCharsBytes[0], '*');
    // Compared as a C string, so the copied bytes need a zero behind their counted length.
    EXPECT_STREQ(reinterpret_cast<char*>(second->extended[0]->bytes), "A");
    EXPECT_STREQ(second->localization->docName, "docName");
}

// A point of the upright page, as it lies in the stored one.
OVPoint_<int> ToStored(const tagLocalizationRecord& record, const OVPoint_<int>& upright) {
    double values[9];
    for (int i = 0; i < 9; ++i) values[i] = record.transform[i];
    const OVRef<OVMatrix> matrix = OVTransform::CreateOperateMatFromValue(values);
    OVPoint_<int> stored;
    OVTransform::CalOperatePts(&upright, &stored, 1, matrix.get());
    return stored;
}

TEST(ReaderCore, PagesTellTheirNumberAndOrientation) {
    const FoundBarcodes barcodes({MakeBarcode(BF_QR_CODE, "2", "2", 50)});
    BarcodeReaderCore core;
    core.SetGraph(barcodes.graph);
    // 50 rows and 100 columns, so the stored page is 100 wide and 50 high.
    const OVMatrix page(50, 100, OVMatrix::k8U);
    struct Orientation {
        int orientation;
        OVPoint_<int> topLeft, topRight;  // of the upright page
    };
    // Where the two ends of the upright page's top edge lie in the stored page. The eight pairs
    // all differ, so two points are enough to tell the orientations apart. For 8, the top left is
    // at (100, 0) and the top right at (100, 50).
    const std::vector<Orientation> orientations{
        {1, {0, 0}, {100, 0}}, {2, {100, 0}, {0, 0}}, {3, {100, 50}, {0, 50}},  {4, {0, 50}, {100, 50}},
        {5, {0, 0}, {0, 50}},  {6, {0, 50}, {0, 0}},  {7, {100, 50}, {100, 0}}, {8, {100, 0}, {100, 50}}};
    std::vector<testing::TiffPage> pages;
    // All pages go into one file, so page numbers, counted from 0, follow the order of the table.
    for (const Orientation& o : orientations) pages.push_back({page, o.orientation});
    const testing::TemporaryFile file(testing::MakeTiff(pages));

    std::vector<OwnedTextResult> results;
    ASSERT_EQ(core.DecodeFile(file.path(), 1, results), EC_OK);
    ASSERT_EQ(results.size(), orientations.size());
    for (size_t i = 0; i < results.size(); ++i) {
        const Orientation& o = orientations[i];
        const tagLocalizationRecord& record = *results[i]->localization;
        EXPECT_EQ(record.pageNumber, static_cast<int>(i));
        // From orientation 5 on the upright page is only as wide as the stored one is high.
        const int uprightWidth = o.orientation < 5 ? 100 : 50;
        EXPECT_EQ(ToStored(record, {0, 0}), o.topLeft) << o.orientation;
        EXPECT_EQ(ToStored(record, {uprightWidth, 0}), o.topRight) << o.orientation;
    }
}

TEST(ReaderCore, DamagedPagesKeepTheResultsOfTheOthers) {
    const FoundBarcodes barcodes({MakeBarcode(BF_QR_CODE, "2", "2", 50)});
    BarcodeReaderCore core;
    core.SetGraph(barcodes.graph);
    const OVMatrix page(50, 100, OVMatrix::k8U);
    const std::string tiff = testing::MakeTiff({{page}, {page}});
    const std::string jpeg = testing::MakeJpeg(page, 0);
    struct Case {
        const char* name;
        std::string bytes;
        int code;
        size_t count;
    };
    // The task finds a barcode on each page it gets, so the count tells how many pages arrived as
    // pictures. "%P" isn't taken for a PDF and is refused by the loader. With the second page cut
    // off, the call reports an error but keeps the result of the first.
    for (const Case& c : std::vector<Case>{
             {"PDF", "%PDF-1.7 and more", EC_OK, 0},
             {"shorter than a signature", "%P", EC_FILE_NOT_OPENED, 0},
             {"header only", jpeg.substr(0, 200), EC_NO_SOURCE_IMAGE, 0},
             {"two pages", tiff, EC_OK, 2},
             {"second page cut off", tiff.substr(0, tiff.size() - 1000), EC_NO_SOURCE_IMAGE, 1},
         }) {
        const testing::TemporaryFile file(c.bytes);
        std::vector<OwnedTextResult> results;
        EXPECT_EQ(core.DecodeFile(file.path(), 1, results), c.code) << c.name;
        EXPECT_EQ(results.size(), c.count) << c.name;
    }
    std::vector<OwnedTextResult> results;
    EXPECT_EQ(core.DecodeFile("/nowhere/picture.png", 1, results), EC_FILE_NOT_OPENED);
    // Whether a folder can be opened as a file depends on the platform, so only a failure is asked
    // for and not a certain code.
    EXPECT_NE(core.DecodeFile("..", 1, results), EC_OK);
}

}  // namespace
}  // namespace orvane::lvx
