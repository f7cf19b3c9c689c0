// Every frame that the app sends, in one table for each synchroniser: its fields, and a word for what happens to it
// without a connection. The word also applies when the connection had died and nobody had noticed yet. The gateway
// gives a synchroniser the `send` for its own table; a frame that is in no table can't be sent.
import { given } from '../../vocabulary/given';

/**
 * - `now`: goes out at once or not at all. The sender asks again, or tells the person.
 * - `soon`: waits for as long as the person looks at the button they pressed. The sender follows it until the answer,
 *   and tells the person if none comes; nobody else does.
 * - `later`: the app's own requests and notes. They wait, identical ones only once. A sender that still needs one that
 *   was lost sends it again on the next connection.
 * - `once`: creates something or lets somebody in. It waits, but is never repeated: if it may be lost, the person is
 *   told.
 * - `repeated`: does no harm if it arrives twice. It is sent again until the server is known to have it.
 * - `kept`: like `repeated`, but it stays, however long it takes, until it is settled by the field that `knownBy`
 *   names.
 */
export type WithoutLine = 'now' | 'soon' | 'later' | 'once' | 'repeated' | 'kept';

/** How long a `soon` frame may wait. Later, it would take effect after the person has read that it failed. */
export const SOON_MS = 10_000;

interface Exceptions {
  /** Written only on a connection that is signed in; other `now` frames go out right after the hello. */
  readonly signedIn?: true;
  /** Dropped last when the outbox is full: it keeps somebody out, or the person wrote it. */
  readonly outlasts?: true;
  /**
   * Waiting frames of these `types` (by default its own) are dropped if they have the same value in the field `about`:
   * of two answers to one question the last one counts. Without `about`, all of them are dropped.
   */
  readonly replaces?: { readonly types?: readonly string[]; readonly about?: string };
  /** The field whose value identifies a `kept` frame when it is settled. */
  readonly knownBy?: string;
}

interface SentFrame<Fields extends object = object, Word extends WithoutLine = WithoutLine>
  extends Exceptions {
  readonly without: Word;
  /** Never set; it only carries the type of the fields. */
  readonly fields?: Fields;
}

type NoFields = Readonly<Record<never, never>>;
/** `Fields`, and any others that the sender adds, such as those that name a conversation. */
export type Open<Fields extends object = NoFields> = Fields & { readonly [field: string]: unknown };

const inWord =
  <Word extends WithoutLine>(without: Word) =>
  <Fields extends object = NoFields>(exceptions: Exceptions = {}): SentFrame<Fields, Word> => ({
    without,
    ...exceptions,
  });

export const now = inWord('now');
export const soon = inWord('soon');
export const later = inWord('later');
export const once = inWord('once');
export const repeated = inWord('repeated');
export const kept = inWord('kept');

export type SentTable = Readonly<Record<string, SentFrame>>;

type FieldsOf<Entry> = Entry extends SentFrame<infer Fields> ? Fields : never;

/** Makes one object type of an intersection, so that it can be passed as a `Frame`. */
type Flat<Fields> = { readonly [Field in keyof Fields]: Fields[Field] };

/** The frames of a table, or only those of some types. */
export type SentBy<Table extends SentTable, Type extends keyof Table = keyof Table> = {
  readonly [T in Type & string]: Flat<{ readonly type: T } & FieldsOf<Table[T]>>;
}[Type & string];

/** The types of a table that go out `soon`. */
export type SoonIn<Table extends SentTable> = {
  readonly [T in keyof Table & string]: Table[T] extends { readonly without: 'soon' } ? T : never;
}[keyof Table & string];

/** True when the frame was written to the socket at once; false when it waits, was dropped or is too large. */
export type Send<Table extends SentTable> = (frame: SentBy<Table>) => boolean;

/** Sends a frame by its type and fields, and leaves out fields that are undefined. */
export const sendGiven =
  <Table extends SentTable>(send: Send<Table>) =>
  <Type extends keyof Table & string>(type: Type, fields: FieldsOf<Table[Type]>): boolean =>
    send({ type, ...given(fields) } as SentBy<Table, Type>);

/** For a type that is in no table any more: an earlier version of the app may have saved such a frame. */
const UNKNOWN: SentFrame = { without: 'later' };

/** The tables of all synchronisers, looked up by frame type. */
export class SentFrames {
  private readonly known = new Map<string, SentFrame>();

  constructor(...tables: readonly SentTable[]) {
    for (const table of tables) this.add(table);
  }

  add(table: SentTable): void {
    for (const [type, frame] of Object.entries(table)) {
      const other = this.known.get(type);
      if (other && other !== frame) throw new Error(`Two tables differ on what becomes of ${type} frames`);
      this.known.set(type, frame);
    }
  }

  of(type: string): SentFrame {
    return this.known.get(type) ?? UNKNOWN;
  }
}
