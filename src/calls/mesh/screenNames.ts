// Somebody's shared screen stands beside their camera as a tile with an id and a name of its own.
const ID_SUFFIX = ':screen';
const SCREEN_SUFFIX = ' — screen';

const without = (text: string, suffix: string) =>
  text.endsWith(suffix) ? text.slice(0, -suffix.length) : text;

export const screenTileId = (peerId: string): string => peerId + ID_SUFFIX;
export const participantOf = (tileId: string): string => without(tileId, ID_SUFFIX);
export const screenTileName = (name: string): string => name + SCREEN_SUFFIX;
export const stripScreenSuffix = (name: string): string => without(name, SCREEN_SUFFIX);
