// What the person last said in each chat on forwarding out of it. The message that says it may be one of many that
// nobody has loaded since.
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
