/*
 * Gives randomized tests a time budget, seeds that can be repeated, and a way to damage valid
 * input. StartRound reseeds the shared generator, so what a round draws from it afterwards follows
 * from the printed seed. Damage takes its generator from the caller and can use the same one.
 */
#include "testing/fuzz_run.h"

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <ctime>
#include <iterator>

#include "testing/symbol_picture.h"

namespace orvane::testing {

FuzzRun::FuzzRun(int standardSeconds) : mRoundSeed(TestSeed(static_cast<uint32_t>(std::time(nullptr)))) {
    random.seed(mRoundSeed);
    const char* wanted = std::getenv("ORVANE_FUZZ_SECONDS");
    mEnd = std::chrono::steady_clock::now() + std::chrono::seconds(wanted ? std::atoi(wanted) : standardSeconds);
}

void FuzzRun::StartRound() {
    std::printf("round %u\n", mRoundSeed);
    std::fflush(stdout);  // also when the test crashes
    // Seeds count up by one per round: after 7 comes 8.
    random.seed(mRoundSeed++);
}

std::string Damage(std::string bytes, std::mt19937& random) {
    constexpr unsigned char kTelling[] = {0, 1, 0x7f, 0x80, 0xff};
    // Makes one to six changes but stops at an empty string, which a cut or an erasure can leave:
    // the remainder by its size would divide by zero.
    for (int changes = 1 + random() % 6; changes > 0 && !bytes.empty(); --changes) {
        // Headers decide about sizes and offsets: half the changes go there.
        const size_t range = random() % 2 ? std::min<size_t>(bytes.size(), 64) : bytes.size();
        const size_t at = random() % range;
        switch (random() % 6) {
            case 0:
                bytes[at] = static_cast<char>(random());
                break;
            case 1:
                bytes[at] = static_cast<char>(kTelling[random() % std::size(kTelling)]);
                break;
            case 2:
                bytes[at] ^= static_cast<char>(1 << random() % 8);
                break;
            case 3:
                bytes.resize(at);
                break;
            case 4:
                bytes.erase(at, 1 + random() % 8);
                break;
            case 5:
                bytes.insert(at, bytes.substr(random() % bytes.size(), 1 + random() % 16));
                break;
        }
    }
    return bytes;
}

}  // namespace orvane::testing
