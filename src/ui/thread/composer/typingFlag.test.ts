import { expect, test } from 'vitest';
import { createFakeClock } from '../../../platform/doubles/clock';
import { TYPING_AUTOCLEAR_MS } from '../../../vocabulary/chat/timing';
import { TypingFlag } from './typingFlag';

test('others see that somebody is typing for as long as they do, and no longer once they pause', async () => {
  const clock = createFakeClock();
  const said: { isTyping: boolean; at: number }[] = [];
  const flag = new TypingFlag((isTyping) => said.push({ isTyping, at: clock.now() }), clock);
  for (let i = 0; i < 20; i++) {
    flag.note('x'.repeat(i + 1));
    await clock.advance(1500);
  }
  await clock.advance(10_000);
  const ends = said.pop()!;
  expect(ends.isTyping).toBe(false);
  expect(said.length).toBeLessThan(10);
  for (const [i, { isTyping, at }] of said.entries()) {
    expect([isTyping, (said[i + 1] ?? ends).at - at <= TYPING_AUTOCLEAR_MS]).toEqual([true, true]);
  }
});
