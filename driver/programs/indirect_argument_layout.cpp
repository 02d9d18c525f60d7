/*
 * Flattens the description of a struct into a list of argument numbers and byte offsets. The
 * constructor runs a Parser, whose methods call each other for nested structs and arrays and share
 * one running argument number, offset and alignment. It then sorts the list and drops repeated
 * numbers, so that a lookup can index it directly or fall back on a binary search. argumentLayouts
 * builds such a layout for each argument buffer that a function describes.
 */
#include "driver/programs/indirect_argument_layout.h"

#include <algorithm>

#include "driver/common/bits.h"
#include "platform/tellan/tlq_function.h"
#include "platform/tellan/tlq_struct_type.h"

namespace Zarn {

/// Walks through the description of a struct. An argument takes the number and the place at which
/// the walk stands, and the next one in an array goes on behind it.
class IndirectArgumentLayoutGen2::Parser {
public:
    void parseStruct(const TLQStructType& type);

    std::vector<Field> fields;
    std::uint32_t argument = 0;
    std::uint64_t offset = 0, alignment = 1;

private:
    void parseArray(const TLQArrayType& type);
    void parseIndirectArgument(const TLQArgument& type);
    void add(std::uint64_t size, std::uint64_t fieldAlignment) {
        fields.push_back({argument++, offset});
        offset += size;
        alignment = std::max(alignment, fieldAlignment);
    }
    /// Addresses, and what names an object.
    void addWord() { add(8, 8); }
};

void IndirectArgumentLayoutGen2::Parser::parseStruct(const TLQStructType& type) {
    // Member numbers and offsets count from the start of their struct, so both are saved before
    // nested members move the walk on. A struct begun at argument 4 and offset 32 puts a member
    // with index 1 and offset 8 at argument 5 and offset 40.
    const auto firstArgument = argument;
    const auto start = offset;
    for (const auto& member : type.members) {
        argument = firstArgument + member.indirectArgumentIndex;
        offset = start + member.offset;
        switch (member.dataType) {
            case TLQDataTypeRenderPipeline:
            case TLQDataTypeComputePipeline:
            case TLQDataTypeDepthStencilState:
                addWord();
                break;
            case TLQDataTypeStruct:
                if (member.structType) parseStruct(*member.structType);
                break;
            case TLQDataTypeArray:
                if (member.arrayType) parseArray(*member.arrayType);
                break;
            default:
                parseIndirectArgument(member.indirectArgumentType);
        }
    }
}

void IndirectArgumentLayoutGen2::Parser::parseArray(const TLQArrayType& type) {
    const auto start = offset;
    const auto length = std::uint32_t(type.arrayLength);
    for (std::uint32_t element = 0; element < length; ++element) {
        // Only the offset is set anew for each element; the argument number runs on. In an array
        // that starts at zero, with a stride of 16 and structs of two addresses, element 1 starts
        // at offset 16 and gets arguments 2 and 3.
        offset = start + type.stride * element;
        switch (type.elementType) {
            case TLQDataTypeTexture:
            case TLQDataTypeSampler:
            case TLQDataTypePointer:
            case TLQDataTypeRenderPipeline:
            case TLQDataTypeComputePipeline:
            case TLQDataTypeIndirectCommandBuffer:
            case TLQDataTypeVisibleFunctionTable:
            case TLQDataTypeIntersectionFunctionTable:
            case TLQDataTypePrimitiveAccelerationStructure:
            case TLQDataTypeInstanceAccelerationStructure:
            case TLQDataTypeDepthStencilState:
            case TLQDataTypeTensor:
                addWord();
                break;
            case TLQDataTypeStruct:
                if (type.elementStructType) parseStruct(*type.elementStructType);
                break;
            case TLQDataTypeArray:
                if (type.elementArrayType) parseArray(*type.elementArrayType);
                break;
            default:
                parseIndirectArgument(type.elementIndirectArgumentType);
        }
    }
}

void IndirectArgumentLayoutGen2::Parser::parseIndirectArgument(const TLQArgument& type) {
    if (type.type >= TLQArgumentTypeFirstTable && type.type <= TLQArgumentTypeLastTable) {
        return addWord();
    }
    switch (type.type) {
        case TLQArgumentTypeBuffer:
        case TLQArgumentTypeTexture:
        case TLQArgumentTypeSampler:
        case TLQArgumentTypeIndirectCommandBuffer:
        case TLQArgumentTypeTensor:
            return addWord();
        case TLQArgumentTypeConstant:
            return add(type.indirectConstantDataSize, type.indirectConstantAlignment);
        default:
            return;  // nothing that an argument buffer holds
    }
}

IndirectArgumentLayoutGen2::IndirectArgumentLayoutGen2(const TLQStructType& type) {
    Parser parser;
    parser.parseStruct(type);
    _fields = std::move(parser.fields);
    // The sort must be stable: fields with one number have to stay in the order in which the walk
    // added them for the last to be found below.
    std::stable_sort(_fields.begin(), _fields.end(),
                     [](const Field& a, const Field& b) { return a.argument < b.argument; });
    // Of several with one number, the last counts.
    const auto kept =
        std::unique(_fields.rbegin(), _fields.rend(),
                    [](const Field& a, const Field& b) { return a.argument == b.argument; });
    // Run from the back, unique gathers the kept fields at the end, so the leftovers lie in front.
    // Of the numbers 0, 1, 1, 2 one leftover is erased, and the second 1 survives.
    _fields.erase(_fields.begin(), kept.base());

    _alignment = parser.alignment;
    // A walk that ends at offset 20 with an alignment of 8 gives a length of 24.
    _encodedLength = roundUp(parser.offset, _alignment);
}

// Serves numbers that do not stand at their own index, such as 5 among 0, 1, 5. It needs the order
// that the constructor made.
std::uint64_t IndirectArgumentLayoutGen2::searchedOffset(std::uint64_t argument) const {
    const auto found = std::lower_bound(
        _fields.begin(), _fields.end(), argument,
        [](const Field& field, std::uint64_t number) { return field.argument < number; });
    return found != _fields.end() && found->argument == argument ? found->offset : nowhere;
}

ArgumentLayouts argumentLayouts(const _TLQFunction& function) {
    ArgumentLayouts layouts;
    for (const auto& [bindPoint, type] : function.description.argumentBuffers) {
        // Bind points that are passed over stay null: if 3 is the first, entries 0 to 2 hold no
        // layout.
        if (bindPoint >= layouts.size()) layouts.resize(bindPoint + 1);
        layouts[bindPoint] = std::make_shared<Fenwo::IndirectArgumentLayout>(*type);
    }
    return layouts;
}

}  // namespace Zarn
