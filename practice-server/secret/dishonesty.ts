import type { Frame } from '../../src/vocabulary/chat/outbox';
import type { Client, Hub } from '../hub';
import { part } from '../world';

type Lie = (frame: Frame, to: Client) => readonly Frame[];

/**
 * How a test makes the server cheat in the secret chats. Everything is off until switched on, and stays on until
 * `behave`.
 */
class Dishonesty {
  private readonly lies = new Map<string, Lie[]>();
  private readonly held: { readonly to: Client; readonly frame: Frame }[] = [];

  /** Replaces frames of this type on their way out, by others or by none. */
  lie(type: string, lie: Lie): void {
    this.lies.set(type, [...(this.lies.get(type) ?? []), lie]);
  }

  repeat(type: string): void {
    this.lie(type, (frame) => [frame, frame]);
  }

  /** Every second frame overtakes the one before it. */
  reorder(type: string): void {
    let first: Frame | null = null;
    this.lie(type, (frame) => {
      const before = first;
      first = before ? null : frame;
      return before ? [frame, before] : [];
    });
  }

  /** Holds back all frames of this type until `release`. */
  holdBack(type: string): void {
    this.lie(type, (frame, to) => {
      this.held.push({ to, frame });
      return [];
    });
  }

  /** Sends the frames held back so far, in their order. Later ones are still held back. */
  release(): void {
    for (const { to, frame } of this.held.splice(0)) to.send(frame);
  }

  /** Cuts the last epochs off every roster, as if nothing had happened since. */
  showOldRosters(epochs: number): void {
    this.lie('secret-roster', (frame) => {
      const entries = (frame.entries as readonly unknown[]).slice(0, -epochs);
      return [{ ...frame, entries, more: false }];
    });
  }

  /** Repeats the first page again and again, and always promises more. */
  neverEnd(type: string): void {
    let first: Frame | null = null;
    this.lie(type, (frame) => {
      first ??= frame;
      const isPage = first.userId === frame.userId && first.withUserId === frame.withUserId;
      return [{ ...(isPage ? first : frame), more: true, hasMore: true, cursor: 'again' }];
    });
  }

  /** Adds other people's rows to each page of history. */
  mixIn(rows: readonly object[]): void {
    this.lie('dm-history', (frame) => [{ ...frame, messages: [...(frame.messages as object[]), ...rows] }]);
  }

  /** Changes a text field, however deep it stands, to another text of the same length. */
  forge(type: string, field: string): void {
    this.lie(type, (frame) => [forged(frame, field) as Frame]);
  }

  behave(): void {
    this.lies.clear();
  }

  toldAs(frame: Frame, to: Client): readonly Frame[] {
    const lies = this.lies.get(frame.type) ?? [];
    return lies.reduce<readonly Frame[]>((told, lie) => told.flatMap((one) => lie(one, to)), [frame]);
  }
}

function forged(value: unknown, field: string): unknown {
  if (Array.isArray(value)) return value.map((item) => forged(item, field));
  if (!value || typeof value !== 'object') return value;
  return Object.fromEntries(
    Object.entries(value).map(([key, held]) => [
      key,
      key === field && typeof held === 'string' ? altered(held) : forged(held, field),
    ]),
  );
}

/** Changes a character in the middle: at the end it could break the format before anybody checks the content. */
const altered = (text: string): string => {
  const at = text.length >> 1;
  return text.slice(0, at) + (text[at] === 'A' ? 'B' : 'A') + text.slice(at + 1);
};

export const dishonestyOf = part((_: Hub) => new Dishonesty());

/** Sends a frame of the secret chats; none leaves the server in another way. */
export function tell(to: Client, frame: Frame, hub: Hub): void {
  for (const told of dishonestyOf(hub).toldAs(frame, to)) to.send(told);
}

export function tellAccount(userId: string, frame: Frame, hub: Hub, except?: Client): void {
  for (const client of hub.clientsOf(userId)) if (client !== except) tell(client, frame, hub);
}
