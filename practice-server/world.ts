import type { Account } from './people/accounts';
import type { Session } from './people/sessions';

/** Everything the server knows; it lives and dies with the process. Here stand people and their ways in. */
export interface World {
  readonly accounts: Map<string, Account>;
  readonly sessions: Map<string, Session>;
  /** Sign-up codes that are still good. */
  readonly inviteCodes: Set<string>;
  /** One-time codes by which a new device signs in, and whose account they open. */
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
