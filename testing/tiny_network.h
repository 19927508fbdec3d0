#pragma once

#include <unistd.h>

#include <algorithm>
#include <cstdint>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <string>
#include <vector>

#include "platform/imaging/ov_model.h"

namespace orvane::testing {

// A network file of a few steps over one picture, written field by field.
class TinyNetwork {
public:
    using Shape = std::vector<int>;

    // Gives the picture another shape.
    void AddOutput(const std::string& name, const Shape& shape) { AddReshape("image", name, shape); }

    // The same answer for every picture.
    void AddAnswer(const std::string& name, const Shape& shape, const std::vector<float>& answer, int channels) {
        const int count = static_cast<int>(answer.size());
        const std::vector<float> weights(answer.size() * channels, 0);
        AddFloats(name + "_weights", {count, channels, 1, 1}, weights);
        AddFloats(name + "_answer", {count}, answer);
        AddStep({"image"}, name + "_mean", "GlobalAveragePool");
        AddStep({name + "_mean", name + "_weights", name + "_answer"}, name + "_flat", "Conv",
                Field(5, Field(1, "kernel_shape") + Number(8, 1) + Number(8, 1) + Number(20, 7)));
        AddReshape(name + "_flat", name, shape);
    }

    std::string Write(const Shape& input) const {
        const std::string graph =
            mGraph + Field(2, "tiny") + mInitializers + Field(11, Value("image", input)) + mOutputs;
        return Number(1, 7) + Field(7, graph) + Field(8, Field(1, "") + Number(2, 9));
    }

private:
    void AddStep(const std::vector<std::string>& inputs, const std::string& output, const std::string& kind,
                 const std::string& attributes = "") {
        std::string step;
        for (const std::string& input : inputs) step += Field(1, input);
        mGraph += Field(1, step + Field(2, output) + Field(3, output) + Field(4, kind) + attributes);
    }
    void AddReshape(const std::string& input, const std::string& name, const Shape& shape) {
        const std::string shapeName = name + "_shape";
        AddStep({input, shapeName}, name, "Reshape");
        std::string values;
        for (int size : shape) values += Number(size);
        mInitializers += Field(5, Number(1, shape.size()) + Number(2, 7) + Field(7, values) + Field(8, shapeName));
        mOutputs += Field(12, Value(name, shape));
    }
    void AddFloats(const std::string& name, const Shape& shape, const std::vector<float>& values) {
        std::string sizes, bytes(values.size() * sizeof(float), '\0');
        for (int size : shape) sizes += Number(1, size);
        std::memcpy(bytes.data(), values.data(), bytes.size());
        mInitializers += Field(5, sizes + Number(2, 1) + Field(8, name) + Field(9, bytes));
    }

    static std::string Number(uint64_t value) {
        std::string text;
        for (; value > 0x7F; value >>= 7) text += static_cast<char>(value | 0x80);
        return text + static_cast<char>(value);
    }
    static std::string Number(int field, uint64_t value) { return Number(field << 3) + Number(value); }
    static std::string Field(int field, const std::string& bytes) {
        return Number(field << 3 | 2) + Number(bytes.size()) + bytes;
    }
    static std::string Value(const std::string& name, const Shape& shape) {
        std::string sizes;
        for (int size : shape) sizes += Field(1, Number(1, size));
        return Field(1, name) + Field(2, Field(1, Number(1, 1) + Field(2, sizes)));
    }

    std::string mGraph, mInitializers, mOutputs;
};

// Has the library look for models in a folder of its own. Settings keep the models that they have found: take another
// name for each.
class ModelFolder {
public:
    explicit ModelFolder(const std::string& name)
        : mPath(std::filesystem::temp_directory_path() / ("models_" + std::to_string(getpid()) + "_" + name)) {
        std::filesystem::create_directories(mPath);
        OV_ModelSetting::SetModelFolder(mPath);
    }
    ~ModelFolder() {
        OV_ModelSetting::SetModelFolder("");
        std::filesystem::remove_all(mPath);
    }
    ModelFolder(const ModelFolder&) = delete;
    ModelFolder& operator=(const ModelFolder&) = delete;

    void WriteFile(const std::string& name, const std::string& text) const {
        std::ofstream(mPath / name, std::ios::binary) << text;
    }
    OV_ModelSetting* Add(const std::string& name, const std::string& network, const std::string& description) const {
        WriteFile(name + ".onnx", network);
        WriteFile(name + ".json", description);
        OV_ModelSetting* setting = nullptr;
        OV_ModelSetting::SetModels(
            nullptr, nullptr, [&name] { return std::vector{name}; },
            [&setting](const auto& wrappers) {
                setting = wrappers.empty() ? nullptr : wrappers[0]->GetModelSetting();
            });
        return setting;
    }

private:
    const std::filesystem::path mPath;
};

// The output of a head that names one width after the other, a blank frame between them. `certainty` is the lead of the
// named label over the others.
inline std::vector<float> WriteHead(const std::vector<int>& widths, int labels, float certainty, int offset) {
    std::vector<float> frames;
    const auto add = [&](int label) {
        for (int i = 0; i < labels; ++i) frames.push_back(i == label ? certainty : 0);
    };
    for (int i = 0; i < offset; ++i) add(0);
    for (int width : widths) {
        add(width);
        add(0);
    }
    return frames;
}

}  // namespace orvane::testing
