/*
 * Decides which postal format a list of four-state bars belongs to, has the decoder of that format
 * read it and builds the result. The count of bars and the states at both ends settle the format
 * where they can; otherwise WindowSearch tries runs within the list, first as it stands, then
 * turned by 180 degrees. Records, reading and confidences are passed on by reference, so that
 * after a success they describe the bars that were read. A KIX code may stand either way up, so
 * its turned reading is attached to the result as a second one.
 */
#include <algorithm>
#include <memory>
#include <optional>

#include "oned/postal/four_state_standards.h"
#include "oned/rows/picture_end.h"
#include "settings/barcode_format.h"
#include "settings/format_specification.h"
#include "settings/mode_values.h"

namespace orvane::lvx {
namespace {

constexpr size_t kIntelligentMailBars = 65;
constexpr size_t kAustralianPostBars[] = {37, 52, 67};

// Any format but the first two ends up with the Royal Mail decoder, which serves both RM4SCC and
// KIX here.
std::unique_ptr<LVXMultiFourStateBarcodeDecoder> MakeDecoder(uint64_t format) {
    if (format == BF_USPSINTELLIGENTMAIL) return std::make_unique<LVXUSPSIntelligentMailDecoder>();
    if (format == BF_AUSTRALIANPOST) return std::make_unique<LVXAustralianPostDecoder>();
    return std::make_unique<LVXUKRoyalMailDecoder>(format);
}

bool IsPair(const BarStates& records, size_t index, FourState first, FourState second) {
    return records[index].state == first && records[index + 1].state == second;
}

struct IdentifiedFormat {
    uint64_t format;
    bool isUpsideDown;
};

// Both ends show the same pair, and upside down its mirror image.
std::optional<IdentifiedFormat> IdentifyAustralianPost(const BarStates& records) {
    // A mirrored picture gives the bars in reverse, which puts the inner state first at both ends,
    // so either order is accepted. Needs at least two bars.
    const size_t last = records.size() - 2;
    const auto hasEnds = [&](FourState outer, FourState inner) {
        return (IsPair(records, 0, outer, inner) && IsPair(records, last, outer, inner)) ||
               (IsPair(records, 0, inner, outer) && IsPair(records, last, inner, outer));
    };
    if (hasEnds(FS_ASCENDER, FS_TRACKER)) return IdentifiedFormat{BF_AUSTRALIANPOST, false};
    if (hasEnds(FS_DESCENDER, FS_TRACKER)) return IdentifiedFormat{BF_AUSTRALIANPOST, true};
    return {};
}

std::optional<IdentifiedFormat> IdentifyFourStateFormat(const BarStates& records, bool isUpsideDown) {
    const size_t count = records.size();
    if (std::find(std::begin(kAustralianPostBars), std::end(kAustralianPostBars), count) !=
        std::end(kAustralianPostBars)) {
        // A mismatch is final here, yet no Royal Mail code is lost by it: without a start and a
        // stop bar, 37, 52 and 67 bars leave 35, 50 and 65, none of them a multiple of four.
        return IdentifyAustralianPost(records);
    }
    if (count == kIntelligentMailBars) return IdentifiedFormat{BF_USPSINTELLIGENTMAIL, isUpsideDown};
    // One bar at either end and four for each character, so 38 bars hold nine characters. KIX is
    // not identified here, as it has no ends to tell it by.
    if ((count - 2) % 4 != 0) return {};
    const auto hasEnds = [&](FourState a, FourState b) {
        return (records.front().state == a && records.back().state == b) ||
               (records.front().state == b && records.back().state == a);
    };
    if (hasEnds(FS_ASCENDER, FS_FULL)) return IdentifiedFormat{BF_RM4SCC, false};
    if (hasEnds(FS_DESCENDER, FS_FULL)) return IdentifiedFormat{BF_RM4SCC, true};
    return {};
}

// Looks for a run of bars that decodes, in a list that fits no format as a whole.
class WindowSearch {
public:
    // Keeps references, also to the encoding table, so the arguments must outlive the search. A
    // failed Run leaves them as they were, which lets the caller turn the records and run again.
    WindowSearch(BarStates& records, MultiStateReading& reading, std::vector<int>& confidences, uint64_t formats,
                 const std::string& encodingTable)
        : mRecords(records),
          mReading(reading),
          mConfidences(confidences),
          mFormats(formats),
          mEncodingTable(encodingTable) {}

