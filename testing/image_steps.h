#pragma once

#include "platform/imaging/steps/image_steps.h"
#include "platform/imaging/steps/parameter_tree.h"

namespace orvane::testing {

// The steps from a grey picture to the lines in it, as they are without settings of their own.
inline PN_LineSegments* PushStepsToLines(OVParameterTree& tree, PN_TransformedGrayscaleImage* grey) {
    const OV_BinarizationModeSetting binarization;
    auto* enhanced = PushNode<PN_EnhancedGrayscaleImage>(tree, grey, OV_GrayscaleEnhancementModeSetting());
    auto* binary = PushNode<PN_BinaryImage>(tree, enhanced, binarization, 1);
    auto* texture = PushNode<PN_TextureDetectionResult>(tree, binary);
    auto* untextured = PushNode<PN_TextureRemovedGrayscaleImage>(tree, texture);
    auto* untexturedBinary = PushNode<PN_TextureRemovedBinaryImage>(tree, untextured, binarization);
    auto* contours = PushNode<PN_Contours>(tree, untexturedBinary, 1);
    auto* textRemoved = PushNode<PN_TextRemovedBinaryImage>(tree, contours);
    auto* shortLines = PushNode<PN_ShortLineSegments>(tree, textRemoved, OV_ShortlineDetectionSetting(0), 1);
    return PushNode<PN_LineSegments>(tree, shortLines, OV_LineAssemblySetting(0), 1);
}

}  // namespace orvane::testing
