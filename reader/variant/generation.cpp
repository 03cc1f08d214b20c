#include "reader/generation.h"

const reader_generation kReaderGeneration = {
    /*answerRoom=*/262,
    /*repeatsForLongAnswer=*/false,
    /*readsIsoTries=*/true,
    /*readsIsoBlocked=*/true,
};