    bool Run() {
        if (mRecords.size() > kIntelligentMailBars) {
            if (FindIntelligentMail() || FindLongAustralianPost()) return true;
        } else if (FindShortAustralianPost() || FindRoyalMail()) {
            return true;
        }
        // KIX comes last and takes the whole list, since it accepts almost any bars and would hide
        // the stricter formats.
        return (mFormats & BF_KIX) != 0 && TryWindow(BF_KIX, 0, mRecords.size());
    }

private:
    // On success the records are those of the window.
    bool TryWindow(uint64_t format, size_t first, size_t count) {
        const auto begin = mRecords.begin() + static_cast<ptrdiff_t>(first);
        // The decoder may change the states, so it works on a copy, and a failed window leaves the
        // full list intact for the next one.
        BarStates window(begin, begin + static_cast<ptrdiff_t>(count));
        const auto decoder = MakeDecoder(format);
        std::string text;
        bool isUpsideDown = mReading.isUpsideDown;
        if (!decoder->DecodeStates(text, window, mEncodingTable, isUpsideDown)) return false;
        mReading = {text, format, isUpsideDown};
        mConfidences = decoder->confidences;
        mRecords = std::move(window);
        return true;
    }

    bool FindIntelligentMail() {
        // Its decoder turns the bars by itself, so searching the turned records again would gain
        // nothing.
        if (!(mFormats & BF_USPSINTELLIGENTMAIL) || mReading.isUpsideDown) return false;
        // 68 bars give four windows, starting at 0 to 3.
        for (size_t first = 0; first + kIntelligentMailBars <= mRecords.size(); ++first) {
            if (TryWindow(BF_USPSINTELLIGENTMAIL, first, kIntelligentMailBars)) return true;
        }
        return false;
    }

    bool IsAustralianPostFrame(size_t index) const { return IsPair(mRecords, index, FS_ASCENDER, FS_TRACKER); }

    bool FindLongAustralianPost() {
        constexpr size_t kBars = 67;
        if (!(mFormats & BF_AUSTRALIANPOST)) return false;
        // Stays at the first frame pair. If that is at 3, the window closes with a pair at 68, as
        // 68 + 2 - 3 = 67.
        std::optional<size_t> start;
        for (size_t i = 0; i + 1 < mRecords.size(); ++i) {
            if (!IsAustralianPostFrame(i)) continue;
            if (!start) {
                start = i;
            } else if (i + 2 - *start == kBars && TryWindow(BF_AUSTRALIANPOST, *start, kBars)) {
                return true;
            }
        }
        return false;
    }

    bool FindShortAustralianPost() {
        if (!(mFormats & BF_AUSTRALIANPOST)) return false;
        // The two indices close in on the first and the last frame pair. Without two pairs they
        // meet, the count becomes 2 and no window is tried. Pairs at 2 and 37 give 37 + 2 - 2 = 37
        // bars.
        size_t first = 0, last = mRecords.size() - 2;
        while (first < last && !IsAustralianPostFrame(first)) ++first;
        while (last > first && !IsAustralianPostFrame(last)) --last;
        const size_t count = last + 2 - first;
        const bool isCode = count == kAustralianPostBars[0] || count == kAustralianPostBars[1];
        return isCode && TryWindow(BF_AUSTRALIANPOST, first, count);
    }

