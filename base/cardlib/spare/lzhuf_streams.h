/// Ready-made streams for the LZHUF codec: a file and a run of memory.
#pragma once

#include "base/cardlib/files/lzhuf.h"

#include <cstdio>

// Each context starts with its own size. A stream function that is given another one returns BK_MD_LZHUF_BAD_ARGUMENT.

/// For reading or for writing, in blocks of 4096 bytes.
struct BKMD_LZHUF_FILE_STREAM
{
    explicit BKMD_LZHUF_FILE_STREAM(FILE* openFile) : file(openFile) {}

    size_t size = sizeof(BKMD_LZHUF_FILE_STREAM);
    FILE* file;
    uint8_t block[4096] = {};
    size_t filled = 0;
    size_t taken = 0;
};

int64_t BKMD_LZHUF_ReadFile(uint8_t* buffer, size_t count, void* context);
/// The last block waits for the flush.
int64_t BKMD_LZHUF_WriteFile(const uint8_t* buffer, size_t count, void* context);

struct BKMD_LZHUF_MEMORY_STREAM
{
    BKMD_LZHUF_MEMORY_STREAM(uint8_t* memory, size_t memoryLength) : data(memory), length(memoryLength) {}

    size_t size = sizeof(BKMD_LZHUF_MEMORY_STREAM);
    uint8_t* data;
    size_t length;
    size_t position = 0;
};

int64_t BKMD_LZHUF_ReadMemory(uint8_t* buffer, size_t count, void* context);
/// BK_MD_LZHUF_FAILED when the memory is full. Without memory it only counts, in `position`.
int64_t BKMD_LZHUF_WriteMemory(const uint8_t* buffer, size_t count, void* context);
