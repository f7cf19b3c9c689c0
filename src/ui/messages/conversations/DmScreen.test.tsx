import { View } from 'react-native';
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { type Locator, page, userEvent } from 'vitest/browser';
import type { ServerFeatures } from '../../../gateway/contracts';
import type { MobileGateway } from '../../../phone/mobileGateway';
import { useGatewayValue } from '../../../phone/useGatewayValue';
import type { Friend } from '../../../vocabulary/people/people';
import { DmScreen, type DmScreenProps } from './DmScreen';
import { openPhone } from './doubles/phone';

const friend = (userId: string, displayName: string): Friend => ({
  userId,
  displayName,
  username: `${displayName}#0001`,
  status: 'online',
  lastSeen: null,
  mobile: false,
  customStatus: null,
});
const friends = {
  type: 'friend-list',
  friends: [friend('ann', 'Ann'), friend('ben', 'Ben')],
  incoming: [],
  outgoing: [],
};
const message = (
  id: string,
  ts: number,
  fromUserId: string,
  body: string,
  toUserId = fromUserId === 'me' ? 'ann' : 'me',
) => ({
  id,
  ts,
  fromUserId,
  toUserId,
  body,
});
const history = (messages: readonly object[], more: object = {}) => ({
  type: 'dm-history',
  withUserId: 'ann',
  messages,
  hasMore: false,
  ...more,
});

let events: ReturnType<typeof createEvents>;
const createEvents = () => ({ onBack: vi.fn(), onCall: vi.fn(), onOpenProfile: vi.fn() });

type Extra = Partial<DmScreenProps> & { readonly who?: string };

function Dm({ gateway, who = 'ann', ...extra }: Extra & { gateway: MobileGateway }) {
  const shown = useGatewayValue(gateway, (g) => g.people.friends.find((f) => f.userId === who));
  if (!shown) return null;
  return (
    <DmScreen
      friend={shown}
      selfUserId="me"
      gateway={gateway}
      callBusy={false}
      presenceLive={gateway.presenceLive}
      {...events}
      {...extra}
    />
  );
}

async function open(extra: Extra = {}, features?: ServerFeatures) {
  const phone = await openPhone((gateway) => <Dm gateway={gateway} {...extra} />, features);
  phone.deliver(friends);
  await expect.element(page.getByRole('button', { name: 'Back', exact: true })).toBeVisible();
  return phone;
}

const button = (name: string | RegExp) => page.getByRole('button', { name, exact: true });

beforeEach(() => {
  events = createEvents();
});
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

test('messages in a direct conversation are sent, received and marked as read', async () => {
  const phone = await open();
  await expect.poll(() => phone.take('dm-history-req')).toEqual([{ withUserId: 'ann' }]);
  phone.deliver(history([]));
  await expect.element(page.getByText('No messages yet — say hi to Ann.')).toBeVisible();

  await userEvent.fill(page.getByRole('textbox'), 'Hello Ann');
  await userEvent.click(button('Send'));
  const [sent] = phone.take('dm-send');
  expect(sent).toMatchObject({ toUserId: 'ann', body: 'Hello Ann' });
  await expect.element(page.getByText('Sending…')).toBeVisible();

  const stored = { ...message('1', 100, 'me', 'Hello Ann'), deliveredAt: 100 };
  phone.deliver({ type: 'dm', message: { ...stored, clientNonce: sent?.clientNonce } });
  await expect.element(page.getByTestId('thread-receipt')).toHaveTextContent('Delivered');
  phone.deliver({ type: 'dm-receipt', byUserId: 'ann', state: 'read', upToTs: 100, readAt: Date.now() });
  await expect.element(page.getByTestId('thread-receipt')).toHaveTextContent(/^Seen \d\d:\d\d$/);

  phone.deliver({ type: 'dm-typing', fromUserId: 'ann', isTyping: true });
  await expect.element(page.getByText('Ann is typing…')).toBeVisible();
  phone.deliver({ type: 'dm', message: message('2', 200, 'ann', 'Hello you') });
  await expect.element(page.getByText('Hello you')).toBeVisible();
  await expect.element(page.getByTestId('thread-receipt')).not.toBeInTheDocument();
  await expect.poll(() => phone.take('dm-read').at(-1)).toEqual({ withUserId: 'ann', upToTs: 200 });
});

test('the friend’s name stands still while the connection is away', async () => {
  const phone = await open();
  const name = page.getByTestId('thread-title').getByText('Ann', { exact: true });
  const top = () => name.element().getBoundingClientRect().top;
  const before = top();
  await phone.redraw((gateway) => <Dm gateway={gateway} presenceLive={false} />);
  expect(top()).toBe(before);
});

test('a friend can be asked to call back, and again when the conversation is opened again', async () => {
  const phone = await open();
  const call = {
    id: 'c',
    ts: 1,
    callerId: 'me',
    calleeId: 'ann',
    outcome: 'missed',
    kind: 'voice',
    durationSec: 0,
  };
  phone.deliver(history([], { callEvents: [call] }));
  await userEvent.click(button('Ask to call back'));
  expect(phone.take('callback-request')).toEqual([{ toUserId: 'ann' }]);
  await expect.element(button('Asked them to call you back')).toBeDisabled();
  await phone.redraw(() => null);
  await phone.redraw((gateway) => <Dm gateway={gateway} />);
  await expect.element(button('Ask to call back')).toBeEnabled();
});

