/*
 * Runs the orvane-read program as a child process on pictures drawn in memory and checks its exit
 * code, its output lines and its messages. A QR code with known corners is drawn, turned and
 * packed into several file formats, and these go to the program through temporary files. The
 * checks expect exit code 0 when codes were read, 1 when nothing was found without an error, and 2
 * for an error. The program and its libraries must lie in the folder of the test binary, and one
 * test makes a folder of its own there.
 */
#include <gtest/gtest.h>
#include <json/json.h>

#include <algorithm>
#include <filesystem>
#include <fstream>
#include <sstream>
#include <string>
#include <vector>

#include "platform/imaging/ov_matrix_cv.h"
#include "testing/image_file_samples.h"
#include "testing/program_run.h"
#include "testing/symbol_picture.h"

namespace orvane::host {
namespace {

namespace fs = std::filesystem;
using testing::Corners;
using testing::ProgramOutput;
using testing::TemporaryFile;

// The link leads to the running test binary, so the working directory doesn't matter.
fs::path GetProgramFolder() { return fs::read_symlink("/proc/self/exe").parent_path(); }

ProgramOutput Read(const std::vector<std::string>& words) {
    return testing::RunProgram((GetProgramFolder() / "orvane-read").string(), words);
}

// A newline at the end opens no further line: "a\nb\n" gives two lines and "" gives none. The
// tests count lines by this.
std::vector<std::string> SplitLines(const std::string& text) {
    std::vector<std::string> lines;
    std::istringstream stream(text);
    for (std::string line; std::getline(stream, line);) lines.push_back(line);
    return lines;
}

// A QR code far from the middle, so that no turned or mirrored place passes for another.
constexpr const char* kText = "one symbol";
// Also the tolerance for corners: they may be off by one module at the utmost.
constexpr double kModulePixels = 4;

struct Picture {
    OVMatrix image;
    Corners corners;
};

// The fixed seed gives the same picture on each call with the same text. The page isn't square, so
// a transposed one also differs in size.
Picture DrawPicture(const std::string& text = kText) {
    std::mt19937 random(1);
    testing::PageDrawer page(240, 170);
    testing::Look look;
    look.modulePixels = kModulePixels;
    const Corners corners = page.Add(testing::DrawSymbol({"58", text, {}}), look, {70, 60}, random);
    return {FromMat(page.Finish(0, 0, 0, random)), corners};
}

// The picture as a camera stores it whose file tells this EXIF orientation: 2 mirrored, 3 upside down and so on.
Picture StoreTurned(const Picture& upright, int orientation) {
    const cv::Mat image = AsMat(upright.image);
    // Orientations from 5 on swap rows and columns. For 6 the page of 240 by 170 is stored 170
    // wide and 240 high, then flipped from top to bottom: a corner at (70, 60) becomes (60, 70)
    // and then (60, 240 - 70) = (60, 170).
    const bool isTransposed = orientation >= 5;
    const bool isFromRight = orientation == 2 || orientation == 3 || orientation == 7 || orientation == 8;
    const bool isFromBottom = orientation == 3 || orientation == 4 || orientation == 6 || orientation == 7;
    // Both branches give stored pixels of its own, because the flips below work in place and the
    // upright picture is used again for the next orientation.
    cv::Mat stored = isTransposed ? cv::Mat(image.t()) : image.clone();
    // Taken after the transposition: the corners are swapped first and mirrored in the stored
    // size.
    const float width = stored.cols, height = stored.rows;
    if (isFromRight) cv::flip(stored, stored, 1);
    if (isFromBottom) cv::flip(stored, stored, 0);
    Corners corners = upright.corners;
    for (cv::Point2f& corner : corners) {
        if (isTransposed) std::swap(corner.x, corner.y);
        if (isFromRight) corner.x = width - corner.x;
        if (isFromBottom) corner.y = height - corner.y;
    }
    return {FromMat(stored), corners};
}

std::string MakePng(const Picture& picture) {
    const TemporaryFile file("");
    testing::WritePicture(file.path(), AsMat(picture.image));
    return file.Read();
}

// A missing point reads as (0, 0), since a constant Json::Value gives null for what it lacks and
// null converts to 0. It then shows up as a large corner distance.
Corners GetPoints(const Json::Value& line) {
    Corners corners;
    for (int i = 0; i < 4; ++i) corners[i] = {line["points"][i][0].asFloat(), line["points"][i][1].asFloat()};
    return corners;
}

// The pages are in file order, with their corners in stored pixels, as the program has to tell
// them.
struct FileCase {
    std::string name, bytes;
    std::vector<Picture> pages;
};

// Makes twelve files: three with the upright picture, a JPEG for each of the eight orientations,
// and one TIFF whose eight pages have these orientations in turn.
std::vector<FileCase> MakeFiles() {
    const Picture picture = DrawPicture();
    std::vector<FileCase> files{{"png", MakePng(picture), {picture}},
                                {"bmp", testing::MakeBmp(picture.image), {picture}},
                                {"pnm", testing::MakePnm(picture.image), {picture}}};
    std::vector<testing::TiffPage> tiffPages;
    FileCase tiff{"tiff", "", {}};
    for (int orientation = 1; orientation <= 8; ++orientation) {
        tiff.pages.push_back(StoreTurned(picture, orientation));
        // Valid only until the next push_back, which may move the pages.
        const Picture& stored = tiff.pages.back();
        files.push_back(
            {"jpeg " + std::to_string(orientation), testing::MakeJpeg(stored.image, orientation), {stored}});
    }
    for (int i = 0; i < 8; ++i) tiffPages.push_back({tiff.pages[i].image, i + 1});
    tiff.bytes = testing::MakeTiff(tiffPages);
    files.push_back(tiff);
    return files;
}

// The corners must fit the pixels as stored, not the upright view that the orientation asks for.
TEST(OrvaneRead, CornersAreInThePixelsOfEveryKindOfFile) {
    for (const FileCase& sample : MakeFiles()) {
        SCOPED_TRACE(sample.name);
        const TemporaryFile file(sample.bytes);
        const ProgramOutput run = Read({"--json", file.path()});
        EXPECT_EQ(run.exitCode, 0);
        EXPECT_EQ(run.messages, "");
        const std::vector<std::string> lines = SplitLines(run.output);
        // This has to stop the test on a mismatch, as the loop takes the page by the number of the
        // line. There is one code on a page, so the TIFF gives eight lines and the other files
        // one.
        ASSERT_EQ(lines.size(), sample.pages.size()) << run.output;
        for (size_t i = 0; i < lines.size(); ++i) {
            Json::Value line;
            ASSERT_TRUE(Json::Reader().parse(lines[i], line)) << lines[i];
            EXPECT_EQ(line["file"], file.path());
            // Printed pages count from 1, while ReaderSession hands them on from 0.
            EXPECT_EQ(line["page"].asUInt(), i + 1);
            EXPECT_EQ(line["format"], "QR_CODE");
            EXPECT_EQ(line["text"], kText);
            // The short text fits the smallest QR code, which has 21 rows.
            EXPECT_EQ(line["details"]["rows"], 21);
            EXPECT_LE(testing::LargestCornerDistance(sample.pages[i].corners, GetPoints(line)), kModulePixels)
                << lines[i];
        }
    }
}

TEST(OrvaneRead, WhateverACodeHoldsStaysOneLine) {
    const TemporaryFile file(MakePng(DrawPicture("a\tb\nc\\d")));
    // The tab and the newline of the text become \x09 and \x0a and the backslash is doubled, so
    // the tabs left in the line are the three between its fields.
    EXPECT_EQ(Read({file.path()}).output, std::string(file.path()) + "\t1\tQR_CODE\ta\\x09b\\x0ac\\\\d\n");
}

TEST(OrvaneRead, LostOutputIsAnError) {
    const TemporaryFile file(MakePng(DrawPicture()));
    const std::string program = (GetProgramFolder() / "orvane-read").string();
    // Writes to /dev/full fail as on a full disk; >&- starts the program with its standard output
    // closed.
    for (const std::string output : {">/dev/full", ">&-"}) {
        for (const std::string option : {"--", "--json", "--help"}) {
            SCOPED_TRACE(option + " " + output);
            // The shell is needed for the redirection. The program arrives as $0 and its arguments
            // as "$@", so no path needs quoting, and exec makes the program's exit code the one
            // that is seen.
            const ProgramOutput run =
                testing::RunProgram("sh", {"-c", "exec \"$0\" \"$@\" " + output, program, option, file.path()});
            EXPECT_EQ(run.exitCode, 2);
            EXPECT_EQ(SplitLines(run.messages).size(), 1u) << run.messages;
            EXPECT_NE(run.messages.find("standard output"), std::string::npos) << run.messages;
        }
    }
}

// The symbol is 21 * 4 = 84 pixels high and centred in 240 rows, about rows 78 to 162. Five sixths
// of the bytes reach about row 200, past the symbol; a quarter reaches about row 60, before it.
// Noise keeps the compressed formats near these shares.
TEST(OrvaneRead, AFileWithoutItsEndShowsWhatCameAndTellsIt) {
    constexpr double kNoise = 6;  // each row takes as many bytes
    std::mt19937 random(1);
    testing::PageDrawer page(240, 240);
    page.Add(testing::DrawSymbol({"58", kText, {}}), {.modulePixels = kModulePixels}, {120, 120}, random);
    const Picture picture{FromMat(page.Finish(0, 0, kNoise, random)), {}};
    for (const std::string& bytes : {MakePng(picture), testing::MakeJpeg(picture.image, 0),
                                     testing::MakeBmp(picture.image), testing::MakePnm(picture.image)}) {
        // The first bytes tell the formats apart in a failure.
        SCOPED_TRACE(bytes.substr(0, 4));
        const TemporaryFile most(bytes.substr(0, bytes.size() * 5 / 6)), little(bytes.substr(0, bytes.size() / 4));
        const ProgramOutput withCode = Read({most.path()}), withoutCode = Read({little.path()});
        EXPECT_EQ(withCode.output, std::string(most.path()) + "\t1\tQR_CODE\t" + kText + "\n");
        // A code that was found outweighs the missing rest: HasFailed lets a page read in part
        // pass if it has items. The message comes all the same.
        EXPECT_EQ(withCode.exitCode, 0);
        EXPECT_EQ(withoutCode.output, "");
        EXPECT_EQ(withoutCode.exitCode, 2);
        for (const ProgramOutput* run : {&withCode, &withoutCode}) {
            EXPECT_EQ(SplitLines(run->messages).size(), 1u) << run->messages;
            EXPECT_NE(run->messages.find("ends early"), std::string::npos) << run->messages;
        }
    }
}

// The bad file goes first, so the line of the good one proves that the run went on after the
// failure. The exit code still tells of the trouble.
TEST(OrvaneRead, ABadFileGetsOneMessageAndTheOthersAreRead) {
    const Picture picture = DrawPicture();
    const std::string png = MakePng(picture), jpeg = testing::MakeJpeg(picture.image, 0);
    const std::string bmp = testing::MakeBmp(picture.image), pnm = testing::MakePnm(picture.image);
    const std::string tiff = testing::MakeTiff({{picture.image}});
    // Overwrites bytes without changing the length, so whatever follows stays at its offset.
    const auto withBytes = [](std::string file, size_t at, const std::string& bytes) {
        return file.replace(at, bytes.size(), bytes);
    };
    // Half a BMP or PNM holds about 85 of 170 rows, too few for the symbol at about rows 18 to
    // 102, so no code comes from it. The giant sizes are 65535 * 32767 pixels, just below 2^31, in
    // headers with few pixels behind them. Their strings need the explicit length 8, because a
    // zero byte would end the literal.
    const struct {
        const char* name;
        std::string bytes;
    } cases[] = {
        {"empty", ""},
        {"text", "no picture at all"},
        {"pdf", "%PDF-1.4\n%%EOF\n"},
        {"truncated png", png.substr(0, 40)},
        {"truncated jpeg", jpeg.substr(0, 300)},
        {"truncated tiff", tiff.substr(0, tiff.size() / 2)},
        {"truncated bmp", bmp.substr(0, bmp.size() / 2)},
        {"truncated pnm", pnm.substr(0, pnm.size() / 2)},
        {"png of two gigapixels", withBytes(png, 16, std::string("\0\0\xff\xff\0\0\x7f\xff", 8))},
        {"bmp of two gigapixels", withBytes(bmp, 18, std::string("\xff\xff\0\0\xff\x7f\0\0", 8))},
        {"pnm of two gigapixels", "P5 65535 32767 255\n" + pnm},
        {"bmp with its pixels elsewhere", withBytes(bmp, 10, "\xff\xff\xff\x7f")},
    };
    const TemporaryFile good(png);
    const std::string goodLine = std::string(good.path()) + "\t1\tQR_CODE\t" + kText + "\n";
    for (const auto& [name, bytes] : cases) {
        SCOPED_TRACE(name);
        const TemporaryFile bad(bytes);
        const ProgramOutput run = Read({bad.path(), good.path()});
        EXPECT_EQ(run.exitCode, 2);
        EXPECT_EQ(run.output, goodLine);
        EXPECT_EQ(SplitLines(run.messages).size(), 1u) << run.messages;
        // rfind from position 0 finds the prefix only at the very start, so the message has to
        // begin with the program and the file.
        EXPECT_EQ(run.messages.rfind("orvane-read: " + std::string(bad.path()) + ": ", 0), 0u) << run.messages;
    }
    // A path that doesn't exist and a folder must give the same message.
    for (const std::string& path :
         {std::string(good.path()) + ".missing", fs::path(good.path()).parent_path().string()}) {
        const ProgramOutput run = Read({path, good.path()});
        EXPECT_EQ(run.exitCode, 2);
        EXPECT_EQ(run.output, goodLine);
        EXPECT_EQ(run.messages, "orvane-read: " + path + ": The file cannot be opened.\n");
    }
}

// A template leads to its tasks by name: template, target definition, task setting. "bars" reads
// only Code 128 and finds nothing on a page with a QR code, hence exit code 1 without a message.
TEST(OrvaneRead, SettingsDecideWhatIsRead) {
    const TemporaryFile page(MakePng(DrawPicture()));
    const char* const kTwoTemplates = R"({
        "LumoraTemplates": [{"Name": "bars", "TargetROIDefs": ["bars"]}, {"Name": "squares", "TargetROIDefs": ["squares"]}],
        "TargetROIDefOptions": [{"Name": "bars", "Tasks": ["bars"]}, {"Name": "squares", "Tasks": ["squares"]}],
        "BarcodeReaderTaskSettingOptions": [{"Name": "bars", "BarcodeFormatIds": ["BF_CODE_128"]},
                                            {"Name": "squares", "BarcodeFormatIds": ["BF_QR_CODE"]}]})";
    // An empty message asks for one line of whatever wording. Misspelt keys expect exit code 0
    // with a message: they are told, but the page is still read.
    const struct {
        const char* name;
        std::string settings;
        std::vector<std::string> words;
        int exitCode;
        const char* message;  // part of the only line, null for none
    } cases[] = {
        {"an empty object", "{}", {}, 0, nullptr},
        {"the first template", kTwoTemplates, {}, 1, nullptr},
        {"a template by name", kTwoTemplates, {"--template", "squares"}, 0, nullptr},
        {"an unknown template", kTwoTemplates, {"--template", "rings"}, 2, "rings"},
        {"broken text", R"({"LumoraTemplates": [)", {}, 2, ""},
        {"no object", "[]", {}, 2, ""},
        {"a wrong kind", R"({"LumoraTemplates": [{"Name": "a", "Timeout": "soon"}]})", {}, 2, "Timeout"},
        {"out of range", R"({"GlobalParameter": {"ImageDimension": 0}})", {}, 2, "ImageDimension"},
        {"a misspelt key", R"({"LumoraTemplates": [{"Name": "a", "Timeuot": 1}]})", {}, 0, "Timeuot"},
        {"a misspelt task key",
         R"({"LumoraTemplates": [{"Name": "a", "TargetROIDefs": ["b"]}],
             "TargetROIDefOptions": [{"Name": "b", "Tasks": ["c"]}],
             "BarcodeReaderTaskSettingOptions": [{"Name": "c", "BarcodeFormatId": ["BF_QR_CODE"]}]})",
         {},
         0,
         "BarcodeFormatId"},
    };
    for (const auto& [name, settings, words, exitCode, message] : cases) {
        SCOPED_TRACE(name);
        const TemporaryFile file(settings);
        // The words of a case come after the picture, so options must work behind a file name too.
        std::vector<std::string> all{"--settings", file.path(), page.path()};
        all.insert(all.end(), words.begin(), words.end());
        const ProgramOutput run = Read(all);
        EXPECT_EQ(run.exitCode, exitCode);
        EXPECT_EQ(SplitLines(run.output).size(), exitCode == 0 ? 1u : 0u) << run.output;
        EXPECT_EQ(SplitLines(run.messages).size(), message ? 1u : 0u) << run.messages;
        // Without an expected message this searches for "", which is found in any text; the count
        // above does the checking then.
        EXPECT_NE(run.messages.find(message ? message : ""), std::string::npos) << run.messages;
    }
}

