// Whether the person last allowed forwarding out of each chat. It is stored because the message that says so may be too
// old to be loaded.
import type { VaultCore } from './core';
import type { ForwardingWord } from './types';

export async function forwardingWords(
  core: VaultCore,
  userId: string,
): Promise<ReadonlyMap<string, ForwardingWord>> {
  return new Map((await core.load(userId))?.forwardingWords);
}

export async function keepForwardingWord(
  core: VaultCore,
  userId: string,
  contactId: string,
  word: ForwardingWord,
): Promise<void> {
  const record = await core.load(userId);
  if (!record) return;
  const words = new Map(record.forwardingWords).set(contactId, word);
  await core.save({ ...record, forwardingWords: [...words] });
}
