#pragma once

namespace orvane::lvx {

// Element widths by module counts: a line for the bars and one for the spaces, which ink spread sets apart but doesn't
// turn. Elements of even numbers are bars.
class WidthModel {
public:
    void Add(int element, int modules, double width) {
        Sums& sums = mSums[element % 2];
        ++sums.count;
        sums.modules += modules;
        sums.widths += width;
        sums.squares += modules * modules;
        sums.products += modules * width;
    }

    // False when the widths don't grow with the modules.
    bool Fit();

    double CountModules(int element, double width) const { return (width - mSpread[element % 2]) / mModule; }

private:
    struct Sums {
        int count = 0;
        double modules = 0, widths = 0, squares = 0, products = 0;
    };
    Sums mSums[2];
    double mModule = 0, mSpread[2] = {0, 0};
};

// By how much the elements of a pattern are off their module counts. What the bars have in common against the spaces is
// mostly forgiven: ink spread varies along a code, with its light and with the black around.
class PatternError {
public:
    void Add(int element, double difference) {
        ++mElements;
        mSquares += difference * difference;
        mCommon += element % 2 == 0 ? difference : -difference;
    }
    double Get() const {
        constexpr double kSteadiness = 4;  // elements that hold the spread where it is
        return mSquares - mCommon * mCommon / (mElements + kSteadiness);
    }

private:
    int mElements = 0;
    double mSquares = 0, mCommon = 0;
};

}  // namespace orvane::lvx
