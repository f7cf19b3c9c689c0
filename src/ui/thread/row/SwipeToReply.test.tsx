import { ScrollView, View } from 'react-native';
import { beforeEach, expect, test, vi } from 'vitest';
import { cdp, page } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import { Text } from '../../Text';
import { sampleConversation, sampleMessage } from '../doubles/sampleThread';
import { ThreadScreen } from '../ThreadScreen';
import { claimsSwipe, SwipeToReply, swipeOffset } from './SwipeToReply';

const onReply = vi.fn();
const pulse = vi.spyOn(navigator, 'vibrate').mockReturnValue(true);

beforeEach(() => {
  onReply.mockClear();
  pulse.mockClear();
});

/** Moves a finger over the row. The events come from the browser itself, which may take the move for scrolling. */
async function drag(...path: readonly (readonly [dx: number, dy: number])[]) {
  const { left, top } = page.getByText('Hello').element().getBoundingClientRect();
  // The page of the test is drawn smaller, in a frame.
  const frame = window.frameElement!.getBoundingClientRect();
  const scale = frame.width / window.innerWidth;
  const at = (dx: number, dy: number) => ({
    x: frame.left + (left + 5 + dx) * scale,
    y: frame.top + (top + 5 + dy) * scale,
  });
  const session = cdp() as unknown as { send(method: string, params: object): Promise<void> };
  const send = (type: string, touchPoints: object[]) =>
    session.send('Input.dispatchTouchEvent', { type, touchPoints });
  const move = async (...points: typeof path) => {
    for (const [dx, dy] of points) await send('touchMove', [at(dx, dy)]);
  };
  await send('touchStart', [at(0, 0)]);
  await move(...path);
  return { move, release: () => send('touchEnd', []) };
}

const Thread = ({ reply }: { reply?: () => void }) => (
  <ScrollView style={{ height: 200 }} testID="list">
    <View style={{ height: 100 }} />
    <SwipeToReply onReply={reply}>
      <Text>Hello</Text>
    </SwipeToReply>
    <View style={{ height: 600 }} />
  </ScrollView>
);

async function openThread(message?: Parameters<typeof sampleMessage>[1]) {
  const messages = [sampleMessage(1, { body: 'Hello', fromUserId: 'ann', replyTo: undefined, ...message })];
  await render(
    <div style={{ display: 'flex', height: 800, width: 400 }}>
      <ThreadScreen conversation={sampleConversation({ history: { messages } })} onBack={() => {}} />
    </div>,
  );
  await expect.element(page.getByText('Hello')).toBeInViewport();
}

const shiftOfRow = () => {
  const row = page.getByText('Hello').element().parentElement!;
  return new DOMMatrix(getComputedStyle(row).transform).m41;
};

test('a row that is pulled far enough starts a reply when it is let go, and the phone vibrates each time it gets there', async () => {
  await render(<Thread reply={onReply} />);
  const { release } = await drag([20, 2], [60, 2], [40, 2], [100, 2]);
  await expect.poll(shiftOfRow).toBeCloseTo(56 + 44 / 3, 1);
  expect(pulse.mock.calls).toEqual([[18], [18]]);
  expect(onReply).not.toHaveBeenCalled();
  await release();
  await expect.poll(() => onReply).toHaveBeenCalledOnce();
  await expect.poll(shiftOfRow).toBe(0);
});

test('a row starts no reply if it is pulled back, scrolled, or can’t be replied to', async () => {
  const screen = await render(<Thread reply={onReply} />);
  await (await drag([20, 0], [70, 0], [40, 0])).release();
  expect(pulse).toHaveBeenCalledOnce();

  const scrolling = await drag([5, -60], [8, -120]);
  await expect.poll(() => page.getByTestId('list').element().scrollTop).toBeGreaterThan(0);
  await scrolling.move([80, -70]);
  await scrolling.release();

  await screen.rerender(<Thread />);
  await (await drag([20, 0], [100, 0])).release();
  expect(shiftOfRow()).toBe(0);
  expect(onReply).not.toHaveBeenCalled();
});

test.each([
  ['can be read', undefined, true],
  ['is shut', { unopened: 'muted' }, false],
] as const)('a secret message that %s', async (_, sealed, isAnswered) => {
  await openThread({ sealed });
  await (await drag([20, 0], [100, 0])).release();
  await expect.poll(() => page.getByText(/^Replying to/).elements().length > 0).toBe(isAnswered);
});

test('a finger that was held until the actions opened starts no reply', async () => {
  await openThread();
  const { move, release } = await drag();
  await expect.element(page.getByRole('dialog', { name: 'Message actions' })).toBeVisible();
  await move([20, 0], [100, 0]);
  await release();
  expect(pulse).not.toHaveBeenCalled();
  expect(page.getByText(/^Replying to/).elements()).toEqual([]);
});

test('scrolling back a long line of code does not pull the row, not even past its beginning', async () => {
  await render(
    <SwipeToReply onReply={onReply}>
      <ScrollView horizontal testID="code" style={{ width: 200 }}>
        <Text style={{ width: 900, marginLeft: 50 }}>Hello</Text>
      </ScrollView>
    </SwipeToReply>,
  );
  const code = page.getByTestId('code').element();
  code.scrollLeft = 30;
  const { release } = await drag([20, 0], [50, 0], [120, 0]);
  await expect.poll(() => code.scrollLeft).toBe(0);
  await release();
  expect(onReply).not.toHaveBeenCalled();
  await (await drag([20, 0], [100, 0])).release();
  await expect.poll(() => onReply).toHaveBeenCalledOnce();
});

test('only a mostly sideways move to the right is a pull', () => {
  expect([claimsSwipe(15, 7), claimsSwipe(15, 8), claimsSwipe(14, 0), claimsSwipe(-40, 0)]).toEqual([
    true,
    false,
    false,
    false,
  ]);
  expect([-20, 56, 300].map(swipeOffset)).toEqual([0, 56, 88]);
});
