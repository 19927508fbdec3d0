/*
 * Reads a blurred MicroPDF417 symbol from a grey image, using measured geometry and the votes of
 * earlier attempts. Run first goes by the pattern data of the code area and, when that decodes
 * nothing and no stop was asked for, tries the symbol widths that the area's proportions allow,
 * upright and then upside down. Both ways lead to ReadPicture, which scans for column boundaries,
 * derives the module width from them and then reads the rows. m_symbol and m_picture carry the
 * state between these steps, so each guess of a width begins by replacing both.
 */
#include <algorithm>

#include "pdf417/micro_decoding.h"
#include "pdf417/pdf417_deblur.h"
#include "pdf417/turned_image.h"

using matrixcore::PDF417DecodeInfo;
using orvane::OVMatrix;
using orvane::OVPoint_;
using orvane::OVRef;
using orvane::lvx::LVX_CodeArea;
using namespace matrixcore::pdf417;

namespace {

// A symbol has one of four widths, each with a least number of rows. Most lines of text are too low for any.
std::vector<float> GuessModuleWidths(const LVX_CodeArea& codeArea) {
    // For an area of 380 by 100 pixels, 38 modules would be 10 pixels each and 11 rows would need
    // 187 pixels, so that width drops out. 55 modules of 6.9 pixels need only 94 and stay, as do
    // 82 and 99.
    constexpr struct { int modules, fewestRows; } kWidths[] = {{38, 11}, {55, 8}, {82, 6}, {99, 4}};
    constexpr float kLeastWidth = 1.5f;      // pixels
    constexpr float kLeastRowHeight = 1.7f;  // modules; printed ones have two
    const orvane::OVQuadEdges& edges = codeArea.GetEdges();
    const float width = (edges[0].GetRealLength() + edges[2].GetRealLength()) / 2;
    const float height = (edges[1].GetRealLength() + edges[3].GetRealLength()) / 2;
    std::vector<float> moduleWidths;
    for (const auto& symbol : kWidths) {
        const float module = width / symbol.modules;
        if (module < kLeastWidth || height < kLeastRowHeight * symbol.fewestRows * module) continue;
        moduleWidths.push_back(module);
    }
    return moduleWidths;
}

SymbolPicture TurnUpsideDown(const SymbolPicture& picture) {
    SymbolPicture turned = picture;
    turned.image = matrixcore::pdf417::TurnUpsideDown(*picture.image);
    const float lastX = static_cast<float>(turned.image->GetCols() - 1);
    const float lastY = static_cast<float>(turned.image->GetRows() - 1);
    for (int i = 0; i < 4; ++i) {
        // Half a turn brings corner 2 to the place of corner 0, so the order still begins at the
        // same corner: in a picture of 100 by 50 pixels, corner 2 at (90, 40) becomes corner 0 at
        // (9, 9).
        const OVPoint_<float>& opposite = picture.corners[(i + 2) % 4];
        turned.corners[i] = {lastX - opposite.x, lastY - opposite.y};
    }
    return turned;
}

// The corners begin at the other end.
void TurnUpsideDown(LVX_CodeArea& codeArea) {
    orvane::OVQuadPoints corners = codeArea.GetVertices();
    std::rotate(corners.begin(), corners.begin() + 2, corners.end());
    codeArea.SetVertices(corners);
    codeArea.SetAngle(codeArea.GetOrientationAngle(360));
}

}  // namespace

void MicroPDF417_Deblur::CollectVotes(const DecodeInfos& infos) {
    PDF417_Deblur::CollectVotes(infos);
    // Set after the shared vote collection, so that nothing it leaves in these two fields counts
    // here.
    m_candidateHint = -1;
    m_symbol.isUpsideDown = false;
    const auto isComponentA = [](const OVRef<PDF417DecodeInfo>& info) { return info->ccA; };
    const size_t count = std::count_if(infos.begin(), infos.end(), isComponentA);
    // More than half of the attempts must have seen a CC-A: two of four aren't enough, three are.
    m_symbol.isComponentA = m_symbol.rows > 0 && 2 * count > infos.size();
}

// The corners of the attempts' symbols: left ones and right ones.
Points MicroPDF417_Deblur::GetPoints(const PDF417DecodeInfo& info, bool isStart) const {
    Points points;
    for (int vertex : {isStart ? 0 : 1, isStart ? 3 : 2}) {
        const OVPoint_<int>& point = info.points[vertex];
        // An x of -1 marks a corner that wasn't found, so the result holds two points, one or
        // none.
        if (point.x != -1) points.emplace_back(static_cast<float>(point.x), static_cast<float>(point.y));
    }
    return points;
}

PDF417_Deblur::Reading MicroPDF417_Deblur::Run(const OVMatrix& greyImage, LVX_CodeArea& codeArea) {
    const Reading reading = ReadByPatterns(greyImage, codeArea);
    return reading.decoded || m_picture.IsStopped() ? reading : ReadByWidth(greyImage, codeArea);
}

PDF417_Deblur::Reading MicroPDF417_Deblur::ReadByPatterns(const OVMatrix& greyImage, const LVX_CodeArea& codeArea) {
    const orvane::lvx::PDF417PatternInfo& patterns = codeArea.pdf417;
    if (m_symbol.codewordWidth < 0) {
        m_symbol.codewordWidth = (patterns.minCodewordWidth + patterns.maxCodewordWidth) / 2;
    }
    const int longSide = std::max(greyImage.GetCols(), greyImage.GetRows());
    const bool hasNoPattern = !patterns.startFound && !patterns.stopFound;
    // Without a start or stop pattern, the codeword width has to be plausible by itself. In a
    // picture of 400 by 300 pixels, one above 200 is refused, which leaves the symbol to
    // ReadByWidth.
    if (hasNoPattern && (m_symbol.codewordWidth < 0 || m_symbol.codewordWidth > longSide / 2)) return {};
    return PreparePicture(greyImage, codeArea) ? ReadPicture() : Reading();
}