TEST(OrvaneRead, WhatIsUnknownIsNamedBesideTheFailure) {
    // The section's name has an s too many, so the task "read" stays undefined. The unknown key
    // must be named for the template that exists as well as for the one that doesn't.
    const TemporaryFile settings(R"({
        "LumoraTemplates": [{"Name": "own", "TargetROIDefs": ["page"]}],
        "TargetROIDefOptions": [{"Name": "page", "Tasks": ["read"]}],
        "BarcodeReaderTaskSettingsOptions": [{"Name": "read"}]})");
    for (const std::string name : {"own", "other"}) {
        const ProgramOutput run = Read({"--settings", settings.path(), "--template", name, "a.png"});
        EXPECT_EQ(run.exitCode, 2) << name;
        EXPECT_NE(run.messages.find("BarcodeReaderTaskSettingsOptions: "), std::string::npos) << run.messages;
    }
}

TEST(OrvaneRead, ArgumentsAreChecked) {
    // No arguments, an unknown option, an option without its value, and settings that cannot be
    // opened.
    const std::vector<std::vector<std::string>> refused{
        {}, {"--jsno", "a.png"}, {"a.png", "--settings"}, {"--settings", "/missing.json", "a.png"}};
    for (const std::vector<std::string>& words : refused) {
        const ProgramOutput run = Read(words);
        EXPECT_EQ(run.exitCode, 2);
        EXPECT_EQ(run.output, "");
        EXPECT_EQ(SplitLines(run.messages).size(), 1u) << run.messages;
    }
}

