/// What compilers say about the struct that an argument buffer holds: which arguments it has, and
/// where each of them lies.
#pragma once

#include <cstdint>
#include <vector>

#include "platform/runtime/object.h"
#include "platform/tellan/descriptor.h"
#include "platform/tellan/tlq_types.h"

class TLQArrayType;
class TLQStructType;

/// An argument by itself: a resource, or constant data.
struct TLQArgument {
    std::uint64_t type = TLQArgumentTypeBuffer;  ///< never a `TLQDataType`
    std::uint64_t indirectConstantDataType = TLQDataTypeNone;
    std::uint64_t indirectConstantDataSize = 0, indirectConstantAlignment = 1;

    template <class V>
    void visit(V&& v) const {
        v(type, indirectConstantDataType, indirectConstantDataSize, indirectConstantAlignment);
    }
};

struct TLQStructMember {
    std::uint32_t indirectArgumentIndex = 0;  ///< counted from that of the struct
    std::uint64_t offset = 0;
    std::uint64_t dataType = TLQDataTypeNone;  ///< says which of the following counts
    TLQArgument indirectArgumentType = {};
    Ref<TLQStructType> structType = {};
    Ref<TLQArrayType> arrayType = {};

    template <class V>
    void visit(V&& v) const {
        v(indirectArgumentIndex, offset, dataType, indirectArgumentType, structType, arrayType);
    }
};

class TLQStructType final : public TLQDescriptor<TLQStructType> {
public:
    TLQStructType() = default;
    explicit TLQStructType(std::vector<TLQStructMember> members) : members(std::move(members)) {}

    std::vector<TLQStructMember> members;

    template <class V>
    void visit(V&& v) const {
        v(members);
    }
};

/// Elements take consecutive argument numbers.
class TLQArrayType final : public TLQDescriptor<TLQArrayType> {
public:
    std::uint64_t arrayLength = 0, stride = 0;
    std::uint64_t elementType = TLQDataTypeNone;  ///< says which of the following counts
    TLQArgument elementIndirectArgumentType;
    Ref<TLQStructType> elementStructType;
    Ref<TLQArrayType> elementArrayType;

    template <class V>
    void visit(V&& v) const {
        v(arrayLength, stride, elementType, elementIndirectArgumentType, elementStructType,
          elementArrayType);
    }
};
