/*
 * Reads a blurred PDF417 symbol in two stages: votes from earlier attempts give a likely size,
 * then measurements in a normalized grey picture correct it and yield the codewords. CollectVotes
 * and SetDecodeInfos therefore come before Run, though a seen pattern lets Run start without them.
 * Run draws and enlarges the picture, scans the column boundaries and passes them to ReadRows,
 * which tries the merged votes if the size has changed and, if they don't decode, lays a grid of
 * row lines. The steps share m_symbol and m_picture, so their order matters, and a Reading without
 * a decoded result means failure.
 */
#include "pdf417/pdf417_deblur.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <map>
#include <utility>

#include "pdf417/deblur/row_lines.h"
#include "platform/imaging/ov_transform.h"

using matrixcore::PDF417DecodeInfo;
using orvane::MakeOVRefOfObject;
using orvane::OVMatrix;
using orvane::OVPoint_;
using orvane::OVQuadPoints;
using orvane::OVRef;
using orvane::OVTransform;
using orvane::lvx::LVX_CodeArea;
using namespace matrixcore::pdf417;

namespace {

template <class Key>
Key FindWinner(const std::map<Key, int>& votes) {  // -1 without votes, the smallest of equal ones
    // max_element keeps the first of equal counts and the map runs upward by key, so {10: 1, 12:
    // 1} gives 10.
    const auto best =
        std::max_element(votes.begin(), votes.end(), [](const auto& a, const auto& b) { return a.second < b.second; });
    return best == votes.end() ? Key(-1) : best->first;
}

bool IsSet(const OVPoint_<int>& point) { return point.x != -1; }

// A voted count below this, the -1 of no votes included, doesn't count as known: ReadRows then
// measures the rows in the picture.
constexpr int kLeastRows = 3;

}  // namespace

// The votes for rows and columns stay in m_symbol and add up over repeated calls, while those for
// level, width and direction are counted afresh. Values outside the ranges tested here cast no
// vote.
float PDF417_Deblur::CollectVotes(const DecodeInfos& infos) {
    std::map<int, int> levelVotes, upsideDownVotes;
    std::map<float, int> widthVotes;
    float bestScore = 0;
    int hint = 0;
    for (const OVRef<PDF417DecodeInfo>& info : infos) {
        if (info->rowCount > 0) ++m_symbol.rowVotes[info->rowCount];
        if (info->columnCount > 0) ++m_symbol.columnVotes[info->columnCount];
        if (info->ecLevel >= 0) ++levelVotes[info->ecLevel];
        // The width itself is the key, so 51 and 51.5 don't support each other.
        if (info->codewordWidth > 0) ++widthVotes[info->codewordWidth];
        ++upsideDownVotes[info->upsideDown];
        // The bits gather over the attempts: one with side 1 and another with side 2 make 3, which
        // stands for both indicators.
        m_symbol.indicatorSides |= info->sides & 3;
        bestScore = std::max(bestScore, info->score);
        hint += std::max(info->candidateHint, 0);
    }
    // This is the sum of the positive hints. When there are none, the former hint stays.
    if (hint > 0) m_candidateHint = hint;
    m_symbol.rows = FindWinner(m_symbol.rowVotes);
    m_symbol.ecLevel = FindWinner(levelVotes);
    m_symbol.dataColumns = FindWinner(m_symbol.columnVotes);
    // Five data columns make seven intervals with both indicators and six otherwise. Without
    // column votes the -1 gives 0, or 1 if both sides were seen.
    m_symbol.intervals = m_symbol.dataColumns + (m_symbol.indicatorSides == 3 ? kIndicatorColumns : 1);
    if (!widthVotes.empty()) m_symbol.codewordWidth = FindWinner(widthVotes);
    // A tie goes to upright, because FindWinner prefers the smaller key.
    if (m_symbol.rows > 0) m_symbol.isUpsideDown = FindWinner(upsideDownVotes) == 1;
    return bestScore;
}

