import { expect } from 'vitest';
import type { Guest } from './guest';

/** Waits until everybody in the room sees and hears what all the others there are sending. */
export async function expectAllWell(guests: readonly Guest[], story = ''): Promise<void> {
  const inside = guests.filter(({ isIn }) => isIn);
  await Promise.all(
    inside.map((guest) => {
      const others = inside.filter((other) => other !== guest);
      const expected = Object.fromEntries(others.map(({ name, shown }) => [name, shown]));
      return expect
        .poll(() => guest.look(), { message: `as ${guest.name} sees it\n${story}` })
        .toEqual(expected);
    }),
  );
}
