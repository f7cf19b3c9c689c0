import { beforeEach, expect, test, vi } from 'vitest';
import { page } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import type { CarryMedia } from '../../../media/send/forwardMedia';
import { middleOf, tap } from '../../../platform/doubles/finger';
import type { Attachment } from '../../../vocabulary/files/media';
import { ForwardSheet } from './ForwardSheet';
import type { ForwardDestination, ForwardSubject } from './forwarding';
import { usePhoneForwardSend } from './usePhoneForwardSend';

const ann: ForwardDestination = { place: { kind: 'dm', id: 'ann' }, name: 'Ann' };
const general: ForwardDestination = {
  place: { kind: 'channel', id: 'c', communityId: 'team' },
  name: 'general',
  subtitle: 'My Team',
};
const subject: ForwardSubject = {
  ref: 'dm:bob',
  messageId: 'm',
  body: 'Hello',
  authorName: 'Bob',
  attachments: [{} as Attachment],
  senderId: 'bob',
  priorDropped: 0,
};
const forwardOf = { ref: 'dm:bob', messageId: 'm' };

const post = vi.fn();
const onSent = vi.fn();
const carry = vi.fn<CarryMedia>();

beforeEach(() => {
  post.mockReset().mockReturnValue(true);
  onSent.mockReset();
  carry.mockReset();
});

interface ForwardProps {
  readonly what?: ForwardSubject;
  readonly carryMedia?: CarryMedia | null;
}

function Forward({ what = subject, carryMedia = carry }: ForwardProps) {
  const { state, send, retry, sendWithout } = usePhoneForwardSend({
    subject: what,
    carryMedia,
    post,
    onSent,
  });
  return (
    <div style={{ height: 900 }}>
      <ForwardSheet
        subject={what}
        destinations={[ann, general]}
        carriesMedia={carryMedia !== null}
        sending={state}
        onConfirm={send}
        onRetry={retry}
        onSendWithout={sendWithout}
        onClose={() => {}}
      />
    </div>
  );
}

const row = (ref: string) => page.getByTestId(`forward-dest-${ref}`);

test('if attachments can’t be forwarded, the text is sent alone and the person knows it', async () => {
  await render(<Forward carryMedia={null} />);
  // The second half of a slow double tap on the button that opened the sheet sends nothing.
  const place = middleOf(row('dm:ann').element());
  tap(place);
  // But a finger can scroll the list at once.
  expect(page.getByTestId('forward-destinations').element()).toContainElement(
    document.elementFromPoint(...place) as HTMLElement,
  );
  await expect
    .element(page.getByTestId('forward-attachment-warning'))
    .toHaveTextContent("The attachment won't be forwarded — only the text.");
  await page.getByTestId('forward-search').fill(' team ');
  expect(row('dm:ann').elements()).toHaveLength(0);
  await page.getByRole('button', { name: 'Channel general in My Team' }).click();
  expect(post.mock.calls).toEqual([[general, { forwardOf }]]);
  expect(onSent.mock.calls).toEqual([[general, 1]]);
  await page.getByTestId('forward-search').fill('x ');
  await expect.element(page.getByText('No conversation matches “x”.')).toBeVisible();
});

test('attachments that are not ready are tried again, or left behind', async () => {
  carry.mockResolvedValue({
    problem: { text: 'Not yet', retryable: true, without: { mode: 'drop', count: 1 } },
  });
  await render(<Forward />);
  await row('dm:ann').click();
  await expect.element(page.getByRole('alert')).toHaveTextContent('Not yet');

  let arrive: (carried: Awaited<ReturnType<CarryMedia>>) => void = () => {};
  carry.mockReturnValueOnce(
    new Promise((resolve) => {
      arrive = resolve;
    }),
  );
  await page.getByTestId('forward-retry').click();
  await expect.element(row('dm:ann')).toHaveFocus();
  await expect.element(row('dm:ann')).toHaveTextContent('Forwarding the attachments…');
  await row('chan:c').click({ force: true });
  expect(carry).toHaveBeenCalledTimes(2);
  arrive({ problem: { text: 'Still not', retryable: false, without: { mode: 'none', count: 1 } } });

  await page.getByTestId('forward-without').click();
  expect(post.mock.calls).toEqual([[ann, { forwardOf }]]);
  expect(carry.mock.calls.map(([, , mode]) => mode)).toEqual(['wait', 'wait']);
  expect(onSent.mock.calls).toEqual([[ann, 1]]);
});

test('a forward ends when another message is chosen, and a failure is reported', async () => {
  let arrive: () => void = () => {};
  const discard = vi.fn();
  carry.mockReturnValueOnce(
    new Promise((resolve) => {
      arrive = () => resolve({ extras: {}, leftBehind: 0, discard });
    }),
  );
  const screen = await render(<Forward />);
  await row('dm:ann').click();
  await screen.rerender(<Forward what={{ ...subject, messageId: 'n' }} />);
  await expect.element(row('dm:ann')).toHaveAttribute('aria-label', 'Direct message, Ann');
  expect(carry.mock.lastCall?.[3].aborted).toBe(true);
  arrive();
  await vi.waitFor(() => expect(discard).toHaveBeenCalled());
  expect(post).not.toHaveBeenCalled();

  vi.spyOn(console, 'error').mockImplementationOnce(() => {});
  carry.mockRejectedValueOnce(new Error('broken'));
  await row('dm:ann').click();
  await expect.element(page.getByRole('alert')).toHaveTextContent("Couldn't forward just now.");
});
