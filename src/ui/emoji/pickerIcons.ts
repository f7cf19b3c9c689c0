/** The tab glyph of each emoji group, in the order of the groups. */
export const EMOJI_GROUP_ICONS = ['😀', '👋', '🐻', '🍔', '⚽', '✈️', '💡', '❤️', '🏁'] as const;
export const RECENT_ICON = '🕒';
/** How many results the picker and the composer's search row ask for. */
export const SEARCH_LIMIT = 64;