test('the friend’s picture marks the last message they read, unless the line at the end says so', async () => {
  const phone = await open();
  const seen = page.getByRole('img', { name: 'Seen by Ann' });
  const mine = [message('1', 1, 'me', 'One'), message('2', 2, 'me', 'Two')];
  phone.deliver(history(mine, { readUpTo: 1 }));
  await expect.element(seen).toBeVisible();
  phone.deliver({ type: 'dm-receipt', byUserId: 'ann', state: 'read', upToTs: 2 });
  await expect.element(seen).not.toBeInTheDocument();
  const line = page.getByTestId('thread-receipt');
  await expect.element(line).toHaveTextContent(/^Seen/);

  await userEvent.fill(page.getByRole('textbox'), 'Refused');
  await userEvent.click(button('Send'));
  const [refused] = phone.take('dm-send');
  phone.deliver({ type: 'dm-rejected', toUserId: 'ann', ...refused, reason: 'throttled' });
  await expect.element(page.getByText("Couldn't send — too many messages at once")).toBeVisible();
  await expect.element(line).not.toBeInTheDocument();
  await expect.element(seen).toBeVisible();
});

test('switching to another friend shows their own history and calls', async () => {
  const phone = await open();
  phone.deliver(history([message('1', 1, 'ann', 'From Ann')]));
  await expect.element(page.getByText('From Ann')).toBeVisible();
  await phone.redraw((gateway) => <Dm gateway={gateway} who="ben" />);
  await expect.element(page.getByText('From Ann')).not.toBeInTheDocument();
  await expect.element(page.getByRole('textbox')).toBeVisible();
  expect(phone.take('dm-history-req')).toEqual([{ withUserId: 'ann' }, { withUserId: 'ben' }]);
  await userEvent.click(button("View Ben's profile"));
  await userEvent.click(button('Call Ben'));
  expect(events.onOpenProfile).toHaveBeenCalledWith(expect.objectContaining({ userId: 'ben' }));
  expect(events.onCall).toHaveBeenCalledWith(expect.objectContaining({ userId: 'ben' }));
});

test("a request to call back and an AI's request to write are answered separately", async () => {
  const phone = await open();
  phone.deliver(
    { type: 'callback-requests', requests: [{ fromUserId: 'ann', at: Date.now() }] },
    {
      type: 'ai-permissions',
      permissions: [{ fromUserId: 'ann', state: 'pending', requestedAt: 7, quiet: false, held: 1 }],
    },
  );
  await userEvent.click(button('Call back Ann'));
  expect(events.onCall).toHaveBeenCalledTimes(1);
  await userEvent.click(button('Dismiss the call-back request'));
  expect(phone.take('callback-dismiss')).toEqual([{ fromUserId: 'ann' }]);
  await expect.element(page.getByTestId('callback-request-banner')).not.toBeInTheDocument();

  await userEvent.click(page.getByTestId('ai-request-presence'));
  await userEvent.click(button('Allow AI messages from Ann'));
  const asked = { fromUserId: 'ann', expect: 'pending', expectAt: 7 };
  expect(phone.take('ai-permission-set')).toEqual([{ ...asked, allow: true, seePresence: false }]);
  await userEvent.click(button('Don’t allow AI messages from Ann'));
  expect(phone.take('ai-permission-set')).toEqual([]);
  await expect.element(page.getByText(/^The message waiting for you will be deleted unread\./)).toBeVisible();
  await userEvent.click(button('Don’t allow'));
  expect(phone.take('ai-permission-set')).toEqual([{ ...asked, allow: false }]);
  await expect.element(page.getByText('Declining…')).toBeVisible();
  phone.loseLine();
  await expect.element(page.getByText(/^Declining… Waiting for the connection/)).toBeVisible();
  await expect.element(button('Allow AI messages from Ann')).toBeDisabled();
});

test("AI requests and drafts are hidden if the server doesn't support them", async () => {
  const phone = await open({}, {});
  phone.deliver(
    history([message('1', 1, 'ann', 'Hi')]),
    {
      type: 'ai-permissions',
      permissions: [{ fromUserId: 'ann', state: 'pending', requestedAt: 7, quiet: false }],
    },
    {
      type: 'ai-drafts',
      drafts: [{ id: 'd', target: { kind: 'dm', userId: 'ann' }, tokenName: 'Desk', body: 'A draft' }],
    },
  );
  await expect.element(page.getByText('Hi', { exact: true })).toBeVisible();
  expect(page.getByText(/AI/).elements()).toEqual([]);
});

