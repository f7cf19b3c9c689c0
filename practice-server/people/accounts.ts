import { createHash, randomBytes, scryptSync, timingSafeEqual } from 'node:crypto';
import { MAX_DISPLAY_NAME_LEN, MIN_DISPLAY_NAME_LEN } from '../../src/vocabulary/limits';
import { fakesSenderTag, sanitizeSingleLineName } from '../../src/vocabulary/people/names';
import type { CustomStatus, PresenceStatus, SelfUser } from '../../src/vocabulary/people/people';
import { newId } from '../ids';
import type { World } from '../world';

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
}

export function hashPassword(password: string, salt: Buffer = randomBytes(16)): Account['password'] {
  // Cheap parameters: accounts here are made by the dozen in tests and vanish with the process.
  return { salt, hash: scryptSync(password, salt, 32, { N: 1024 }) };
}

export function passwordMatches(account: Account, password: string): boolean {
  return timingSafeEqual(hashPassword(password, account.password.salt).hash, account.password.hash);
}

/** A typed display name without invisible characters; undefined when it isn't allowed. */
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

/** Whether both people share this. Whoever keeps it private doesn't see it of others either. */
export const bothShare = (
  what: 'readReceipts' | 'shareLastSeen',
  ...people: readonly [Account | undefined, Account | undefined]
): boolean => people.every((account) => account?.profile[what] !== false);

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
