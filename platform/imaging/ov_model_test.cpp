/*
 * Checks the way from model files to results: finding descriptions, loading networks and running
 * the three kinds of model. Tests write small files into a folder of their own, look the names up
 * through SetModels and load with GetModel. The expected values show that the tiny networks give
 * back their input's numbers in the shape of their outputs, so results can be worked out by hand.
 * Running them needs the engine library.
 */
#include "platform/imaging/ov_model.h"

#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>

#include "platform/base/errorcodes.h"
#include "testing/tiny_network.h"

namespace orvane {
namespace {

using testing::TinyNetwork;

class ModelTest : public ::testing::Test {
protected:
    void SetUp() override {
        const auto* test = ::testing::UnitTest::GetInstance()->current_test_info();
        // The table of settings lives as long as the process and remembers failures by path. A
        // folder named after the test keeps one test from meeting another's entries.
        folder = std::filesystem::path(::testing::TempDir()) / (std::string("models_") + test->name());
        std::filesystem::create_directories(folder);
        OV_ModelSetting::SetModelFolder(folder);
    }
    void TearDown() override {
        OV_ModelSetting::SetModelFolder("");
        std::filesystem::remove_all(folder);
    }
    void WriteFile(const std::string& name, const std::string& text) {
        // The temporary stream closes at the end of the statement, so the file is complete before
        // a model is looked up.
        std::ofstream(folder / name, std::ios::binary) << text;
    }
    static std::vector<OVRef<OV_ModelWrapper>> Find(const std::vector<std::string>& names) {
        std::vector<OVRef<OV_ModelWrapper>> found;
        EXPECT_EQ(OV_ModelSetting::SetModels(
                      nullptr, nullptr, [&names] { return names; },
                      [&found](const std::vector<OVRef<OV_ModelWrapper>>& wrappers) { found = wrappers; }),
                  EC_OK);
        return found;
    }