test("a draft of one's own AI is sent on request, and its result is shown for a moment", async () => {
  const phone = await open();
  const draft = { id: 'd', target: { kind: 'dm', userId: 'ann' }, tokenName: 'Desk', body: 'A draft' };
  const elsewhere = { ...draft, id: 'e', target: { kind: 'group', groupId: 'ann' }, body: 'For a group' };
  phone.deliver({ type: 'ai-drafts', drafts: [draft, elsewhere] });
  await expect.element(page.getByText('A draft')).toBeVisible();
  await expect.element(page.getByText('For a group')).not.toBeInTheDocument();
  phone.deliver({ type: 'ai-draft-result', draftId: 'd', outcome: 'refused', message: 'Not a friend' });
  await expect.element(page.getByText('Not a friend')).toBeVisible();
  await userEvent.click(button('Send the draft from Desk'));
  expect(phone.take('ai-draft-send')).toEqual([{ draftId: 'd' }]);

  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  phone.deliver(
    { type: 'ai-drafts', drafts: [] },
    { type: 'ai-draft-result', draftId: 'd', outcome: 'sent' },
  );
  const outcome = page.getByText('Sent — marked as sent by AI.');
  await expect.element(outcome).toBeVisible();
  vi.advanceTimersByTime(6000);
  await expect.element(outcome).not.toBeInTheDocument();
});

test('a long draft can be sent only after all of it could be read, and keeps the next one visible', async () => {
  const phone = await open();
  const draft = { id: 'd', target: { kind: 'dm', userId: 'ann' }, tokenName: 'Desk' };
  const lines = Array.from({ length: 31 }, (_, i) => `Line ${i + 1}`);
  phone.deliver({
    type: 'ai-drafts',
    drafts: [
      { ...draft, body: lines.join('\n') },
      { ...draft, id: 'e', tokenName: 'Phone', body: lines.slice(0, 6).join('\n') },
    ],
  });
  const send = button('Send the draft from Desk');
  await expect.element(button('Send the draft from Phone')).toBeEnabled();
  await expect.element(send).toBeDisabled();
  await expect.element(page.getByText('Your AI (Phone) wrote this')).toBeInViewport();

  await userEvent.click(button('Show all before you send it'));
  const { top, bottom } = page
    .getByText(/^Line 1\n/)
    .first()
    .element()
    .getBoundingClientRect();
  expect(bottom - top).toBe(31 * 20);
  expect(send.element().getBoundingClientRect().top).toBeGreaterThan(bottom);
  await userEvent.click(send);
  expect(phone.take('ai-draft-send')).toEqual([{ draftId: 'd' }]);
});

test('a draft answered offline says what will happen, also when the conversation is opened again', async () => {
  const phone = await open();
  const draft = { id: 'd', target: { kind: 'dm', userId: 'ann' }, tokenName: 'Desk', body: 'A draft' };
  phone.deliver({ type: 'ai-drafts', drafts: [draft] });
  phone.loseLine();
  await userEvent.click(button('Send the draft from Desk'));
  const sending = page.getByText(/^Sending… Waiting for the connection/);
  await expect.element(sending).toBeVisible();
  await phone.redraw(() => null);
  await phone.redraw((gateway) => <Dm gateway={gateway} />);
  await expect.element(sending).toBeVisible();
  await expect.element(button('Send the draft from Desk')).toBeDisabled();
  await userEvent.click(button('Discard the draft from Desk'));
  await expect.element(page.getByText(/^Discarding… Waiting for the connection/)).toBeVisible();
  await expect.element(button('Send the draft from Desk')).toBeEnabled();
});

test('in a low window, AI drafts and requests leave room to write', async () => {
  await page.viewport(412, 480);
  onTestFinished(() => page.viewport(414, 896));
  const phone = await open();
  await phone.redraw((gateway) => (
    <View testID="window" style={{ height: 480 }}>
      <Dm gateway={gateway} />
    </View>
  ));
  const draft = { target: { kind: 'dm', userId: 'ann' }, tokenName: 'Desk', body: 'A draft' };
  phone.deliver(
    { type: 'ai-drafts', drafts: ['a', 'b', 'c'].map((id) => ({ ...draft, id })) },
    {
      type: 'ai-permissions',
      permissions: [{ fromUserId: 'ann', state: 'pending', requestedAt: 7, quiet: false, held: 1 }],
    },
  );
  await expect.element(page.getByTestId('ai-request-card')).toBeVisible();
  await expect.element(page.getByText('A draft').first()).toBeVisible();
  const bottomOf = (place: Locator) => place.element().getBoundingClientRect().bottom;
  expect(bottomOf(page.getByRole('textbox'))).toBeLessThan(bottomOf(page.getByTestId('window')));
});

test('a muted conversation is marked until the mute ends', async () => {
  await open();
  await userEvent.click(button('More for Ann'));
  await userEvent.click(page.getByText('Mute notifications'));
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'Date'] });
  (page.getByText('For 15 minutes').element() as HTMLElement).click();
  const marker = page.getByTestId('thread-muted-marker');
  await expect.element(marker).toBeVisible();
  vi.advanceTimersByTime(15 * 60_000);
  await expect.element(marker).not.toBeInTheDocument();
});