TEST(OrvaneRead, HelpNamesTheTemplatesInUse) {
    const TemporaryFile settings(R"({"LumoraTemplates": [{"Name": "labels"}, {"Name": "letters"}]})");
    // The colon before and the newline after make the list complete and ordered. In the second
    // case --settings follows --help and must still count.
    for (const auto& [words, names] : std::vector<std::pair<std::vector<std::string>, std::string>>{
             {{"--help"}, ": Default, AllFormats, Thorough\n"},
             {{"--help", "--settings", settings.path()}, ": labels, letters\n"}}) {
        const ProgramOutput run = Read(words);
        EXPECT_EQ(run.exitCode, 0);
        EXPECT_NE(run.output.find(names), std::string::npos) << run.output;
    }
}

// A large page of text without a code, and a timeout of 1. Since nothing is found, HasFailed
// doesn't forgive the timeout.
TEST(OrvaneRead, APageOutOfTimeIsAnError) {
    std::mt19937 random(1);
    testing::PageDrawer page(4000, 3000);
    page.AddTextBlock({100, 100, 3800, 2800}, 40, random);
    const TemporaryFile file(testing::MakePnm(FromMat(page.Finish(0, 0, 0, random))));
    const TemporaryFile settings(R"({"LumoraTemplates": [{"Name": "a", "Timeout": 1}]})");
    const ProgramOutput run = Read({"--settings", settings.path(), file.path()});
    EXPECT_EQ(run.exitCode, 2);
    EXPECT_EQ(SplitLines(run.messages).size(), 1u) << run.messages;
    EXPECT_NE(run.messages.find("time"), std::string::npos) << run.messages;
}