// Puts the top point before the bottom one and leaves out what isn't set, so the list holds none,
// one or two points. PreparePicture relies on this order when it makes corners of them.
Points PDF417_Deblur::GetPoints(const PDF417DecodeInfo& info, bool isStart) const {
    Points points;
    for (int vertex :
         {isStart ? PV_START_INNER_TOP : PV_STOP_INNER_TOP, isStart ? PV_START_INNER_BOTTOM : PV_STOP_INNER_BOTTOM}) {
        const OVPoint_<int>& point = info.points[vertex];
        if (IsSet(point)) points.emplace_back(static_cast<float>(point.x), static_cast<float>(point.y));
    }
    return points;
}

bool PDF417_Deblur::DrawZone(const OVMatrix& greyImage, const LVX_CodeArea& codeArea, orvane::lvx::PointLists* lists) {
    float corners[8];
    m_picture.image = MakeOVRefOfObject<OVMatrix>();
    if (!GetNormalizedCodeAreaImage(greyImage, codeArea, m_picture.image.get(), corners, lists)) return false;
    for (int i = 0; i < 4; ++i) m_picture.corners[i] = {corners[2 * i], corners[2 * i + 1]};
    m_picture.context = m_contourImage;
    // This is a copy: the widths in it are scaled with the picture, while those of the code area
    // must stay in pixels of the original image.
    m_picture.patterns = codeArea.pdf417;
    return true;
}

// Answers false just for a failed scaling. A picture that needs no enlargement, or whose widths
// aren't known, is kept as it is with a factor of 1.
bool PDF417_Deblur::EnlargeSmallCodewords() {
    constexpr float kLargeCodewords = 240, kWideSymbol = 1000;  // both widths together; pixels
    constexpr int kMostEnlargement = 3;
    m_enlargement = 1;
    float &w1 = m_picture.patterns.minCodewordWidth, &w2 = m_picture.patterns.maxCodewordWidth;
    const bool areSmall = w1 > 0 && w2 > 0 && w1 + w2 < kLargeCodewords;
    if (!areSmall || m_picture.GetWidth() > kWideSymbol) return true;

    // Widths of 51 and 51 give 240 / 102 + 1 = 3.35, so 3; widths of 85 and 85 give 2.41, so 2.
    // The sum is below 240 here, which makes the factor at least 2.
    m_enlargement = std::min(static_cast<int>(kLargeCodewords / (w1 + w2) + 1), kMostEnlargement);
    const auto enlarged = MakeOVRefOfObject<OVMatrix>();
    if (!OVTransform::Scale(*m_picture.image, *enlarged, m_enlargement, m_enlargement, OVTransform::kLinear)) {
        return false;
    }
    m_picture.image = enlarged;
    // Everything measured in pixels has to grow with the image, or the scan would look for
    // codewords of the old size. A negative width, which means unknown, stays negative.
    w1 *= m_enlargement;
    w2 *= m_enlargement;
    m_symbol.codewordWidth *= m_enlargement;
    for (OVPoint_<float>& corner : m_picture.corners) {
        corner = {corner.x * m_enlargement, corner.y * m_enlargement};
    }
    return true;
}

// The last valid coordinate is one less than the size: in a picture 300 pixels wide, x = 300
// becomes 299. The image must not be empty, because std::clamp needs a lower bound that isn't
// above the upper one.
void PDF417_Deblur::KeepCornersInside() {
    const float lastX = static_cast<float>(m_picture.image->GetCols() - 1);
    const float lastY = static_cast<float>(m_picture.image->GetRows() - 1);
    for (OVPoint_<float>& corner : m_picture.corners) {
        corner = {std::clamp(corner.x, 0.0f, lastX), std::clamp(corner.y, 0.0f, lastY)};
    }
}