    // From the first ascender to the last full bar, with at most one sure bar outside of them.
    bool FindRoyalMail() {
        constexpr int kSureBar = 96, kMostSureBars = 1;
        if (!(mFormats & BF_RM4SCC)) return false;
        int sureBars = 0;
        const auto find = [&](size_t from, int step, FourState state) -> std::optional<size_t> {
            // On the way down, the unsigned index wraps past 0 to a huge value, which ends the
            // loop.
            for (size_t i = from; i < mRecords.size(); i += step) {
                if (mRecords[i].confidence >= kSureBar && ++sureBars > kMostSureBars) return {};
                if (mRecords[i].state == state) return i;
            }
            return {};
        };
        const std::optional<size_t> start = find(0, 1, FS_ASCENDER);
        std::optional<size_t> stop = find(mRecords.size() - 1, -1, FS_FULL);
        if (!start || !stop || *stop <= *start) return false;
        // Looks at stop by reference, so a later call sees it moved. Start 0 and stop 38 have 37
        // bars between them; with the stop at 37 there are 36, nine characters. Moving it can't
        // reach the start, which is an ascender and not a full bar.
        const auto holdsCharacters = [&] { return (*stop - *start - 1) % 4 == 0; };
        // The line of a table beside the stop bar passes for another full bar.
        if (!holdsCharacters() && mRecords[*stop - 1].state == FS_FULL) --*stop;
        if (!holdsCharacters()) return false;
        // A success cuts the records down to the window, but the KIX attempt below needs the full
        // list.
        const BarStates all = mRecords;
        if (!TryWindow(BF_RM4SCC, *start, *stop - *start + 1)) return false;
        // A longer KIX code may hold what passes for a Royal Mail one.
        if (!(mFormats & BF_KIX)) return true;
        // If KIX fails, the window is put back. Reading and confidences still hold the Royal Mail
        // values then, because TryWindow sets them on success alone.
        BarStates window = std::exchange(mRecords, all);
        if (!TryWindow(BF_KIX, 0, all.size())) mRecords = std::move(window);
        return true;
    }

