/// What a compiler or an archive answers when it is damaged: an image that is none.
#pragma once

#include "platform/tellan/tlq_compiler.h"

inline TLQBinaryRequestReply damagedReply() {
    TLQBinaryRequestReply reply;
    reply.image = platform::Data::copy("damaged", 7);
    return reply;
}
