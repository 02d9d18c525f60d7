#include "platform/tellan/tlq4_pipeline_descriptors.h"

#include <algorithm>

namespace {

bool same(const Ref<TLQ4FunctionDescriptor>& a, const Ref<TLQ4FunctionDescriptor>& b) {
    return a == b || (a && b && a->isEqual(*b));
}

}  // namespace

bool TLQ4LibraryFunctionDescriptor::isEqual(const TLQ4FunctionDescriptor& other) const {
    const auto* const theirs = dynamic_cast<const TLQ4LibraryFunctionDescriptor*>(&other);
    return theirs && library == theirs->library && name == theirs->name;
}

bool TLQ4SpecializedFunctionDescriptor::isEqual(const TLQ4FunctionDescriptor& other) const {
    const auto* const theirs = dynamic_cast<const TLQ4SpecializedFunctionDescriptor*>(&other);
    return theirs && same(functionDescriptor, theirs->functionDescriptor) &&
           constantValues == theirs->constantValues && specializedName == theirs->specializedName;
}

bool TLQ4StitchedFunctionDescriptor::isEqual(const TLQ4FunctionDescriptor& other) const {
    const auto* const theirs = dynamic_cast<const TLQ4StitchedFunctionDescriptor*>(&other);
    return theirs && functionGraph == theirs->functionGraph &&
           std::ranges::equal(functionDescriptors, theirs->functionDescriptors, same);
}