// It would take a fifth of the start.
TEST(OrvaneRead, TheNetworkLibraryRestsWithoutModels) {
    const TemporaryFile file(testing::MakeBmp(DrawPicture().image));
    const ProgramOutput run =
        testing::RunProgram("env", {"LD_DEBUG=libs", (GetProgramFolder() / "orvane-read").string(), file.path()});
    EXPECT_EQ(run.exitCode, 0);
    // Shows that the report came at all; without it the absence of opencv_dnn would prove nothing.
    EXPECT_NE(run.messages.find("opencv_core"), std::string::npos);
    EXPECT_EQ(run.messages.find("opencv_dnn"), std::string::npos);
}

TEST(OrvaneRead, AMissingModuleIsNamed) {
    const fs::path folder = GetProgramFolder() / "without_module";
    // A run that broke off may have left the folder, and copy_file throws if its target exists.
    fs::remove_all(folder);
    fs::create_directory(folder);
    // The reader library is left out on purpose: the program can start, but LoadModule finds no
    // module.
    for (const char* name : {"orvane-read", "libOrvaneBase.so", "libOrvaneImaging.so"}) {
        fs::copy_file(GetProgramFolder() / name, folder / name);
    }
    const ProgramOutput run = testing::RunProgram((folder / "orvane-read").string(), {"a.png"});
    fs::remove_all(folder);
    EXPECT_EQ(run.exitCode, 2);
    // The text after the program's name is the one LoadModule sets when the path lookup fails.
    EXPECT_EQ(run.messages, "orvane-read: libOrvaneBarcodeReader.so is missing\n");
}

}  // namespace
}  // namespace orvane::host
