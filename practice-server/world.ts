import { createHash, randomBytes, randomUUID, scryptSync, timingSafeEqual } from 'node:crypto';
import type { Frame } from '../src/vocabulary/chat/outbox';
import { MAX_DISPLAY_NAME_LEN, MIN_DISPLAY_NAME_LEN } from '../src/vocabulary/limits';
import { fakesSenderTag, sanitizeSingleLineName } from '../src/vocabulary/people/names';
import type { CustomStatus, Group, PresenceStatus, SelfUser } from '../src/vocabulary/people/people';
import type { AiState } from './aiRecords';
import type { CallRecord } from './calls';
import type { CommunityRecord } from './communityRecords';
import { newThread, type Thread } from './threads';

/** Everything the server knows; it lives and dies with the process. */
export interface World {
  readonly accounts: Map<string, Account>;
  readonly sessions: Map<string, Session>;
  /** Sign-up codes that are still good. */
  readonly inviteCodes: Set<string>;
  /** One-time codes by which a new device signs in, and whose account they open. */
  readonly linkCodes: Map<string, string>;
  readonly groups: Map<string, Group>;
  readonly communities: Map<string, CommunityRecord>;
  /** By conversation key: "dm:" and both ids, "group:" and "chan:" with theirs. */
  readonly threads: Map<string, Thread>;
  /** Invitations between friends, by room. */
  readonly calls: Map<string, CallRecord>;
  readonly callbacks: { fromUserId: string; toUserId: string; at: number }[];
  /** What AI tools hold and may do, by account. */
  readonly ai: Map<string, AiState>;
  /** Bots that take no commands at the moment. */
  readonly sleepingBots: Set<string>;
  /** By person and channel, the latest first. */
  readonly commandRecents: Map<string, readonly { botId: string; command: string; lastUsedAt: number }[]>;
  readonly reports: { by: string; userId: string; reason: string }[];
  now(): number;
}

export interface Account {
  readonly id: string;
  readonly email: string;
  password: { salt: Buffer; hash: Buffer };
  verified: boolean;
  displayName: string;
  discriminator: string;
  profile: Partial<SelfUser>;
  createdAt: number;
  status: PresenceStatus;
  customStatus: CustomStatus | null;
  lastSeen: number | null;
  readonly friends: Set<string>;
  /** People this account has asked to be friends. */
  readonly asked: Set<string>;
  readonly blocked: Set<string>;
  readonly mutes: Map<string, number>;
  readonly hidden: Set<string>;
}

export interface Session {
  readonly id: string;
  token: string;
  /** A rotated token that the device has not confirmed yet. */
  nextToken?: string;
  readonly accountId: string;
  label: string;
  platform: string;
  readonly createdAt: number;
  lastUsed: number;
  /** Where the device can be woken, and the key that seals what it is told. */
  push?: { readonly token: string; readonly notifKey?: string };
}

export function createWorld(now: () => number = Date.now): World {
  return {
    accounts: new Map(),
    sessions: new Map(),
    inviteCodes: new Set(),
    linkCodes: new Map(),
    groups: new Map(),
    communities: new Map(),
    threads: new Map(),
    calls: new Map(),
    callbacks: [],
    ai: new Map(),
    sleepingBots: new Set(),
    commandRecents: new Map(),
    reports: [],
    now,
  };
}

export const newId = (): string => randomUUID().replaceAll('-', '').slice(0, 20);
export const newToken = (): string => randomBytes(24).toString('base64url');

export function hashPassword(password: string, salt: Buffer = randomBytes(16)): Account['password'] {
  // Cheap parameters: accounts here are made by the dozen in tests and vanish with the process.
  return { salt, hash: scryptSync(password, salt, 32, { N: 1024 }) };
}

export function passwordMatches(account: Account, password: string): boolean {
  return timingSafeEqual(hashPassword(password, account.password.salt).hash, account.password.hash);
}

