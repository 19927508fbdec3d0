#include "main/lvx_main/readercore/reader_run.h"

#include <gtest/gtest.h>

#include <functional>
#include <string>
#include <vector>

#include "pipeline/decoded_barcode.h"
#include "platform/base/errorcodes.h"
#include "testing/simple_task.h"

namespace orvane::lvx {
namespace {

OVRef<DecodeBarcodeObject> MakeBarcode(BarcodeFormat format, const std::string& text, const std::string& bytes,
                                       int confidence) {
    auto barcode = MakeOVRefOfObject<DecodeBarcodeObject>();
    barcode->SetFormat(format);
    barcode->SetText(text.c_str());
    barcode->SetBytes(reinterpret_cast<const unsigned char*>(bytes.data()), static_cast<int>(bytes.size()));
    barcode->SetConfidence(confidence);
    barcode->SetRegionType(ORT_DECODED_BARCODE);
    return barcode;
}

// A page of 60 x 40 pixels, whose task finds the given regions at (5, 5) to (15, 10) of its own image.
std::vector<OwnedTextResult> ReadPage(const std::vector<OVRef<OVRegionObject>>& found, const std::string& region = "") {
    const std::string text =
        R"({"LumoraTemplates": [{"Name": "t", "TargetROIDefs": ["d"]}],
            "TargetROIDefOptions": [{"Name": "d", "Tasks": ["a"])" +
        region + "}]}";
    const auto parameter = MakeOVRefOfObject<OV_LMRParameter>();
    EXPECT_EQ(parameter->InitParameterFromString(text), EC_OK);
    OVDataManagerPool pool;
    OVRef<OVDependencyGraph> graph;
    EXPECT_EQ(OVDependencyGraphImp::CreateRegionDependencyGraph(parameter.get(), "t", graph), EC_OK);
    graph->SetDataManagerPool(&pool);
    const auto task = MakeOVRefOfObject<testing::SimpleTask>([&found](OVTaskOutput* output, OVSemaphore*) {
        const OV_Quad quad({5, 5}, {15, 5}, {15, 10}, {5, 10});
        for (const OVRef<OVRegionObject>& result : found) {
            if (result) result->InitOVRegionObject(output->GetInputRegion()->GetRegionImageInfo(), quad);
            output->AddTaskResult(MakeOVRefOfObject<OVTaskOutputAtomResult>(result));
        }
        return int(EC_TIMEOUT);  // what was found until then counts
    });
    graph->GetTargetDefNodesMap().at("d")->GetTargetDefSetting()->GetTaskMap().at("a")->SetTaskObject(task);
    return DecodeLMRImg(*graph, MakeOVRefOfObject<OVMatrix>(40, 60, OVMatrix::k8U));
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
    EXPECT_EQ(place.format, BF_ONED);
    EXPECT_STREQ(place.formatName, "ONED");
    EXPECT_EQ(extended.format, BF_CODE_128);
    EXPECT_EQ(place.confidence, 100);
    EXPECT_EQ(extended.confidence, 100);
    EXPECT_STREQ(place.regionName, "regionName");
    EXPECT_STREQ(place.docName, "docName");
    EXPECT_EQ((std::vector<int>{place.x1, place.y1, place.x2, place.y2, place.x3, place.y3, place.x4, place.y4}),
              (std::vector<int>{5, 5, 15, 5, 15, 10, 5, 10}));
    EXPECT_TRUE(dynamic_cast<COneDCodeDetails*>(result.details));
    EXPECT_TRUE(dynamic_cast<COneDCodeDetails*>(extended.details));
    EXPECT_NE(result.details, extended.details);
}

TEST(TextResults, FormatsDecideOnDetails) {
    const auto results = ReadPage({MakeBarcode(BF_GS1_DATABAR_LIMITED, "1", "", -5), nullptr,
                              MakeOVRefOfObject<OVRegionObject>(), MakeBarcode(BF_QR_CODE, "2", "22", 50)});
    ASSERT_EQ(results.size(), 2u);
    EXPECT_EQ(results[0]->localization->format, BF_GS1_DATABAR_LIMITED);
    EXPECT_EQ(results[0]->localization->confidence, 0);
    EXPECT_FALSE(results[0]->details);
    EXPECT_FALSE(results[0]->bytes);
    EXPECT_EQ(results[0]->bytesLength, 0);
    EXPECT_STREQ(results[0]->text, "1");
    const auto* qr = dynamic_cast<CQRCodeDetails*>(results[1]->details);
    ASSERT_TRUE(qr);
    EXPECT_EQ(qr->version, -1);
    EXPECT_EQ(results[1]->bytesLength, 2);
}

TEST(TextResults, CornersLieOnThePage) {
    const auto results = ReadPage({MakeBarcode(BF_QR_CODE, "2", "2", 50)}, R"(, "Region": {"Left": 50, "Top": 25})");
    ASSERT_EQ(results.size(), 1u);
    EXPECT_EQ(results[0]->localization->x1, 30 + 5);
    EXPECT_EQ(results[0]->localization->y3, 10 + 10);
}

TEST(TextResults, CopiesOwnWhatTheyPointTo) {
    auto source = std::move(ReadPage({MakeBarcode(BF_CODE_39, "\xEF\xBB\xBF*A*", "A", 50)})[0]);
    auto& details = static_cast<COneDCodeDetails&>(*source->details);
    details.startCharsBytes = new unsigned char[1]{'*'};
    details.startCharsBytesLength = 1;
    const OwnedTextResult first = CopyTextResult(*source), second = CopyTextResult(*first);
    source.reset();
    EXPECT_STREQ(first->text, "*A*");
    EXPECT_STREQ(second->text, "*A*");
    EXPECT_EQ(static_cast<COneDCodeDetails&>(*second->details).startCharsBytes[0], '*');
    EXPECT_STREQ(reinterpret_cast<char*>(second->extended[0]->bytes), "A");
    EXPECT_STREQ(second->localization->docName, "docName");
}

}  // namespace
}  // namespace orvane::lvx
