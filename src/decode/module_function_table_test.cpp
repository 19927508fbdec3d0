#include "decode/module_function_table.h"

#include <gtest/gtest.h>

#include "matrix/maxicode/maxicode_sampler.h"

namespace orvane::lvx {
namespace {

int fills = 0;

TEST(ModuleLoader, EmptySlotsAnswerWithNothing) {
    LVXModuleLoader loader;
    OVRef<matrixcore::DecoderResult> decoded =
        MakeOVRefOfObject<matrixcore::DecoderResult>(OVRef<OVArray<unsigned char>>(), "left over");
    loader.DecodeMaxiCode(decoded, {});
    EXPECT_FALSE(decoded);

    OVRef<LVXSamplerResult> sampled =
        MakeOVRefOfObject<LVXSamplerResult>(LVXSamplerResult::Points(), OVRef<OVMatrix>(), 1.f, 1, 1, false);
    OVRef<OVMatrix> moduleGrey;
    EXPECT_EQ(loader.RunMaxiCodeSampler({}, sampled, moduleGrey, nullptr, nullptr, false, true), -1);
    EXPECT_TRUE(sampled);
}

TEST(ModuleLoader, IsFilledOnce) {
    LVXModuleLoader loader;
    for (int i = 0; i < 2; i++) {
        loader.FillOnce([](ModuleFunctionTable& table) {
            fills++;
            table.DecodeMaxiCode = [](OVRef<matrixcore::DecoderResult>& out, const OVRef<matrixcore::BitMatrix>&) {
                out = MakeOVRefOfObject<matrixcore::DecoderResult>(OVRef<OVArray<unsigned char>>(), "read");
            };
        });
    }
    EXPECT_EQ(fills, 1);
    OVRef<matrixcore::DecoderResult> decoded;
    loader.DecodeMaxiCode(decoded, {});
    ASSERT_TRUE(decoded);
    EXPECT_EQ(decoded->getText(), "read");
}

}  // namespace
}  // namespace orvane::lvx
