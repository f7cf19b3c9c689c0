import { expect, test, vi } from 'vitest';
import { page } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import type { CallEvent } from '../../../vocabulary/callRows';
import { CallLogRow } from './CallLogRow';

const event: CallEvent = {
  id: 'e',
  ts: new Date(2024, 4, 2, 14, 3).getTime(),
  callerId: 'me',
  calleeId: 'ann',
  outcome: 'missed',
  kind: 'video',
  durationSec: 0,
};

test('an unanswered call offers, once, to ask for a call back', async () => {
  const onAsk = vi.fn();
  const row = (more: Partial<CallEvent>) => (
    <CallLogRow event={{ ...event, ...more }} selfUserId="me" gapAbove={false} onAskCallBack={onAsk} />
  );
  const screen = await render(row({}));
  await expect.element(page.getByRole('img', { name: 'No answer, 14:03' })).toBeVisible();
  const ask = page.getByTestId('call-row-ask');
  await ask.click();
  await ask.click({ force: true });
  expect(onAsk).toHaveBeenCalledOnce();
  await expect.element(ask).toHaveTextContent('Asked them to call you back');
  await screen.rerender(row({ callerId: 'ann' }));
  await expect.element(page.getByText('Missed call · 14:03')).toBeVisible();
  await expect.element(ask).not.toBeInTheDocument();
});

test('calling back is possible only while no other call is running', async () => {
  const onCallBack = vi.fn();
  const row = (callBackDisabled: boolean) => (
    <CallLogRow
      event={{ ...event, outcome: 'answered', durationSec: 3725 }}
      selfUserId="ann"
      gapAbove
      onCallBack={onCallBack}
      callBackDisabled={callBackDisabled}
    />
  );
  const screen = await render(row(true));
  await expect.element(page.getByText('Incoming video call · 1h 2m · 14:03')).toBeVisible();
  const button = page.getByRole('button', { name: 'Call back' });
  await button.click({ force: true });
  expect(onCallBack).not.toHaveBeenCalled();
  await screen.rerender(row(false));
  await button.click();
  expect(onCallBack).toHaveBeenCalledOnce();
});