    std::filesystem::path folder;
};

TEST_F(ModelTest, OnlySoundFilesOfTheFolderAreModels) {
    const std::string sound = R"({"Kind": "deblur", "BarcodeFormats": ["BF_QR_CODE"], "UpsamplingFactor": 2})";
    for (const char* name : {"sound", "broken", "../models_outside"}) {
        WriteFile(std::string(name) + ".onnx", "no network");
        WriteFile(std::string(name) + ".json", sound);
    }
    WriteFile("lonely.json", sound);
    // Replaces the good description from the loop: 9 is above the largest upsampling factor of 8,
    // so the whole model is refused.
    WriteFile("broken.json", R"({"Kind": "deblur", "UpsamplingFactor": 9})");
    // "lonely" has no network file. The files of "../models_outside" do exist, so it must be the
    // name that gets it refused.
    const auto found = Find({"sound", "missing", "lonely", "broken", "../models_outside", "a/b", ""});
    // TearDown removes the test's folder, and these two lie beside it.
    std::filesystem::remove(folder / "../models_outside.onnx");
    std::filesystem::remove(folder / "../models_outside.json");
    ASSERT_EQ(found.size(), 1u);
    EXPECT_EQ(found[0]->GetModelConfig()->GetUpsamplingFactor(), 2);
    // Finding a model doesn't open its network. The text "no network" is noticed when loading,
    // which then gives null.
    EXPECT_EQ(found[0]->GetModelSetting()->GetModel("", true), nullptr);
}

TEST_F(ModelTest, DeblurNetworkFillsItsOutput) {
    TinyNetwork network;
    network.AddOutput("out", {1, 3, 2, 2});
    WriteFile("deblur.onnx", network.Write({1, 3, 2, 2}));
    WriteFile("deblur.json", R"({"Kind": "deblur"})");
    const auto found = Find({"deblur"});
    ASSERT_EQ(found.size(), 1u);
    auto* model = dynamic_cast<OV_DeblurModel*>(found[0]->GetModelSetting()->GetModel("", true));
    ASSERT_TRUE(model);
    const float input[] = {1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12};
    OVMatrix out(2, 2, OVMatrix::k32FC3);
    // The input is three planes of four values, 1 to 4, 5 to 8 and 9 to 12, and the output
    // interleaves them: the first pixel becomes 1, 5, 9 and the last 4, 8, 12. Input and output
    // have the same size, so the factor left out of the description must default to 1.
    ASSERT_TRUE(model->RunDeblurInference(input, 2, 2, 3, out));
    EXPECT_EQ(out.ptr<float>(1)[3 + 2], 12);  // last pixel, last plane
    EXPECT_EQ(out.ptr<float>(0)[1], 5);
    OVMatrix wrong(3, 2, OVMatrix::k32FC3);
    EXPECT_FALSE(model->RunDeblurInference(input, 2, 2, 3, wrong));
}

TEST_F(ModelTest, LocalizationNetworkFindsRegionsOnce) {
    TinyNetwork network;
    network.AddOutput("regions", {1, 3, 11});
    WriteFile("locate.onnx", network.Write({1, 3, 1, 11}));
    WriteFile("locate.json", R"({"Kind": "localization", "InputWidth": 11, "InputHeight": 1, "Labels": ["a", "b"]})");
    const auto found = Find({"locate"});
    ASSERT_EQ(found.size(), 1u);
    const OV_LocalizationModelWrapper wrapper(found[0]->GetModelSetting());
    const std::vector<float> regions = {0,  0, 9,  0, 9,  9, 0,  9, 0.5, 0.1, 0.8,  // the same place as the next
                                        0,  0, 9,  0, 9,  9, 0,  9, 1.0, 0.1, 0.8,  //
                                        50, 0, 59, 0, 59, 9, 50, 9, 0.1, 1,   0};   // not sure enough
    // The products of region confidence and best score are 0.4, 0.8 and 0.1. The third is below
    // 0.3, and the first gives way to the surer region on the same place, whose best score belongs
    // to label 1.
    const auto answer = OV_DNNModle().RunLocalizationInference(wrapper, regions, 1, 11, 0.3f);
    ASSERT_EQ(answer.size(), 1u);
    EXPECT_EQ(answer[0].label, 1);
    EXPECT_FLOAT_EQ(answer[0].confidence, 0.8f);
    // 33 values aren't whole planes of 2 x 11.
    EXPECT_TRUE(OV_DNNModle().RunLocalizationInference(wrapper, regions, 2, 11, 0.3f).empty());

    const auto input = OV_DNNModle().GetNormalizedInputImg(OVMatrix(2, 4, OVMatrix::k8U, 0), wrapper);
    EXPECT_FLOAT_EQ(input.scale, 0.5f);
    EXPECT_EQ(input.offsetX, 4);
    // The black picture of 4 x 2 shrinks to two pixels at columns 4 and 5; the white frame around
    // them is 1.
    EXPECT_EQ(OV_DNNModle().GetInputData(*input.image), (std::vector<float>{1, 1, 1, 1, 0, 0, 1, 1, 1, 1, 1}));
}

TEST_F(ModelTest, TextNetworkHasAHeadForBarsAndOneForSpaces) {
    TinyNetwork network;
    network.AddOutput("bars", {1, 4, 3});
    network.AddOutput("spaces", {1, 3, 4});
    WriteFile("text.onnx", network.Write({1, 1, 2, 6}));
    WriteFile("text.json", R"({"Kind": "ctc", "InputWidth": 6, "InputHeight": 2})");
    const auto found = Find({"text"});
    ASSERT_EQ(found.size(), 1u);
    auto* model = dynamic_cast<OV_CTCModel*>(found[0]->GetModelSetting()->GetModel("", true));
    ASSERT_TRUE(model);
    OV_CTCModel::Head bars, spaces;
    // A picture 5 wide in an input of 6 leaves one white column, so both rows read 0, 0, 0, 0, 0,
    // 1. The same twelve numbers appear as 4 frames of 3 labels for bars and 3 frames of 4 for
    // spaces.
    ASSERT_TRUE(model->RunCTCInference(OVMatrix(2, 5, OVMatrix::k8U, 0), false, bars, spaces));
    EXPECT_EQ(bars.frames, 4);
    EXPECT_EQ(spaces.labels, 4);
    EXPECT_EQ(bars.values, (std::vector<float>{0, 0, 0, 0, 0, 1, 0, 0, 0, 0, 0, 1}));  // paper beside the picture
}

}  // namespace
}  // namespace orvane
