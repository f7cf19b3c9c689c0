import { afterEach, expect, test, vi } from 'vitest';
import { page } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import { AnimatedEmoji } from './animatedEmoji';

const still = (k: unknown) => ({ a: 0, k });
const square = {
  ty: 4,
  ip: 0,
  op: 20,
  st: 0,
  ks: { o: still(100), r: still(0), p: still([5, 5]), a: still([0, 0]), s: still([100, 100]) },
  shapes: [
    { ty: 'rc', p: still([0, 0]), s: still([9, 9]), r: still(0) },
    { ty: 'fl', c: still([1, 0, 0, 1]), o: still(100) },
  ],
};
const document = { v: '5.7.0', fr: 60, ip: 0, op: 20, w: 10, h: 10, assets: [], layers: [square] };

afterEach(() => vi.unstubAllGlobals());

test('an emoji moves once, and once more at each tap', async () => {
  vi.stubGlobal('fetch', async () => Response.json(document));
  const { container, rerender } = await render(<AnimatedEmoji char="❤️" size={40} />);
  const emoji = page.getByRole('img', { name: '❤️ (tap to replay)' });
  let started = 0;
  new MutationObserver((changes) => {
    for (const { addedNodes } of changes)
      for (const node of addedNodes) if (node.nodeName === 'svg') started++;
  }).observe(container, { childList: true, subtree: true });
  const plays = async (times: number) => {
    await expect.poll(() => started).toBe(times);
    await expect.poll(() => container.querySelector('svg')).toBeNull();
    await expect.element(page.getByText('❤️')).toBeVisible();
  };
  await plays(1);
  await emoji.click();
  await plays(2);
  // Its message is being sent.
  await rerender(<AnimatedEmoji key="unsent" waits char="❤️" size={40} />);
  await new Promise((resolve) => setTimeout(resolve, 300));
  expect(started).toBe(2);
});
