import type { Account } from './people/accounts';
import type { Session } from './people/sessions';

/** All data of the server, kept in memory only. Accounts and sign-ins are here; every concern adds its own `part`. */
export interface World {
  readonly accounts: Map<string, Account>;
  readonly sessions: Map<string, Session>;
  /** Sign-up codes that are still good. */
  readonly inviteCodes: Set<string>;
  /** One-time codes with which a new device signs in, and the ids of their accounts. */
  readonly linkCodes: Map<string, string>;
  now(): number;
}

export function createWorld(now: () => number = Date.now): World {
  return { accounts: new Map(), sessions: new Map(), inviteCodes: new Set(), linkCodes: new Map(), now };
}

/**
 * Declares what a concern keeps with the world, or with one account or device:
 * `const groupsIn = part((_: World) => new Map<string, Group>())`, then `groupsIn(world)`.
 * It lasts as long as its owner, so a server that comes back with the same world finds it again.
 */
export function part<Owner extends object = never, Part = unknown>(
  make: (owner: Owner) => Part,
): (owner: Owner) => Part {
  const parts = new WeakMap<Owner, Part>();
  return (owner) => {
    if (!parts.has(owner)) parts.set(owner, make(owner));
    return parts.get(owner) as Part;
  };
}