bool PDF417_Deblur::PreparePicture(const OVMatrix& greyImage, const LVX_CodeArea& codeArea) {
    orvane::lvx::PointLists lists;
    // Without attempts both lists stay empty. GetPoints is virtual, so a derived class decides
    // which points count as the ends of its rows.
    if (m_decodeInfos) {
        for (const OVRef<PDF417DecodeInfo>& info : *m_decodeInfos) {
            for (const OVPoint_<float>& point : GetPoints(*info, true)) lists.first.push_back(point);
            for (const OVPoint_<float>& point : GetPoints(*info, false)) lists.second.push_back(point);
        }
    }
    if (!DrawZone(greyImage, codeArea, &lists) || !EnlargeSmallCodewords()) return false;
    // DrawZone works before the enlargement, so the points must follow by the same factor before
    // they are compared with anything in the picture.
    for (Points* points : {&lists.first, &lists.second}) {
        for (OVPoint_<float>& point : *points) point = {point.x * m_enlargement, point.y * m_enlargement};
    }
    ComputePatternMedians(m_symbol, lists.first, lists.second);

    // Without patterns the zone may lie badly: earlier attempts know better.
    const Points& left = lists.first.empty() ? lists.second : lists.first;
    const Points& right = lists.second.empty() ? lists.first : lists.second;
    if (m_picture.HasNoPattern() && left.size() >= 2 && right.size() >= 2) {
        // The corners run clockwise from the upper left, hence the top points first and then the
        // bottom ones from right to left.
        m_picture.corners = {left[0], right[0], right[1], left[1]};
    }
    KeepCornersInside();
    return !m_picture.IsStopped();
}

PDF417_Deblur::Reading PDF417_Deblur::Run(const OVMatrix& greyImage, LVX_CodeArea& codeArea) {
    constexpr size_t kFewestBoundaries = 4, kMostBoundaries = 35;
    const bool hasNoPattern = !codeArea.pdf417.startFound && !codeArea.pdf417.stopFound;
    // With neither a pattern nor a voted width there is no scale by which to look for columns.
    if (hasNoPattern && m_symbol.codewordWidth < 0) return {};
    // Kept because the scan overwrites the count below, and ReadRows must know whether it has
    // changed.
    const int intervalsBefore = m_symbol.intervals;
    if (!PreparePicture(greyImage, codeArea)) return {};
    // Rounds to the nearest whole number of codewords: 5.6 becomes 6.
    RefineColumnCount(m_symbol, m_picture.patterns, [](float codewords) { return static_cast<int>(codewords + 0.5f); });
    const std::vector<int> boundaries = ScanColumnBoundaries(m_symbol, m_picture);
    // Four boundaries enclose three intervals, one data column between two indicators. The upper
    // limit of 34 intervals leaves a little room above the 30 data columns and two indicators of
    // the largest symbol.
    if (boundaries.size() < kFewestBoundaries || boundaries.size() > kMostBoundaries) return {};
    m_symbol.intervals = static_cast<int>(boundaries.size()) - 1;
    const bool hasBothIndicators = m_picture.HasBothPatterns() || m_symbol.indicatorSides == 3;
    // A pattern that wasn't seen may be there all the same, and count for one more interval than the indicators.
    const bool hasUnseenPattern = m_symbol.dataColumns >= 1 && m_symbol.intervals - m_symbol.dataColumns == 3;
    if (hasBothIndicators || !hasUnseenPattern) {
        m_symbol.dataColumns = m_symbol.intervals - (hasBothIndicators ? kIndicatorColumns : 1);
    }
    // Boundaries at 10 and 367 with seven intervals give codewords of 51 pixels and, at 17 modules
    // each, modules of 3.
    m_symbol.codewordWidth = float(boundaries.back() - boundaries.front()) / m_symbol.intervals;
    m_symbol.moduleWidth = m_symbol.codewordWidth / kSymbolModules;

    // Must be asked before ReadRows, which fills in the number of rows itself.
    const bool isCounted = m_symbol.rows >= kLeastRows;
    const Reading reading = ReadRows(boundaries, intervalsBefore);
    // Exactly one pattern was seen here, so one side of the zone is still open and the decoded
    // columns can tell where it ends.
    if (reading.decoded && !m_picture.HasBothPatterns() && !m_picture.HasNoPattern()) {
        codeArea.imageWidth = greyImage.GetCols();
        codeArea.imageHeight = greyImage.GetRows();
        TightenZone(codeArea, boundaries, isCounted, reading.bottomY);
    }
    return reading;
}

