// How wide things in a thread stand, for all who have to reckon with it.

/** Free on each side of the list. */
export const LIST_PAD_H = 12;
/** The widest that a message may be, as a part of the list's inner width. */
export const COLUMN_MAX_FRACTION = 0.82;
/** Free on each side of a bubble's content. */
export const BUBBLE_PAD_H = 12;
export const SENDER_AVATAR_SIZE = 32;
