/*
 * Reads barcodes from the files named on the command line and prints a line for each. Arguments
 * are parsed first, then the module is loaded, a session is opened with the settings, and each
 * file is read in turn. Results go to standard output and complaints to standard error, so the
 * output can be piped. Failures come back as false or as an exception, and both end in exit code
 * 2.
 */
#include <cerrno>
#include <cstring>
#include <fstream>
#include <iostream>
#include <iterator>
#include <sstream>
#include <system_error>

#include "platform/base/errorcodes.h"
#include "platform/host/default_template.h"
#include "platform/host/reader_session.h"
#include "platform/host/result_printer.h"
#include "platform/imaging/parameters/mode_list.h"

namespace {

using namespace orvane;

// Ends open, as PrintHelp adds the template names from the settings in use.
constexpr const char* kUsage =
    "usage: orvane-read [--settings FILE] [--template NAME] [--json] FILE...\n"
    "Prints a line for each barcode: file, page, format and text.\n"
    "Exit code: 0 when barcodes were found, 1 when there are none, 2 after an error.\n"
    "Templates (the first is used unless you name one): ";

enum ExitCode : int { kFound = 0, kNothingFound = 1, kError = 2 };

struct Arguments {
    std::string settingsFile, templateName;
    bool isJson = false, isHelp = false;
    std::vector<std::string> files;
};

// Nobody is served by reading on when the results are lost.
void Print(const std::string& text) {
    // Flushing after each text brings a write error to light at once; the exception then ends the
    // program through main.
    std::cout << text << std::flush;
    if (!std::cout) throw std::system_error(errno, std::generic_category(), "standard output");
}

// Repeats the program name and subject before each line of the message. An empty message prints
// nothing, so callers may pass one on without a check.
void Complain(const std::string& subject, const std::string& message) {
    std::istringstream lines(message);
    for (std::string line; std::getline(lines, line);) {
        std::cerr << "orvane-read: " << (subject.empty() ? "" : subject + ": ") << line << '\n';
    }
}

// False after a complaint.
bool ReadArguments(int count, char** values, Arguments& arguments) {
    // Turns false at "--", after which even "--json" is a file name.
    bool isOption = true;
    for (int i = 1; i < count; ++i) {
        const std::string value = values[i];
        std::string* text = value == "--settings"   ? &arguments.settingsFile
                            : value == "--template" ? &arguments.templateName
                                                    : nullptr;
        // Tested before the options. A lone "-" and an empty argument count as files as well.
        if (!isOption || value.empty() || value[0] != '-' || value == "-") {
            arguments.files.push_back(value);
        } else if (value == "--") {
            isOption = false;
        } else if (value == "--help") {
            arguments.isHelp = true;
        } else if (value == "--json") {
            arguments.isJson = true;
        } else if (text && i + 1 < count) {
            *text = values[++i];
        } else {
            // Reached by an option that needs a value but comes last, or by an unknown one.
            // Otherwise the next argument is taken as it stands, even if it begins with a dash.
            Complain("", text ? value + " needs a value" : value + " is no option");
            return false;
        }
    }
    if (arguments.files.empty() && !arguments.isHelp) Complain("", "no file is given; see --help");
    return !arguments.files.empty() || arguments.isHelp;
}

bool ReadSettings(const std::string& file, std::string& settings) {
    // Without a file the built-in template is used.
    if (file.empty()) {
        settings = host::kDefaultTemplate;
        return true;
    }
    std::ifstream stream(file, std::ios::binary);
    settings.assign(std::istreambuf_iterator<char>(stream), {});
    // Reading up to the end is no error, and an empty file is accepted here; a file that can't be
    // opened or breaks off is not.
    if (stream.is_open() && !stream.bad()) return true;
    Complain(file, std::strerror(errno));
    return false;
}

// Parses the settings itself, so help lists the templates of the file given by --settings and
// works without loading the module.
int PrintHelp(const std::string& settingsFile) {
    std::string settings;
    if (!ReadSettings(settingsFile, settings)) return kError;
    const auto parameter = MakeOVRefOfObject<OV_LMRParameter>();
    if (IsSettingFailure(parameter->InitParameterFromString(settings))) {
        Complain(settingsFile, parameter->GetErrorString());
        return kError;
    }
    std::string names;
    for (const std::string& name : parameter->GetLMRNames()) names += (names.empty() ? "" : ", ") + name;
    Print(kUsage + names + '\n');
    return kFound;
}

bool Open(host::ReaderSession& session, const Arguments& arguments) {
    std::string settings, message;
    if (!ReadSettings(arguments.settingsFile, settings)) return false;
    const int code = session.Open(settings, arguments.templateName, message);
    // Printed on success too, since settings may be accepted with warnings.
    Complain(arguments.settingsFile, message);
    return code == EC_OK || code == EC_WARNING;
}

std::string DescribeTrouble(int page, const lvx::CDecodedBarcodesResult& result) {
    const std::string place = "page " + std::to_string(page), error = result.GetErrorString();
    const int code = result.GetResultBaseCode();
    if (code == EC_TIMEOUT) return place + " ran out of time: " + error;
    // Falls back to the general text of the code when the result brings no message of its own.
    return place + ": " + (error.empty() ? OB_GetErrorString(code) : error);
}

// How many barcodes a file holds; false when something of it couldn't be read.
bool ReadFile(host::ReaderSession& session, const std::string& file, bool isJson, int& found) {
    bool hasComplained = false;
    // The callback is run for a page's result and gets a page index from 0, while users see pages
    // from 1.
    const int code = session.ReadFile(file, [&](int pageIndex, const lvx::CDecodedBarcodesResult& result) {
        const int page = pageIndex + 1;
        for (int i = 0; i < result.GetItemsCount(); ++i) {
            const lvx::CBarcodeResultItem& item = *result.GetItem(i);
            Print((isJson ? host::MakeJsonLine(file, page, item) : host::MakePlainLine(file, page, item)) + '\n');
        }
        // Barcodes count even if their page also reports an error, as they have been printed
        // above.
        found += result.GetItemsCount();
        if (result.GetResultBaseCode() != EC_OK) {
            Complain(file, DescribeTrouble(page, result));
            hasComplained = true;
        }
    });
    // Speaks up for failures that no page has reported, such as a file that yields no result at
    // all, and avoids telling the same trouble twice.
    if (code != EC_OK && !hasComplained) Complain(file, OB_GetErrorString(code));
    return code == EC_OK;
}

int Run(int count, char** values) {
    Arguments arguments;
    if (!ReadArguments(count, values, arguments)) return kError;
    if (arguments.isHelp) return PrintHelp(arguments.settingsFile);
    host::ModuleExports exports{};
    std::string error;
    if (!host::LoadModule(exports, error)) {
        Complain("", error);
        return kError;
    }
    host::ReaderSession session(exports);
    if (!Open(session, arguments)) return kError;
    bool isEveryFileRead = true;
    int found = 0;
    for (const std::string& file : arguments.files) {
        // ReadFile stands to the left of &&, so the remaining files are still read after one has
        // failed.
        isEveryFileRead = ReadFile(session, file, arguments.isJson, found) && isEveryFileRead;
    }
    // An error outweighs any find: with three barcodes from one file and another file unreadable,
    // the exit code is 2, not 0.
    if (!isEveryFileRead) return kError;
    return found > 0 ? kFound : kNothingFound;
}

}  // namespace

int main(int count, char** values) {
    // Turns exceptions, such as a failed write in Print, into a message and exit code 2 instead of
    // an abort.
    try {
        return Run(count, values);
    } catch (const std::exception& error) {
        Complain("", error.what());
        return kError;
    }
}
