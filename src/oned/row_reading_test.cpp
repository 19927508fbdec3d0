/*
 * Draws linear symbols, reads their scan rows one at a time and compares the text of each row with
 * the one that was drawn. A reader sets up a decoder on the picture's zone and prepares the rows;
 * reading a row finds its units, makes them the decoder's unit sequence and has the fragment
 * decoder turn that into text. The rows share this one decoder, so its sequence is replaced for
 * each row. One test covers many formats and kinds of print, the other covers add-ons beside their
 * code.
 */
#include <gtest/gtest.h>

#include <cstdio>
#include <random>
#include <string>
#include <vector>

#include "oned/characters/fragment_context.h"
#include "oned/oned_decoder_base.h"
#include "oned/sequence/unit_sequence.h"
#include "settings/format_families.h"
#include "testing/linear_codes.h"
#include "testing/linear_zone.h"
#include "testing/symbol_picture.h"

namespace orvane::lvx {
namespace {

using testing::LinearCode;

// Reads each scan row of a zone alone, as a decoder does before it joins them.
class RowReader {
public:
    // `requested` is what the hints ask for, where that differs from the format being decoded; 0
    // takes the format itself. The zone is declared before the decoder and so exists when the
    // decoder is given its area.
    RowReader(const testing::SymbolPicture& picture, uint64_t format, bool reversed, uint64_t requested = 0)
        : mZone(picture), mDecoder(&mZone.area), mFormat(format) {
        mHints.formats = requested != 0 ? requested : format;
        mDecoder.mHints = &mHints;
        mDecoder.mSource.image = mZone.binary;
        mDecoder.mBarcodeFormat = format;
        mDecoder.mMinQuietZone = 4;
        mDecoder.GetFragmentDecoder(true);
        mDecoder.FillFragmentParams();
        mDecoder.mScanLength = mZone.binary->GetCols();
        mDecoder.PlanScanRows();
        mDecoder.PrepareScanRows(reversed, false);
        mDecoder.UpdateAverageRowSpan(reversed);
        for (const OVRef<LVXOnedRowDecoder>& row : mDecoder.mScanRows) {
            // Whatever the preparation left there, the next character is still to be read from
            // these ends.
            row->mEndStates[0] = row->mEndStates[3] = kUnreadEnd;
        }
    }

    size_t GetRowCount() const { return mDecoder.mScanRows.size(); }
    bool IsInSymbol(size_t rowIndex) const {
        const OVQuadPoints& corners = mZone.area.GetVertices();
        // Turned by 180 degrees, corner 0 lies below corner 2, hence the sorting. Rows on the
        // border are left out: between 10 and 50, rows 11 to 48 count.
        const auto [top, bottom] = std::minmax(corners[0].y, corners[2].y);
        const int row = mDecoder.mScanRows[rowIndex]->mRowNumber;
        return row > top && row < bottom - 1;
    }

    // An empty text means that the row couldn't be read: an end or a character is missing, or the
    // decoding failed. Callers rely on this to tell unread rows from wrong ones.
    std::string Read(size_t rowIndex) {
        LVXOnedRowDecoder& row = *mDecoder.mScanRows[rowIndex];
        row.DecodeRowsFrom(1);
        row.DecodeRowsFrom(2);
        if (row.mStartUnit < 0 || row.mStopUnit < 0) return {};
        if (mFormat == BF_TELEPEN) {
            ReadTelepenCharacters(row);
        } else {
            row.DecodeRunBesideUnit({row.mStartUnit, 1, -1, -1}, true);
        }
        mDecoder.mUnitSequence = row.mUnitList;
        // A gap stands for characters that weren't read, so the row can't give the whole text by
        // itself.
        for (int unit : row.mUnitList) {
            if (mDecoder.mUnits[unit].mKind == OUK_GAP) return {};
        }
        RefreshPatternCharacters(mDecoder);
        if (!mDecoder.mFragmentDecoder->HasStartAndStop(&mDecoder)) return {};
        std::string text, rawText;
        std::vector<int> modules;
        bool flag = false;
        int score = 100, meanScore = 0;
        const bool isRead =
            mDecoder.mFragmentDecoder->DecodeCharacters(&mDecoder, text, rawText, {}, modules, flag, score, meanScore);
        // Set back for the next row, should the decoding have chosen another format.
        mDecoder.mBarcodeFormat = mFormat;
        return isRead ? text : std::string();
    }

