// Widths in a thread that several components calculate with.

/** Free space on each side of the list. */
export const LIST_PAD_H = 12;
/** Maximum width of a message, as a part of the list's inner width. */
export const COLUMN_MAX_FRACTION = 0.82;
/** Free space on each side of a bubble's content. */
export const BUBBLE_PAD_H = 12;
export const SENDER_AVATAR_SIZE = 32;