PDF417_Deblur::Reading PDF417_Deblur::ReadRows(const std::vector<int>& boundaries, int intervalsBefore) {
    constexpr int kMargin = 5;
    if (m_symbol.rows < kLeastRows) {
        // The margin is given in pixels of the original image and grows with the picture.
        const RowLineGrid grid = EstimateRowLines(m_picture, boundaries, kMargin * m_enlargement, m_enlargement > 1);
        if (grid.GetLineCount() == 0) return {};
        // Lines enclose the rows, so 13 lines make 12 rows.
        m_symbol.rows = grid.GetLineCount() - 1;
        return ReadGrid(m_picture, boundaries, grid);
    }

    const int rowsBefore = m_symbol.rows;
    const RowCountChoice choice = ChooseRowCount(m_symbol, m_picture, boundaries);
    if (choice.rows < 1) return {};
    m_symbol.rows = choice.rows;
    // Another size lets other attempts take part in the merge, which may decode without measuring
    // a single element. If it fails, its votes remain in m_knownVotes and go into the grid reading
    // below.
    if (m_symbol.rows != rowsBefore || m_symbol.intervals != intervalsBefore) {
        Reading merged = DecodeMergedCandidates();
        if (merged.decoded || m_picture.IsStopped()) return merged;
    }
    const RowLineGrid grid = BuildRowLineGrid(m_picture, boundaries, choice);
    return grid.GetLineCount() > 0 ? ReadGrid(m_picture, boundaries, grid) : Reading();
}

// The votes are passed as a bare pointer, so m_knownVotes must not be replaced while a request is
// in use.
GridReadingRequest PDF417_Deblur::MakeRequest(const std::vector<int>& boundaries, const RowLineGrid& grid) const {
    return {boundaries, grid, m_hints, m_candidateHint, m_knownVotes.get()};
}

PDF417_Deblur::Reading PDF417_Deblur::ReadGrid(const SymbolPicture& picture, const std::vector<int>& boundaries,
                                               const RowLineGrid& grid) {
    return ReadGridCodewords(m_symbol, picture, MakeRequest(boundaries, grid));
}

// Needs the attempts and a complete size, and gives an empty reading otherwise. It doesn't touch
// the picture, so it can run without Run before it.
PDF417_Deblur::Reading PDF417_Deblur::DecodeMergedCandidates() {
    Reading reading;
    if (!m_decodeInfos || m_symbol.ecLevel < 0 || m_symbol.rows < 1 || m_symbol.dataColumns < 1) return reading;
    const int columns = m_symbol.dataColumns + kIndicatorColumns;
    const OVRef<VoteMatrix> merged = MergeDecodeInfoValues(*m_decodeInfos, m_symbol.rows, columns);
    CandidateRequest request;
    request.rows = m_symbol.rows;
    request.dataColumns = m_symbol.dataColumns;
    request.ecLevel = m_symbol.ecLevel;
    request.hints = m_hints;
    request.candidateHint = m_candidateHint;
    // The request borrows the matrix, and `merged` keeps it alive until the decoding is over.
    request.votes = merged.get();
    reading.decoded = DecodeCodewordCandidates(request, reading.readings, reading.codewords);
    if (!reading.decoded) {
        // What was gathered isn't lost: MakeRequest hands these votes to the next grid reading.
        m_knownVotes = reading.readings.valueVotes;
        return reading;
    }
    reading.decoded->setDeblurScore(static_cast<float>(reading.decoded->getDeblurRawScoreRounded()));
    reading.decoded->setDeblurIntA(m_symbol.rows);
    reading.decoded->setDeblurIntB(columns);
    return reading;
}

