/// Binary functions of version 4: functions that were compiled by themselves, for pipelines to
/// link.
#pragma once

#include "platform/tellan/tlq4_pipeline_descriptors.h"

class ZarnFenworFamilyBinaryFunction final : public _TLQ4BinaryFunction {
public:
    /// The function is compiled, and this alone has it.
    explicit ZarnFenworFamilyBinaryFunction(Ref<_TLQFunction> function)
        : _function(std::move(function)) {}

    /// What pipelines link, and know it by.
    const Ref<_TLQFunction>& function() const { return _function; }

    void setRelocations(TLQRelocations relocations) override {
        _function->relocations = std::move(relocations);
    }
    Ref<_TLQDynamicLibrary> dynamicLibrary() const override {
        return platform::cast<_TLQDynamicLibrary>(programOfType(TLQFunctionTypeVisible));
    }
    Ref<platform::Object> intersectionProgram() const override {
        return programOfType(TLQFunctionTypeIntersection);
    }
    Ref<platform::Object> debugInstrumentationData() const override {
        return _function->driverData().debugInstrumentationData;
    }

private:
    Ref<platform::Object> programOfType(std::uint64_t type) const {
        return _function->functionType() == type ? _function->vendorPrivate() : nullptr;
    }

    const Ref<_TLQFunction> _function;
};
