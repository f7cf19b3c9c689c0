// Readers check the server's frames once, as they arrive. A reader gives the value as the app may use it: the very same
// object where nothing was wrong with it.

import { type CalendarDay, isCalendarDay } from '../vocabulary/dates/calendar';
import { isValidTimeZone } from '../vocabulary/dates/zones';
import { oneLine } from '../vocabulary/text';

const FIRST_TIME = Date.UTC(1000, 0, 1);
const LAST_TIME = Date.UTC(9999, 0, 1);

/**
 * Gives undefined for a value that can't be used. `lack`, for the log, hears the names of the fields for want of which
 * that or something within it is left out; the innermost comes first.
 */
export type Reader<T> = (value: unknown, lack?: (field: string) => void) => T | undefined;

export type ReadBy<R> = R extends Reader<infer T> ? T : never;

/** A field that may be missing; one that can't be used counts as missing. */
export interface Maybe<T> {
  readonly maybe: Reader<T>;
}

type Shape = Readonly<Record<string, Reader<unknown> | Maybe<unknown>>>;

/** The type of what `fields` reads by this shape. */
export type Read<S extends Shape> = {
  readonly [K in keyof S as S[K] extends Maybe<unknown> ? never : K]: S[K] extends Reader<infer T>
    ? T
    : never;
} & {
  readonly [K in keyof S as S[K] extends Maybe<unknown> ? K : never]?: S[K] extends Maybe<infer T>
    ? T
    : never;
};

/** A reader for every field of a type, so that none is forgotten. */
type ShapeOf<T> = {
  readonly [K in keyof T]-?: Partial<Pick<T, K>> extends Pick<T, K>
    ? Maybe<Exclude<T[K], undefined>>
    : Reader<T[K]>;
};

type Fields = Readonly<Record<string, unknown>>;
const isFields = (value: unknown): value is Fields =>
  typeof value === 'object' && value !== null && !Array.isArray(value);

export const text: Reader<string> = (value) => (typeof value === 'string' ? value : undefined);
/** A name or a title: line breaks in it become spaces. */
export const line: Reader<string> = (value) => (typeof value === 'string' ? oneLine(value) : undefined);
export const number: Reader<number> = (value) => (Number.isFinite(value) ? (value as number) : undefined);
/** A moment in a year of four digits. Any other could not be drawn as a date, and a screen would fail over it. */
export const time: Reader<number> = (value) =>
  typeof value === 'number' && value >= FIRST_TIME && value < LAST_TIME ? value : undefined;
export const day: Reader<CalendarDay> = (value) =>
  typeof value === 'string' && isCalendarDay(value) ? value : undefined;
export const zone: Reader<string> = (value) =>
  typeof value === 'string' && isValidTimeZone(value) ? value : undefined;
export const truth: Reader<boolean> = (value) => (typeof value === 'boolean' ? value : undefined);
/** True only for exactly `true`; anything else, a missing field too, counts as false. */
export const flag: Reader<boolean> = (value) => value === true;
/** For records whose fields only the server and the screens know. */
export const anyFields: Reader<Fields> = (value) => (isFields(value) ? value : undefined);
export const anything: Reader<unknown> = (value) => value;

export const oneOf =
  <const T extends string>(known: readonly T[]): Reader<T> =>
  (value) =>
    known.includes(value as T) ? (value as T) : undefined;

export const maybe = <T>(reader: Reader<T>): Maybe<T> => ({ maybe: reader });

/** Gives `fallback` for a value that is missing or can't be used. */
export const or =
  <T>(reader: Reader<T>, fallback: NoInfer<T>): Reader<T> =>
  (value, lack) =>
    reader(value, lack) ?? fallback;

export const orNull = <T>(reader: Reader<T>): Reader<T | null> => or<T | null>(reader, null);

/** The first reader that can use the value reads it. */
export const either =
  <A, B>(first: Reader<A>, second: Reader<B>): Reader<A | B> =>
  (value, lack) =>
    first(value) ?? second(value, lack);

/** Leaves out the entries that can't be used. */
export const list =
  <T>(reader: Reader<T>): Reader<readonly T[]> =>
  (value, lack) => {
    if (!Array.isArray(value)) return undefined;
    // Nearly always every entry is valid, and the same array can be given back.
    let sound = 0;
    while (sound < value.length && reader(value[sound]) === value[sound]) sound++;
    if (sound === value.length) return value;
    return value.map((entry) => reader(entry, lack)).filter((entry) => entry !== undefined);
  };

/** An object whose keys are ids. */
export const byId =
  <T>(reader: Reader<T>): Reader<Readonly<Record<string, T>>> =>
  (value, lack) => {
    if (!isFields(value)) return undefined;
    const sound = (held: unknown) => reader(held, lack) === held;
    if (Object.values(value).every(sound)) return value as Readonly<Record<string, T>>;
    return Object.fromEntries(Object.entries(value).filter(([, held]) => sound(held))) as Record<string, T>;
  };

export function fields<S extends Shape>(shape: S): Reader<Read<S>> {
  const needed: (readonly [string, Reader<unknown>])[] = [];
  const others = new Map<string, Reader<unknown>>();
  for (const [key, reader] of Object.entries(shape)) {
    if ('maybe' in reader) others.set(key, reader.maybe);
    else needed.push([key, reader]);
  }
  return (value, lack) => {
    if (!isFields(value)) return undefined;
    let changed: Record<string, unknown> | null = null;
    for (const [key, reader] of needed) {
      const held = value[key];
      const read = reader(held, lack);
      if (read === undefined) {
        lack?.(key);
        return undefined;
      }
      if (read === held) continue;
      changed ??= { ...value };
      changed[key] = read;
    }
    for (const key in value) {
      const reader = others.get(key);
      if (!reader) continue;
      const read = reader(value[key], lack);
      if (read === value[key]) continue;
      changed ??= { ...value };
      if (read === undefined) delete changed[key];
      else changed[key] = read;
    }
    return (changed ?? value) as Read<S>;
  };
}

/** Like `fields`, for a named type: the compiler checks that no field is forgotten. */
export const record = <T extends object>(shape: ShapeOf<T>): Reader<T> =>
  fields(shape as unknown as Shape) as unknown as Reader<T>;