/** A name that somebody may take, without what can't be seen; nothing when it is no such name. */
export function readDisplayName(typed: string): string | undefined {
  const name = sanitizeSingleLineName(typed, typed.length);
  const fits = name.length >= MIN_DISPLAY_NAME_LEN && name.length <= MAX_DISPLAY_NAME_LEN;
  return fits && !name.includes('#') && !fakesSenderTag(name) ? name : undefined;
}

export interface NewAccount {
  readonly email: string;
  readonly password: string;
  readonly displayName: string;
  readonly verified?: boolean;
}

export function addAccount(
  world: World,
  { email, password, displayName, verified = false }: NewAccount,
): Account {
  const id = newId();
  const account: Account = {
    id,
    email: email.trim().toLowerCase(),
    password: hashPassword(password),
    verified,
    displayName,
    discriminator: freeNumber(world, displayName),
    profile: {},
    createdAt: world.now(),
    status: 'offline',
    customStatus: null,
    lastSeen: null,
    friends: new Set(),
    asked: new Set(),
    blocked: new Set(),
    mutes: new Map(),
    hidden: new Set(),
  };
  world.accounts.set(id, account);
  return account;
}

/** A number that nobody of the same name has; the name decides where the search starts. */
function freeNumber(world: World, displayName: string): string {
  const taken = new Set(
    [...world.accounts.values()].filter((a) => a.displayName === displayName).map((a) => a.discriminator),
  );
  const start = createHash('sha256').update(displayName).digest().readUInt16BE(0);
  for (let step = 0; step < 9999; step++) {
    const number = String(((start + step) % 9999) + 1).padStart(4, '0');
    if (!taken.has(number)) return number;
  }
  throw new Error('name-full');
}

export const handleOf = (account: Account): string => `${account.displayName}#${account.discriminator}`;

export function findByHandle(world: World, handle: string): Account | undefined {
  const wanted = handle.trim().toLowerCase();
  return [...world.accounts.values()].find((a) => handleOf(a).toLowerCase() === wanted);
}

export function findByEmail(world: World, email: string): Account | undefined {
  const wanted = email.trim().toLowerCase();
  return [...world.accounts.values()].find((a) => a.email === wanted);
}

export function openSession(
  world: World,
  accountId: string,
  label = 'Device',
  platform = 'android',
): Session {
  const at = world.now();
  const session = { id: newId(), token: newToken(), accountId, label, platform, createdAt: at, lastUsed: at };
  world.sessions.set(session.id, session);
  return session;
}

export function findSession(world: World, token: unknown): Session | undefined {
  if (typeof token !== 'string' || !token) return undefined;
  return [...world.sessions.values()].find((s) => s.token === token || s.nextToken === token);
}

export function selfOf(account: Account): SelfUser {
  return {
    lastIdentityChangeAt: null,
    ...account.profile,
    id: account.id,
    username: handleOf(account),
    displayName: account.displayName,
    customStatus: account.customStatus,
    ...(account.status === 'busy' ? { notificationsPaused: true } : {}),
  };
}

/** What anybody who may see the account sees of it. */
export function cardOf(account: Account) {
  return {
    userId: account.id,
    username: handleOf(account),
    displayName: account.displayName,
    ...(account.profile.avatarUrl ? { avatarUrl: account.profile.avatarUrl } : {}),
    ...(account.profile.avatarAccent ? { avatarAccent: account.profile.avatarAccent } : {}),
  };
}

export function threadOf(world: World, key: string): Thread {
  let thread = world.threads.get(key);
  if (!thread) {
    thread = newThread();
    world.threads.set(key, thread);
  }
  return thread;
}

export const dmKey = (a: string, b: string): string => `dm:${[a, b].sort().join(':')}`;

/** A text field of a frame; anything else reads as empty. */
export function text(frame: Frame, field: string): string {
  const value = frame[field];
  return typeof value === 'string' ? value : '';
}

export function number(frame: Frame, field: string): number | undefined {
  const value = frame[field];
  return typeof value === 'number' && Number.isFinite(value) ? value : undefined;
}

export function texts(frame: Frame, field: string): string[] {
  const value = frame[field];
  return Array.isArray(value) ? value.filter((v): v is string => typeof v === 'string') : [];
}
