// Names of Direct-only items: the server must not learn them, so this device remembers them.
import type { Folder } from '../../platform/storage/files';
import { cleanDirectName } from '../../vocabulary/files/directTile';
import { remember } from '../../vocabulary/maps';

const FILE = 'direct-names.json';
const MAX_NAMES = 2000;

function* pairsOf(text: string): Generator<readonly [string, string]> {
  const list: unknown = JSON.parse(text);
  if (!Array.isArray(list)) return;
  for (const pair of list) {
    const name = Array.isArray(pair) ? cleanDirectName(pair[1]) : undefined;
    if (name && typeof pair[0] === 'string') yield [pair[0], name];
  }
}

export function createDirectNames(media: () => Folder) {
  const names = new Map<string, string>();
  let loading: Promise<void> | null = null;
  let life = 0;

  const load = async () => {
    const born = life;
    const bytes = await media().read(FILE);
    if (!bytes || life !== born) return;
    // Names remembered while the file was being read are newer.
    const newer = [...names];
    for (const [id, name] of pairsOf(new TextDecoder().decode(bytes))) names.set(id, name);
    for (const [id, name] of newer) remember(names, id, name, MAX_NAMES);
  };
  const loaded = () => {
    loading ??= load().catch(() => {});
    return loading;
  };
  const save = () =>
    void loaded()
      .then(() => media().write(FILE, new Blob([JSON.stringify([...names])])))
      .catch(() => {});

  return {
    loaded,
    ids: () => [...names.keys()],
    nameOf: (mediaId: string) => names.get(mediaId) ?? null,
    remember(mediaId: string, name: string) {
      const clean = cleanDirectName(name);
      if (!clean) return;
      remember(names, mediaId, clean, MAX_NAMES);
      save();
    },
    forget(mediaIds: readonly string[]) {
      // Some of these names may not have been read from disk yet.
      void loaded().then(() => {
        const known = mediaIds.filter((id) => names.delete(id));
        if (known.length > 0) save();
      });
    },
    /** Clears the memory only; the file is deleted with the media folder. */
    clear() {
      life++;
      names.clear();
    },
  };
}
