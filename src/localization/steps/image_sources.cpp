/*
 * Records which colour, grey and transformed grey images a decode section holds for a zone, and
 * later picks one of them for reading. RegisterAreaImageSources walks the section's node tree and
 * files the images in decoder.imageSourceSets, one set for the working scale and one for full
 * scale. The getters only search these sets, so they find nothing until a zone has been registered
 * or the sets were filled elsewhere. They return each image with its transform from the region,
 * since zones are kept in region coordinates.
 */
#include "localization/steps/image_sources.h"

#include <algorithm>
#include <tuple>

#include "pipeline/code_area_transform.h"
#include "platform/imaging/sections/section_processor.h"
#include "platform/imaging/steps/image_steps.h"

namespace orvane::lvx {
namespace {

// The values index decoder.imageSourceSets.
enum Scale { kWorkingScale = 0, kFullScale = 1 };

// Lets two conversion settings be compared by content, so separate setting objects with the same
// channel and weights count as equal.
auto ValuesOf(const OV_ColourConversionModeSetting& mode) {
    return std::tuple(mode.GetColourConversionMode(), mode.GetReferChannel(), mode.GetRedChannelWeight(),
                      mode.GetGreenChannelWeight(), mode.GetBlueChannelWeight());
}

// Null when the receiver's own image must not be noted.
GrayscaleImageEntry* FindOrAddEntry(std::vector<GrayscaleImageEntry>& entries, const OVRef<DW_GrayscaleImage>& image) {
    // An entry matches if it holds the same image or one made with equal conversion settings,
    // which keeps one entry per kind of conversion.
    const auto found = std::find_if(entries.begin(), entries.end(), [&image](const GrayscaleImageEntry& entry) {
        return entry.grayscaleImage && (entry.grayscaleImage == image ||
                                        ValuesOf(*entry.grayscaleImage->GetMode()) == ValuesOf(*image->GetMode()));
    });
    if (found != entries.end()) return &*found;
    // Checked after the search, so a user's image can still lead to an existing entry but never
    // creates one.
    if (image->IsUserData()) return nullptr;
    // The pointer leads into the vector and holds only until the next insertion, so it has to be
    // used before another lookup.
    return &entries.emplace_back(GrayscaleImageEntry{image, {}});
}

void AddTransformedImages(GrayscaleImageEntry& entry, const ParameterNodeBase& greyNode, LVX_CodeArea& area) {
    for (ParameterNodeBase* node : greyNode.GetChildNodes()) {
        auto* transformedNode = dynamic_cast<PN_TransformedGrayscaleImage*>(node);
        const auto image = transformedNode ? transformedNode->GetData(&area, nullptr, false) : nullptr;
        if (!image || image->IsUserData()) continue;
        std::vector<OVRef<DW_TransformedGrayscaleImage>>& images = entry.transformedImages;
        // Several zones can register the same wrapper, so it is added only once.
        if (std::find(images.begin(), images.end(), image) == images.end()) images.push_back(image);
    }
}

}  // namespace

// Follows the first colour node to its first child, the scaled image, and from there to the grey
// nodes and their transformed images. Deblurred areas are left out, and a missing link in this
// chain ends the call with nothing noted.
void RegisterAreaImageSources(LVX_CodeAreaDecoder& decoder, LVX_CodeArea& area) {
    if (area.deblurredArea || !decoder.nextSectionProcessor || !decoder.nextSectionProcessor->GetTree()) return;
    const auto& colourNodes = decoder.nextSectionProcessor->GetTree()->GetNodesFromMap(IRUT_COLOUR_IMAGE);
    if (colourNodes.empty() || colourNodes.front()->GetChildNodes().empty()) return;
    auto* scaledNode = dynamic_cast<PN_ColourImageAfterScaling*>(colourNodes.front()->GetChildNodes().front());
    if (!scaledNode) return;

    Scale scale = kWorkingScale;
    const OVRef<DW_ColourImageAfterScaling> scaled = scaledNode->GetData(&area, nullptr, false);
    const OVRef<DW_ColourImageAfterScaling>& working = decoder.imageSourceSets[kWorkingScale].scaledColourImage;
    // A scale factor that differs from the working one marks the full-scale set: with 0.5 for
    // working and 1.0 here, the grey images go there. If either image is missing they go to the
    // working set.
    if (scaled && !scaled->IsUserData() && working && scaled->GetScaleFactor() != working->GetScaleFactor()) {
        scale = kFullScale;
        OVRef<DW_ColourImageAfterScaling>& full = decoder.imageSourceSets[kFullScale].scaledColourImage;
        // The first full-scale image noted stays.
        if (!full) full = scaled;
    }
    for (ParameterNodeBase* node : scaledNode->GetChildNodes()) {
        auto* greyNode = dynamic_cast<PN_GrayscaleImage*>(node);
        const auto grey = greyNode ? greyNode->GetData(&area, nullptr, false) : nullptr;
        if (!grey) continue;
        if (auto* entry = FindOrAddEntry(decoder.imageSourceSets[scale].grayscaleEntries, grey)) {
            AddTransformedImages(*entry, *greyNode, area);
        }
    }
}

ImageOfRegion GetGreyscaleImage(const LVX_CodeAreaDecoder& decoder) {
    for (Scale scale : {kFullScale, kWorkingScale}) {
        for (const GrayscaleImageEntry& entry : decoder.imageSourceSets[scale].grayscaleEntries) {
            const auto processor = entry.grayscaleImage ? entry.grayscaleImage->GetData(false) : nullptr;
            // Passing true has the image computed if needed, and the first entry with a processor
            // ends the search.
            if (processor) return {processor->GetEntityData(true), processor->GetTransformMatFromSection()};
        }
    }
    return {};
}

void GetGrayscaleImageForArea(const LVX_CodeAreaDecoder& decoder, const LocalizedBarcodeObject& object,
                              OVRef<LVX_CodeArea>& areaInImage, OVRef<OVMatrix>& image, OVRef<OVMatrix>& transform) {
    const ImageOfRegion found = GetGreyscaleImage(decoder);
    if (found.image) {
        image = found.image;
        transform = found.transform;
    }
    // With no image found, image and transform keep what the caller passed in. If that leaves no
    // transform, or the mapping fails, the result is a copy of the zone in its own coordinates.
    areaInImage = transform ? TransformCodeAreaToImage(object, transform.get()) : nullptr;
    if (!areaInImage) areaInImage = static_cast<const LVX_CodeArea&>(object).Clone();
}

ImageOfRegion GetUnscaledTransformedGrayImage(const LVX_CodeAreaDecoder& decoder) {
    const auto isUnscaled = [](const ImageSourceSet& images) {
        return images.scaledColourImage && images.scaledColourImage->GetScaleFactor() == 1.0;
    };
    const auto images = std::find_if(decoder.imageSourceSets.begin(), decoder.imageSourceSets.end(), isUnscaled);
    if (images == decoder.imageSourceSets.end() || images->grayscaleEntries.empty()) return {};
    // Only the first grey entry of the unscaled set is searched, for the transformation mode that
    // the decoder currently uses.
    for (const OVRef<DW_TransformedGrayscaleImage>& wrapper : images->grayscaleEntries.front().transformedImages) {
        if (wrapper->GetMode()->GetMode() != decoder.grayscaleTransformationMode) continue;
        if (const auto processor = wrapper->GetData(false)) {
            // Passing false takes the image as it stands, unlike GetGreyscaleImage, which has it
            // computed.
            return {processor->GetEntityData(false), processor->GetTransformMatFromSection()};
        }
    }
    return {};
}

}  // namespace orvane::lvx
