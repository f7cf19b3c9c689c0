import { describe, expect, it } from 'vitest';
import {
  type BotCommandOption,
  coerceArg,
  formatInvocation,
  optionTypeLabel,
  validateCommandArgs,
} from './botCommands';

const option = (type: string, more: Partial<BotCommandOption> = {}): BotCommandOption => ({
  name: 'n',
  description: '',
  type,
  required: false,
  ...more,
});
const sizes = option('string', {
  choices: [
    { name: 'Small', value: 's' },
    { name: 'Large', value: 'l' },
  ],
});

describe('what a person types for an option', () => {
  it.each<[BotCommandOption, string, unknown]>([
    [option('integer', { max: 10 }), ' 42 ', 'n must be at most 10'],
    [option('integer'), '4.0', 'n must be a whole number'],
    [option('integer'), '9007199254740992', 'n must be a whole number'],
    [option('number'), '1e3', 1000],
    [option('number'), '.5', 0.5],
    [option('number'), '1e400', 'n must be a number'],
    [option('number'), '0x10', 'n must be a number'],
    [option('boolean'), 'YES', true],
    [option('boolean'), '0', false],
    [option('boolean'), 'maybe', 'n must be yes or no'],
    [option('string'), ' ', "n can't be empty"],
    [option('string'), 'x'.repeat(1001), 'n is too long (1000 characters at most)'],
    [sizes, 'large', 'l'],
    [sizes, 'L', 'l'],
    [sizes, 'huge', 'n must be one of: Small, Large'],
    [option('integer', { choices: [{ name: 'Two', value: 2 }] }), '2', 2],
    [option('colour'), 'red', 'n has the wrong type (colour)'],
  ])('%j: %s', (opt, typed, expected) => {
    const result = coerceArg(opt, typed);
    expect(result.ok ? result.value : result.error).toBe(expected);
  });
});

describe('the arguments of a command', () => {
  const command = {
    name: 'roll',
    description: '',
    options: [
      option('integer', { name: 'sides', required: true, min: 2 }),
      option('string', { name: 'why' }),
    ],
  };
  const check = (...given: [string, string | number][]) => {
    const result = validateCommandArgs(
      command,
      given.map(([name, value]) => ({ name, value })),
    );
    return result.ok ? result.args.map((a) => a.name) : result.error;
  };
  it.each([
    ['come in the declared order', check(['why', 'luck'], ['sides', 6]), ['sides', 'why']],
    ['name no unknown option', check(['x'.repeat(60), 1]), `/roll has no option called ${'x'.repeat(40)}`],
    ['come once', check(['why', 'a'], ['why', 'b']), 'why was given twice'],
    ['miss nothing that is required', check(['why', 4]), 'sides is required'],
    ['have their type', check(['sides', '6']), 'sides has the wrong type (whole number, at least 2)'],
    ['keep their bounds', check(['sides', 1]), 'sides must be at least 2'],
  ])('%s', (_, actual, expected) => {
    expect(actual).toEqual(expected);
  });
});

it('spells an invocation so that its values can be told apart', () => {
  const args = [
    { name: 'a', value: '' },
    { name: 'b', value: 'say "hi"' },
    { name: 'c', value: true },
  ];
  expect(formatInvocation('x', args)).toBe(`/x a:"" b:"say 'hi'" c:true`);
  expect(formatInvocation('x')).toBe('/x');
  expect(optionTypeLabel(option('number', { min: 1, max: 6 }))).toBe('number, 1–6');
});
