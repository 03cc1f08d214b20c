#include "reader/generation.h"

const reader_generation kReaderGeneration = {
    /*answerRoom=*/514,
    /*repeatsForLongAnswer=*/true,
    /*readsIsoTries=*/false,
    /*readsIsoBlocked=*/false,
};