    BarStates& mRecords;
    MultiStateReading& mReading;
    std::vector<int>& mConfidences;
    const uint64_t mFormats;
    const std::string& mEncodingTable;
};

std::string GetEncodingTable(const LVX_BarcodeFormatSpecification* australianPost) {
    return australianPost ? australianPost->australianPostEncodingTable : "C";
}

// Of two texts for one code, the pattern that the task asks for may fit the second alone.
bool IsSecondWanted(const LVX_BarcodeFormatSpecification* specification, const std::string& first,
                    const std::string& second) {
    // Without a pattern the first text stays the preferred one.
    const auto pattern = specification ? specification->GetTextRegex() : nullptr;
    return pattern && !pattern->Matches(first) && pattern->Matches(second);
}

// Without the commas, and the blanks between the parity symbols behind the second one.
std::string WithoutSeparators(const std::string& text) {
    // A blank in the customer field is text and stays: "11,12345678A B,05 17 60 03" becomes
    // "1112345678A B05176003".
    std::string raw;
    int commas = 0;
    for (const char character : text) {
        if (character == ',') {
            ++commas;
        } else if (character != ' ' || commas < 2) {
            raw += character;
        }
    }
    return raw;
}

}  // namespace

void SwapStates(BarStates& records) {
    for (BarStateRecord& record : records) {
        if (record.state == FS_ASCENDER || record.state == FS_DESCENDER) {
            // The sum less one of the two states is the other one, so a second call undoes the
            // first.
            record.state = FS_ASCENDER + FS_DESCENDER - record.state;
        }
    }
}

// Turning by 180 degrees exchanges top and bottom as well as left and right, hence both steps.
void TurnStates(BarStates& records) {
    SwapStates(records);
    std::reverse(records.begin(), records.end());
}

OVRef<matrixcore::Result> LVXFourStateBarcodeDecoder::DecodeStates(BarStates records) {
    constexpr size_t kFewestBars = 10;
    // The minimum also keeps the checks of the first and last two bars inside the list.
    if (!hints || records.size() < kFewestBars) return {};
    MultiStateReading reading;
    bool isMirrored = false;
    if (const auto identified = IdentifyFourStateFormat(records, false)) {
        reading.format = identified->format;
        reading.isUpsideDown = identified->isUpsideDown;
        if (reading.isUpsideDown) TurnStates(records);
        // A code identified by its count and ends does not go on to the window search if it is
        // unwanted or can't be decoded.
        if (!IsWanted(reading.format) || !DecodeIdentified(records, reading, isMirrored)) return {};
    } else {
        const std::string encodingTable = GetEncodingTable(FindSpecification(BF_AUSTRALIANPOST));
        WindowSearch search(records, reading, confidences, hints->formats, encodingTable);
        if (!search.Run()) {
            // The failed search has left the full list in place, so this turns all the bars and
            // not just a window.
            TurnStates(records);
            reading.isUpsideDown = true;
            if (!search.Run()) return {};
        }
    }
    // Any four bars are a character of KIX, which has neither ends nor a check.
    if (reading.format == BF_KIX && RunsOutOfPicture(*codeArea)) return {};
    OVRef<matrixcore::Result> result = BuildFourStateResult(records, reading, isMirrored);
    if (reading.format != BF_KIX) return result;
    OVRef<matrixcore::Result> turned = BuildTurnedKixResult(records, !reading.isUpsideDown, isMirrored);
    if (!turned) return result;
    // The text that fits the pattern becomes the result, and the other one is attached to it.
    if (IsSecondWanted(FindSpecification(BF_KIX), result->text, turned->text)) std::swap(result, turned);
    result->setAttachedObjects({turned});
    return result;
}

bool LVXFourStateBarcodeDecoder::DecodeIdentified(BarStates& records, MultiStateReading& reading, bool& isMirrored) {
    const std::string encodingTable = GetEncodingTable(FindSpecification(BF_AUSTRALIANPOST));
    const int mirrorMode = GetMirrorMode(reading.format);
    const auto decoder = MakeDecoder(reading.format);
    const auto decode = [&] {
        return decoder->DecodeStates(reading.text, records, encodingTable, reading.isUpsideDown);
    };
    // A mirrored picture reverses the order of the bars but leaves ascenders on top, so the states
    // are not swapped.
    if (mirrorMode == MM_MIRROR) std::reverse(records.begin(), records.end());
    bool isRead = decode();
    isMirrored = isRead && mirrorMode == MM_MIRROR;
    // MM_BOTH tries the plain order first and the reversed one after a failure. Other modes have a
    // single attempt.
    if (!isRead && mirrorMode == MM_BOTH) {
        if (reading.format == BF_USPSINTELLIGENTMAIL) {
            // Its decoder has turned the bars already.
            SwapStates(records);
            // A turn followed by a swap leaves the bars merely reversed, so the reading starts as
            // upright again.
            reading.isUpsideDown = false;
        } else {
            std::reverse(records.begin(), records.end());
        }
        isRead = isMirrored = decode();
    }
    if (isRead) confidences = decoder->confidences;
    return isRead;
}

OVRef<matrixcore::Result> LVXFourStateBarcodeDecoder::BuildFourStateResult(const BarStates& records,
                                                                           const MultiStateReading& reading,
                                                                           bool isMirrored) const {
    // The text of the reading keeps its separators; the raw form alone loses them.
    const std::string raw = reading.format == BF_AUSTRALIANPOST ? WithoutSeparators(reading.text) : reading.text;
    const auto result = MakeResult(reading, raw, GetCornersOfArea(reading.isUpsideDown), StatesOf(records), true);
    result->setMirroredSymbol(isMirrored);
    return result;
}

// Nothing tells which way up a KIX code stands.
OVRef<matrixcore::Result> LVXFourStateBarcodeDecoder::BuildTurnedKixResult(BarStates records, bool isUpsideDown,
                                                                           bool isMirrored) const {
    // The records are a copy, so those of the caller keep the direction of the first reading.
    TurnStates(records);
    LVXUKRoyalMailDecoder decoder(BF_KIX);
    MultiStateReading reading{{}, BF_KIX, isUpsideDown};
    if (!decoder.DecodeStates(reading.text, records, {}, reading.isUpsideDown)) return {};
    return BuildFourStateResult(records, reading, isMirrored);
}

}  // namespace orvane::lvx
