import { isResetId } from '../../e2e/roster/statements';
import { type StoreCell, UNREADABLE } from '../../state/storeCell';
import { isObject } from '../../vocabulary/jsonObject';
import type { KeptVeto, KeptVetoes } from './resets';

const isVeto = (value: unknown): value is KeptVeto =>
  isObject(value) &&
  isResetId(value.resetId) &&
  [value.userId, value.sig, value.serverUrl].every((text) => typeof text === 'string') &&
  Number.isSafeInteger(value.landsAt);

function read(text: string): readonly KeptVeto[] {
  try {
    const stored: unknown = JSON.parse(text);
    return Array.isArray(stored) ? stored.filter(isVeto) : [];
  } catch {
    return [];
  }
}

export const createKeptVetoes = (cell: StoreCell): KeptVetoes => ({
  async load() {
    const stored = await cell.read();
    if (stored === UNREADABLE) throw new Error('The vetoes can not be read now');
    return stored === null ? [] : read(stored);
  },
  async save(vetoes) {
    await (vetoes.length > 0 ? cell.write(JSON.stringify(vetoes)) : cell.delete());
  },
});
