import type { Group } from '../../src/vocabulary/people/people';
import { releaseMedia } from '../media/mediaRecords';
import type { Account } from '../people/accounts';
import { part, type World } from '../world';
import { newThread, type Thread } from './threads';

/** Conversations by key: "dm:" with both user ids, "group:" or "chan:" with its own id. */
export const threadsIn = part((_: World) => new Map<string, Thread>());

export function threadOf(world: World, key: string): Thread {
  const threads = threadsIn(world);
  const thread = threads.get(key) ?? newThread();
  threads.set(key, thread);
  return thread;
}

export function forgetThread(world: World, key: string): void {
  releaseMedia(threadsIn(world).get(key)?.messages ?? [], world);
  threadsIn(world).delete(key);
}

export const dmKey = (a: string, b: string): string => `dm:${[a, b].sort().join(':')}`;

/** The account with this id, if that person is a friend. */
export const friendOf = (me: Account, id: string, world: World): Account | undefined =>
  me.friends.has(id) ? world.accounts.get(id) : undefined;

export const groupsIn = part((_: World) => new Map<string, Group>());

/** The conversations that a person has hidden, and the ends of their mutes, all by conversation id. */
export const shelfOf = part((_: Account) => ({
  hidden: new Set<string>(),
  mutes: new Map<string, number>(),
}));