// Blur hides the patterns, and with them the width of a codeword and which end comes first.
PDF417_Deblur::Reading MicroPDF417_Deblur::ReadByWidth(const OVMatrix& greyImage, LVX_CodeArea& codeArea) {
    const std::vector<float> moduleWidths = GuessModuleWidths(codeArea);
    if (moduleWidths.empty() || !DrawZone(greyImage, codeArea, nullptr)) return {};
    SymbolPicture upright = m_picture;
    upright.patterns.startFound = upright.patterns.stopFound = true;
    for (const bool isUpsideDown : {false, true}) {
        // The copy is turned once, before the first guess of the second pass. m_picture can't be
        // the source, since ReadAnew overwrites it.
        if (isUpsideDown) upright = TurnUpsideDown(upright);
        for (const float moduleWidth : moduleWidths) {
            upright.patterns.minCodewordWidth = upright.patterns.maxCodewordWidth = kSymbolModules * moduleWidth;
            const Reading reading = ReadAnew(upright);
            if (m_picture.IsStopped()) return {};
            if (!reading.decoded) continue;
            codeArea.pdf417 = upright.patterns;
            if (isUpsideDown) TurnUpsideDown(codeArea);
            return reading;
        }
    }
    return {};
}

// Without what was measured before.
PDF417_Deblur::Reading MicroPDF417_Deblur::ReadAnew(const SymbolPicture& picture) {
    m_picture = picture;
    m_symbol = {};
    m_knownVotes = nullptr;
    if (!EnlargeSmallCodewords()) return {};
    KeepCornersInside();
    return ReadPicture();
}

PDF417_Deblur::Reading MicroPDF417_Deblur::ReadPicture() {
    constexpr size_t kFewestBoundaries = 4;
    // Saved before the scan's count replaces it, since ReadRows takes the earlier one as well.
    const int intervalsBefore = m_symbol.intervals;
    RefineColumnCount(m_symbol, m_picture.patterns,
                      [this](float codewords) { return EstimateMicroIntervals(codewords, m_symbol.isComponentA); });
    const std::vector<int> boundaries = ScanMicroColumnBoundaries(m_symbol, m_picture);
    if (boundaries.size() < kFewestBoundaries) return {};
    m_symbol.intervals = static_cast<int>(boundaries.size()) - 1;
    m_symbol.dataColumns = m_symbol.intervals - kIndicatorColumns;
    return MeasureModules(boundaries) ? ReadRows(boundaries, intervalsBefore) : Reading();
}

// A symbol of three data columns or more has a centre pattern, one of CC-A no left one.
bool MicroPDF417_Deblur::MeasureModules(const std::vector<int>& boundaries) {
    constexpr int kModules[] = {37, 54, 71, 81, 98};  // of 3 to 7 intervals, without the last bar
    const int intervals = m_symbol.intervals;
    // Five intervals fit only a CC-A: three data columns, a centre pattern and a right one. The
    // limits also keep the index into kModules within its five entries.
    if (intervals < 3 || intervals > 7 || (intervals == 5 && !m_symbol.isComponentA)) return false;
    // Four intervals across 270 pixels make 270 / 54 = 5 pixels a module. Boundaries that coincide
    // give 0, which the return value refuses.
    m_symbol.moduleWidth = float(boundaries.back() - boundaries.front()) / kModules[intervals - 3];
    m_symbol.codewordWidth = m_symbol.moduleWidth * kSymbolModules;
    return m_symbol.moduleWidth > 0;
}

PDF417_Deblur::Reading MicroPDF417_Deblur::ReadGrid(const SymbolPicture& picture, const std::vector<int>& boundaries,
                                                    const RowLineGrid& grid) {
    return ReadMicroGridCodewords(m_symbol, picture, MakeRequest(boundaries, grid));
}

PDF417_Deblur::Reading MicroPDF417_Deblur::DecodeMergedCandidates() {
    Reading reading;
    if (!m_decodeInfos || m_symbol.ecLevel < 1 || m_symbol.rows < 1 || m_symbol.dataColumns < 1) return reading;
    const OVRef<VoteMatrix> merged =
        MergeDecodeInfoValues(*m_decodeInfos, m_symbol.rows, m_symbol.dataColumns + kIndicatorColumns);
    MicroPDF417Request request;
    request.rows = m_symbol.rows;
    request.innerColumns = m_symbol.dataColumns;
    request.checkWords = m_symbol.ecLevel;
    // The request only borrows the votes, so `merged` has to live until the decoding returns.
    request.votes = merged.get();
    request.hints = m_hints;
    reading.decoded = DecodeMicroPDF417CodewordCandidates(request, reading.readings.valueVotes, reading.codewords);
    if (!reading.decoded) {
        // A failed decoding still hands on its votes. ReadAnew drops them, as they belong to the
        // geometry they were read with.
        m_knownVotes = reading.readings.valueVotes;
        return reading;
    }
    reading.decoded->setDeblurIntA(m_symbol.rows);
    reading.decoded->setDeblurIntB(m_symbol.dataColumns + kIndicatorColumns);
    return reading;
}