// Moves the side where no pattern was seen to one codeword beyond the outermost boundary, and the
// lower edge to where the rows end. Both are found in the picture and carried back to the image by
// the transform from the picture's corners to the zone.
void PDF417_Deblur::TightenZone(LVX_CodeArea& codeArea, const std::vector<int>& boundaries, bool isCounted,
                                int bottomY) const {
    constexpr int kMarginOfUncounted = 10;  // pixels of the picture: its border may have been taken for the symbol's
    const auto& corners = m_picture.corners;
    const OVQuadPoints& vertices = codeArea.GetVertices();
    std::array<OVPoint_<float>, 4> zone;
    // The zone is copied before any vertex moves, so the transform stays valid for the lower edge
    // as well.
    for (int i = 0; i < 4; ++i) zone[i].Set(vertices[i].x, vertices[i].y);
    const OVRef<OVMatrix> toZone = OVTransform::GetPerspectiveTransform(corners, zone);

    const int spacing = (boundaries.back() - boundaries.front()) / m_symbol.intervals;
    const bool isLeftOpen = !m_picture.patterns.startFound;
    // Boundaries from 100 to 457 with seven intervals have a spacing of 51: an open left side goes
    // to 49, an open right side to 508.
    const int x = isLeftOpen ? boundaries.front() - spacing : boundaries.back() + spacing;
    OVQuadPoints tight;
    for (int i = 0; i < 4; ++i) {
        const bool isLeft = i == 0 || i == 3;
        // The two corners on the open side take x, the other two keep their own.
        tight[i].Set(isLeft == isLeftOpen ? x : static_cast<int>(corners[i].x), static_cast<int>(corners[i].y));
    }
    tight = OVTransform::CalOperatePts(tight, toZone.get());
    const int upper = isLeftOpen ? 0 : 1, lower = isLeftOpen ? 3 : 2;
    // Both corners must move inward, so this step can narrow the zone but not widen it.
    const bool isInside = isLeftOpen ? tight[0].x > vertices[0].x && tight[3].x > vertices[3].x
                                     : tight[1].x < vertices[1].x && tight[2].x < vertices[2].x;
    const bool isInPicture = x >= kMarginOfUncounted && x < m_picture.image->GetCols() - kMarginOfUncounted;
    // A row count from earlier attempts is enough support; without one, x must also keep clear of
    // the picture's border.
    if (isInside && (isCounted || isInPicture)) {
        OVQuadPoints moved = vertices;
        moved[upper] = tight[upper];
        moved[lower] = tight[lower];
        codeArea.SetVertices(moved);
    }
    if (bottomY < 1) return;

    OVPoint_<int> bottom(static_cast<int>((corners[2].x + corners[3].x) / 2), bottomY);
    // The source is passed as a temporary copy because `bottom` also receives the result.
    OVTransform::OVPerspectiveTransform(OVPoint_<int>(bottom), bottom, toZone.get());
    codeArea.GetEdges()[2].TranslateToPoint(bottom, orvane::LSPA_MIDDLE);
    codeArea.InitQuad();
}

namespace matrixcore::pdf417 {

OVRef<VoteMatrix> MergeDecodeInfoValues(const PDF417_Deblur::DecodeInfos& infos, int rows, int columns) {
    const auto merged = MakeOVRefOfObject<VoteMatrix>(rows, columns);
    for (const OVRef<PDF417DecodeInfo>& info : infos) {
        // For 7 columns, attempts that counted 5 or 6 take part: the second may have taken one
        // indicator for data. The row count must match exactly, or values would land in the wrong
        // rows.
        const bool hasSize = info->columnCount == columns - kIndicatorColumns || info->columnCount == columns - 1;
        if (!hasSize || info->rowCount != rows || !info->valueVotes) continue;
        const ValueVotes& votes = *info->valueVotes;
        const ReadPositions* positions = info->readPositions.get();
        // The matrix of an attempt may differ in size from the merged one, so the smaller bounds
        // both loops.
        for (int row = 0; row < std::min(rows, votes.rows); ++row) {
            for (int column = 0; column < std::min(columns, votes.columns); ++column) {
                BarcodeValue& cell = merged->Row(row)[column];
                const std::vector<RankedValue>& values = votes.Row(row)[column];
                for (size_t i = 0; i < values.size(); ++i) {
                    BarcodeValue::Votes& vote = cell.votes[values[i].value];
                    // Votes for the same value add up, 3 and 2 making 5, while the symbol is that
                    // of the latest attempt.
                    vote = {vote.count + values[i].votes, values[i].symbol};
                    // Positions run parallel to the values by index, but there may be fewer of
                    // them. A value without one keeps the position an earlier attempt gave it.
                    const bool hasPositions = positions && row < positions->rows && column < positions->columns &&
                                              i < positions->Row(row)[column].size();
                    if (hasPositions) cell.positions[values[i].value] = positions->Row(row)[column][i];
                }
            }
        }
    }
    return merged;
}

}  // namespace matrixcore::pdf417
