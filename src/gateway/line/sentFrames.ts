// What the app sends, as a table for each area: the fields of every frame, and in a word what becomes of it without a
// connection. The word also holds where the line had died and nobody had noticed yet. An area gets its `send` for its
// own table from the gateway; a frame that stands in none can't be sent.
import { given } from '../../vocabulary/given';

/**
 * - `now`: goes out at once or not at all. Whoever sends it asks again, or tells the person.
 * - `soon`: waits as long as the person looks at their press. Whoever sends it follows the press until its answer, and
 *   tells the person if none comes: nobody else does.
 * - `later`: the app's own questions and notes. They wait, the same one once; whoever still needs one that was lost
 *   sends it anew on the next connection.
 * - `once`: creates or lets in. It waits, but is never repeated: if it may be lost, the person is told.
 * - `repeated`: does no harm twice. It goes out until the server is known to have it.
 * - `kept`: like that, however long it takes, and until somebody settles it by what `knownBy` names.
 */
export type WithoutLine = 'now' | 'soon' | 'later' | 'once' | 'repeated' | 'kept';

/** How long somebody looks at a press that goes out `soon`: what waits longer would come after they read that it failed. */
export const SOON_MS = 10_000;

interface Exceptions {
  /** The server takes it only from a connection that is signed in; others of its word go out right after the hello. */
  readonly signedIn?: true;
  /** Makes room last: it keeps somebody out, or the person wrote it. */
  readonly outlasts?: true;
  /**
   * Takes the place of what still waits of these types, or of its own, and says the same of `about`: of two answers to
   * one question the last one counts. Without `about` there is only one such question.
   */
  readonly replaces?: { readonly types?: readonly string[]; readonly about?: string };
  /** The field by which `kept` ones are settled. */
  readonly knownBy?: string;
}

export interface SentFrame<Fields extends object = object, Word extends WithoutLine = WithoutLine>
  extends Exceptions {
  readonly without: Word;
  /** For the types alone. */
  readonly fields?: Fields;
}

type NoFields = Readonly<Record<never, never>>;
/** These, and others that whoever sends the frame has at hand: what names a conversation, or what changes. */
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

/** As one object, so that it counts as a frame where any will do. */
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

/** Sends by type and fields; those without a value are left out. */
export const sendGiven =
  <Table extends SentTable>(send: Send<Table>) =>
  <Type extends keyof Table & string>(type: Type, fields: FieldsOf<Table[Type]>): boolean =>
    send({ type, ...given(fields) } as SentBy<Table, Type>);

/** Of a type that no table knows any more, as an earlier version may have saved it. */
const UNKNOWN: SentFrame = { without: 'later' };

/** What is known of the frames that go out, by their types. */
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
