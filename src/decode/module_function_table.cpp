#include "decode/module_function_table.h"

#include <mutex>

#include "matrix/aztec/aztec_sampler.h"
#include "matrix/aztec/aztec_sampler_result.h"
#include "matrix/maxicode/maxicode_sampler.h"
#include "pdf417/pdf417_deblur.h"

namespace orvane::lvx {

LVXModuleLoader& LVXModuleLoader::Instance() {
    static LVXModuleLoader loader;
    return loader;
}

void LVXModuleLoader::FillOnce(void (*fill)(ModuleFunctionTable&)) {
    if (filled.load(std::memory_order_acquire)) return;
    std::lock_guard<SyncObject> guard(*this);
    if (filled.load(std::memory_order_relaxed)) return;
    fill(table);
    filled.store(true, std::memory_order_release);
}

void LVXModuleLoader::DecodeMaxiCode(OVRef<matrixcore::DecoderResult>& out,
                                     const OVRef<matrixcore::BitMatrix>& bits) const {
    out.Reset();
    if (table.DecodeMaxiCode) table.DecodeMaxiCode(out, bits);
}

int LVXModuleLoader::RunMaxiCodeSampler(OVRef<MXSampler> sampler, OVRef<LVXSamplerResult>& out,
                                        OVRef<OVMatrix>& moduleGrey, LVX_CodeArea* codeArea, DecodeHints* hints,
                                        bool retry, bool refine) const {
    if (!table.RunMaxiCodeSampler) return -1;
    return table.RunMaxiCodeSampler(sampler, out, moduleGrey, codeArea, hints, retry, refine);
}

void LVXModuleLoader::RefitAztecSymbolEntry(OVRef<AztecSampler> sampler, OVRef<AztecSamplerResult>& out,
                                            OVRef<AztecSamplerResult> first) const {
    out.Reset();
    if (table.RefitAztecSymbolEntry) table.RefitAztecSymbolEntry(sampler, out, first);
}

void LVXModuleLoader::LocateAztecReferenceGridEntry(OVRef<AztecSampler> sampler, OVRef<AztecSamplerResult>& out,
                                                    OVRef<AztecSamplerResult> first) const {
    out.Reset();
    if (table.LocateAztecReferenceGridEntry) table.LocateAztecReferenceGridEntry(sampler, out, first);
}

void LVXModuleLoader::DecodeAztecSymbol(OVRef<matrixcore::DecoderResult>& out, OVRef<AztecSamplerResult> result,
                                        int* confidence) const {
    out.Reset();
    if (table.DecodeAztecSymbol) table.DecodeAztecSymbol(out, result, confidence);
}

void LVXModuleLoader::SetPDF417DeblurParameters(OVRef<PDF417_Deblur> deblur, OVRef<matrixcore::ValueVotes> votes,
                                                int rows, int columns) const {
    if (table.SetPDF417DeblurParameters) table.SetPDF417DeblurParameters(deblur, votes, rows, columns);
}

void LVXModuleLoader::SetPDF417DeblurDecodeInfos(OVRef<PDF417_Deblur> deblur,
                                                 const ModuleFunctionTable::DecodeInfos* infos) const {
    if (table.SetPDF417DeblurDecodeInfos) table.SetPDF417DeblurDecodeInfos(deblur, infos);
}

}  // namespace orvane::lvx
