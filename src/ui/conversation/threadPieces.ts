export const threadPieces = {};
