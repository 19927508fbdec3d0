/*
 * Matches a run of elements against five equal modules and reports a guard only when exactly one
 * place fits. The widths and matches go through the decoder's shared working lists, whose earlier
 * contents are lost.
 */
#include "oned/characters/middle_guard.h"

#include "oned/oned_decoder_base.h"
#include "platform/imaging/ink.h"

namespace orvane::lvx {

bool FindOnlyMiddleGuard(OnedFragmentContext& context, int first, int last, OnedPattern& guard) {
    static constexpr int kGuardModules[kMiddleGuardElements] = {1, 1, 1, 1, 1};
    // The mean of both ends' spread is taken from paper and added to ink: with 4 and 6, a space of
    // 30 and a bar of 20 both become 25.
    const int spread = (context.options->relStartSpread + context.options->relStopSpread) / 2;
    std::vector<int>& widths = context.decoder->mWorkingLists.widths;
    widths.clear();
    for (int i = first; i <= last; ++i) {
        const SegmentInfo& element = (*context.elements)[i];
        widths.push_back(element.finerLength + (element.colour == kPaper ? -spread : spread));
    }
    OnedPattern pattern;
    pattern.mWidthTable = kGuardModules;
    pattern.mElementCount = kMiddleGuardElements;
    std::vector<OnedPattern>& matches = context.decoder->mWorkingLists.ends;
    matches.clear();
    LVXIFragmentDecoder::MatchPatternAt(context, {widths.data(), static_cast<int>(widths.size())}, 0, pattern, matches,
                                        2);
    if (matches.size() != 1) return false;
    guard = matches.front();
    // The match counts from the start of `widths`, so `first` turns it back into positions among
    // all elements.
    guard.mFirstElement += first;
    guard.mLastElement += first;
    return true;
}

}  // namespace orvane::lvx
