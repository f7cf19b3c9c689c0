import { expect, test } from 'vitest';
import recorded from './recordedFormats.json';

const modules = import.meta.glob<object>(['./*/*.ts', '!./*/*.test.ts'], { eager: true });
const formats: Readonly<Record<string, unknown>> = Object.assign({}, ...Object.values(modules));

/** Bytes stand in the file as `{"$b": hex}`. */
const revived = (value: unknown) =>
  JSON.parse(JSON.stringify(value), (_, part) =>
    typeof part?.$b === 'string' ? Uint8Array.from(Buffer.from(part.$b, 'hex')) : part,
  );

// The recorded values come from a second program, which was written for this project and shares no code with the app.
// What other devices and earlier versions wrote must still open, so no value here ever changes: a new format gets values
// of its own.
test.each(recorded.map(([name, given, result]) => ({ name: String(name), given, result })))(
  '$name agrees with the recorded values',
  ({ name, given, result }) => {
    const format = formats[name] as (...given: readonly unknown[]) => unknown;
    expect(format(...revived(given))).toEqual(revived(result));
  },
);