    LVXOnedDecoderBase& GetDecoder() { return mDecoder; }

private:
    // Characters are as wide as each other but have six to sixteen elements.
    void ReadTelepenCharacters(LVXOnedRowDecoder& row) {
        const auto widthOf = [&row](int first, int last) {
            return row.mElements[last].finerStart + row.mElements[last].finerLength - row.mElements[first].finerStart;
        };
        // Copies, so that the loop can add units without changing the limits it works between.
        const OnedUnit start = mDecoder.mUnits[row.mStartUnit], stop = mDecoder.mUnits[row.mStopUnit];
        const int characterWidth =
            (widthOf(start.mFirstElement, start.mLastElement) + widthOf(stop.mFirstElement, stop.mLastElement)) / 2;
        for (int first = start.mLastElement + 1; first < stop.mFirstElement;) {
            // Starts with six elements and adds two at a time, a bar and a space, while that
            // brings the width nearer to a character's. If 1000 is expected and six, eight and ten
            // elements measure 700, 980 and 1150, it stays at eight, which is 20 off instead of
            // 150.
            int last = first + 5;
            const auto error = [&](int end) { return std::abs(widthOf(first, end) - characterWidth); };
            while (last + 2 < stop.mFirstElement && error(last + 2) < error(last)) last += 2;
            // The number of elements changes from character to character, so it has to be set
            // before the context is made from these parameters.
            mDecoder.mFragmentParams[0].elementsPerPattern = last - first + 1;
            OnedMatchOptions options = MakeCharacterOptions(row);
            OnedFragmentContext context = MakeFragmentContext(row, mDecoder.mFragmentParams[0], options);
            // A character that would reach into the stop unit, or that matches no pattern, ends
            // the reading. The units inserted before it stay in the row.
            ContinousOnedUnit run;
            if (last >= stop.mFirstElement ||
                !mDecoder.mFragmentDecoder->BuildPatternList(context, false, first, last, run, 1, -1, false)) {
                return;
            }
            row.InsertUnit(&mDecoder, run.mUnitIndices.front());
            first = last + 1;
        }
    }

    testing::LinearZone mZone;
    DecodeHints mHints;
    LVXOnedDecoderBase mDecoder;
    uint64_t mFormat;
};

// Rows without a text are in neither `read` nor `wrong`, so these two can add up to less than
// `rows`.
struct Tally {
    int rows = 0, read = 0, wrong = 0;
};

Tally ReadRows(const LinearCode& code, const testing::Look& look, bool reversed, std::mt19937& random) {
    const testing::DrawnSymbol symbol = testing::DrawSymbol(code.request, 12);
    EXPECT_TRUE(symbol.error.empty()) << code.name << ": " << symbol.error;
    testing::Look turned = look;
    // Turned half round, the symbol meets a reversed row with its start first, just as an upright
    // one meets a forward row.
    if (reversed) turned.degrees += 180;
    RowReader reader(testing::MakePicture(symbol, turned, random), code.format, reversed, code.requested);
    Tally tally;
    for (size_t row = 0; row < reader.GetRowCount(); ++row) {
        if (!reader.IsInSymbol(row)) continue;
        const std::string text = reader.Read(row);
        ++tally.rows;
        if (text == code.text) ++tally.read;
        if (!text.empty() && text != code.text) {
            ++tally.wrong;
            std::printf("%s: \"%s\"\n", code.name, text.c_str());
        }
    }
    return tally;
}

struct Print {
    const char* name;
    double modulePixels, blurModules, noiseSigma;
};

TEST(RowReading, SingleRowsGiveTheText) {
    // One generator is handed on through all cases, so adding or moving a case can change the
    // pictures of those after it.
    std::mt19937 random(testing::TestSeed(1));
    for (const Print& print : std::vector<Print>{{"clear", 2, 0, 0},
                                                 {"clear, odd size", 3, 0, 0},
                                                 {"blurred", 2, 0.4, 6},
                                                 {"blurred, large", 4.5, 0.4, 6}}) {
        for (const LinearCode& code : testing::GetLinearCodes()) {
            for (bool reversed : {false, true}) {
                testing::Look look;
                look.modulePixels = print.modulePixels;
                look.blurModules = print.blurModules;
                look.noiseSigma = print.noiseSigma;
                const Tally tally = ReadRows(code, look, reversed, random);
                EXPECT_EQ(tally.wrong, 0) << code.name << ", " << print.name << (reversed ? ", reversed" : "");
                // Some rows may stay unread, at most two of ten, but a wrong text isn't accepted
                // from a single one.
                EXPECT_GE(tally.read, 0.8 * tally.rows) << code.name << ", " << print.name;
                // Without any rows both checks above would hold, so there have to be enough of
                // them.
                EXPECT_GT(tally.rows, 4);
            }
        }
    }
}

TEST(RowReading, AddOnsStandBesideTheirCode) {
    for (const char* text : {"12", "07", "52495"}) {
        std::mt19937 random(1);
        testing::Look look;
        look.modulePixels = 3;
        const std::string data = std::string("590123412345+") + text;
        const testing::SymbolPicture picture =
            testing::MakePicture(testing::DrawSymbol({"13", data, {"--guarddescent=0"}}), look, random);
        RowReader reader(picture, kAddOnFormats, false);
        LVXOnedDecoderBase& decoder = reader.GetDecoder();
        // Begins 98 modules of three pixels, 294 pixels, to the right of the left corner. An
        // EAN-13 code is 95 modules wide, so its own bars stay out of the range.
        decoder.mAddOnRange = {static_cast<int>(picture.corners[0].x) + 98 * 3, picture.image.cols - 1};
        // The constructor prepared the rows before the range was set; they are prepared again to
        // be limited to it.
        decoder.PrepareScanRows(false, false);
        int read = 0;
        for (size_t row = 0; row < reader.GetRowCount(); ++row) {
            const std::string found = reader.Read(row);
            // Unread rows are tolerated, a wrong text isn't.
            if (!found.empty()) {
                EXPECT_EQ(found, text);
            }
            if (found == text) ++read;
        }
        EXPECT_GT(read, 4) << text;
    }
}

}  // namespace
}  // namespace orvane::lvx
