#include <gtest/gtest.h>

#include <string>
#include <vector>

#include "oned/characters/score_adjustment.h"
#include "oned/oned_decoder_base.h"

namespace orvane::lvx {
namespace {

// Notes its passes and finds nothing.
class PassRecorder : public LVXOnedDecoderBase {
public:
    OVRef<matrixcore::Result> DecodePass(bool reverse, bool) override {
        // The factor is logged in hundredths, so a halved factor of 0.5 reads as 50.
        passes += std::string(reverse ? "reverse" : "forward") + (mNoStartStop ? " without ends" : "") + " " +
                  std::to_string(static_cast<int>(100 * mScoreFactor)) + "; ";
        return {};
    }
    bool AssembleSegments(bool) override {
        passes += "segments; ";
        return false;
    }
    std::string passes;
};

TEST(DecodeDriver, PassesGetLooser) {
    struct Case {
        const char* name;
        uint64_t format;
        unsigned directions[2];
        bool mayLackEnds;
        const char* passes;
    };
    // With ends that may lack, the first round isn't loosened, and the second is halved only in
    // its second slot, hence 100, 100, 100, 50. In the case with directions {1, 2}, the reversed
    // pass sits in the first slot and stays at 100, and an EAN format stops after one round even
    // though ends may lack.
    for (const Case& c : std::vector<Case>{
             {"no direction", BF_CODE_128, {2, 2}, false, ""},
             {"both ways", BF_CODE_128, {0, 1}, false, "forward 100; reverse 50; "},
             {"ends may lack",
              BF_CODE_128,
              {0, 1},
              true,
              "forward 100; reverse 100; forward without ends 100; reverse without ends 50; "},
             {"EAN stays strict", BF_EAN_13, {0, 1}, false, "forward 100; reverse 100; "},
             {"EAN has one round", BF_EAN_13, {1, 2}, true, "reverse 100; "},
             {"segments of a failed pass", BF_GS1_DATABAR_EXPANDED, {0, 2}, false, "forward 100; segments; "},
         }) {
        PassRecorder decoder;
        decoder.ReadAs(c.format);
        // Decode returns before its first pass without a non-empty image and a fragment decoder.
        // The recorder reads neither, so a small image and the Code 128 decoder serve all cases.
        decoder.mSource.image = MakeOVRefOfObject<OVMatrix>(10, 10, OVMatrix::k8U);
        decoder.mFragmentDecoder = SelectFragmentDecoder(BF_CODE_128);
        decoder.mNoStartStop = c.mayLackEnds;
        EXPECT_FALSE(decoder.Decode(c.directions, 1)) << c.name;
        EXPECT_EQ(decoder.passes, c.passes) << c.name;
    }
}

// Finds an unsure text in either direction.
class TwoWayReader : public LVXOnedDecoderBase {
public:
    OVRef<matrixcore::Result> DecodePass(bool reverse, bool) override {
        auto result = MakeOVRefOfObject<matrixcore::Result>(
            reverse ? "reverse" : "forward", OVRef<OVArray<unsigned char>>(), OVRef<OVArray<unsigned char>>(),
            std::vector<OVRef<matrixcore::ResultPoint>>(), mBarcodeFormat, matrixcore::ResultSize{0});
        // A low confidence doesn't lead to another try: the driver only asks whether a result
        // exists. Had the second pass run and replaced the first, the text would be "reverse".
        result->setConfidence(20);
        return result;
    }
};

TEST(DecodeDriver, TheFirstTextEndsThePasses) {
    TwoWayReader decoder;
    decoder.mBarcodeFormat = BF_CODE_128;
    decoder.mSource.image = MakeOVRefOfObject<OVMatrix>(10, 10, OVMatrix::k8U);
    decoder.mFragmentDecoder = SelectFragmentDecoder(BF_CODE_128);
    const unsigned bothWays[] = {0, 1};
    const OVRef<matrixcore::Result> result = decoder.Decode(bothWays, 1);
    ASSERT_TRUE(result);
    EXPECT_EQ(result->text, "forward");
}

TEST(DecodeDriver, ExtendedAndBase32TextsAreReadAsCode39) {
    for (uint64_t format : {BF_CODE_39_EXTENDED, BF_CODE_32}) {
        PassRecorder decoder;
        decoder.ReadAs(format);
        decoder.mSource.image = MakeOVRefOfObject<OVMatrix>(10, 10, OVMatrix::k8U);
        decoder.mFragmentDecoder = SelectFragmentDecoder(format);
        const unsigned forward[] = {0, 2};
        decoder.Decode(forward, 1);
        // The format stays Code 39 after Decode, so only the flag tells an extended text from the
        // other case.
        EXPECT_EQ(decoder.mBarcodeFormat, BF_CODE_39);
        EXPECT_EQ(decoder.mExtendedCode39, format == BF_CODE_39_EXTENDED);
    }
}

TEST(ScoreAdjustment, SmallModulesCost) {
    struct Case {
        const char* name;
        uint64_t format;
        float areaModule, widthSample;
        int score, adjusted;
        // Cases that omit the last two values keep a neutral factor of 1 and an unsharpened area.
        float factor = 1;
        bool isSharpened = false;
    };
    // Neighbouring cases differ in few inputs. The same small modules leave Code 128 at 80 but
    // take Code 39 down to 57, while an area module of 2.0 keeps it at 80. A factor of 1.3 turns
    // 70 into 91, unless the area is marked as deblurred, where 70 stays.
    for (const Case& c : std::vector<Case>{
             {"well checked code", BF_CODE_128, 1.8f, 2.5f, 80, 80},
             {"clear modules", BF_CODE_39, 2.0f, 2.5f, 80, 80},
             {"small modules", BF_CODE_39, 1.8f, 2.5f, 80, 57},
             {"not measured", BF_CODE_39, 1.8f, -1, 90, 19},
             {"checked text", BF_CODE_128, 1.8f, 2.5f, 70, 91, 1.3f},
             {"no zone gains by a network", BF_CODE_128, 1.8f, 2.5f, 70, 70, 1.3f, true},
         }) {
        LVX_CodeArea area(100, 100);
        area.moduleSize = c.areaModule;
        area.deblurredArea = c.isSharpened;
        LVXOnedDecoderBase decoder(&area);
        decoder.mConfidenceFactor = c.factor;
        decoder.mBarcodeFormat = c.format;
        // Only index 4 of the samples is set; -1 there stands for a width that wasn't measured.
        for (auto& group : decoder.mWidths.samples) group[4] = c.widthSample;
        int score = c.score;
        AdjustPatternScore(decoder, score, {1, 2, 1});
        EXPECT_EQ(score, c.adjusted) << c.name;
    }
}

}  // namespace
}  // namespace orvane::lvx
