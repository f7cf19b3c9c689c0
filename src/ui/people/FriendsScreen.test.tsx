import { expect, onTestFinished, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import { middleOf, tap } from '../../platform/doubles/finger';
import { AlertHost } from '../overlays/AlertHost';
import { createPeopleGateway, entry, friend } from './doubles/gateway';
import { FriendsScreen, type FriendsScreenProps } from './FriendsScreen';

const ann = friend('a', 'Ann', { status: 'online' });
const ben = friend('b', 'Ben', { status: 'away' });

async function open(server: ReturnType<typeof createPeopleGateway>, more: Partial<FriendsScreenProps> = {}) {
  const heard = vi.fn();
  const screen = (props: Partial<FriendsScreenProps> = {}) => (
    <div style={{ position: 'fixed', inset: 0, display: 'flex' }}>
      <FriendsScreen
        gateway={server.gateway}
        self={{ username: 'Robin#2048' }}
        callBusy={false}
        onOpenDm={({ userId }) => heard('dm', userId)}
        onOpenProfile={({ userId }) => heard('profile', userId)}
        onCall={({ userId }) => heard('call', userId)}
        onJoin={({ userId }, roomId) => heard('join', userId, roomId)}
        {...more}
        {...props}
      />
      <AlertHost />
    </div>
  );
  const { rerender } = await render(screen());
  return { heard, update: (props: Partial<FriendsScreenProps>) => rerender(screen(props)) };
}

const button = (name: string | RegExp) => page.getByRole('button', { name, exact: true });

test("a friend's row opens the chat, its picture the profile, and its button the call", async () => {
  const server = createPeopleGateway({
    dms: { unread: new Map([['a', 3]]), mentionUnread: new Map([['a', 1]]) },
    calls: { dmCalls: new Map([['b', { roomId: 'room', participantIds: ['b'] }]]) },
  });
  server.deliverLists({ friends: [ben, ann] });
  const { heard, update } = await open(server);
  const chat = button('Chat with Ann, Online, 3 unread, 1 mention you');
  await expect.element(chat).toHaveAccessibleDescription('Long-press for more actions.');
  await chat.click();
  await button("View Ben's profile").click();
  await button('Call Ann').click();
  await button("Join Ben's call").click();
  expect(heard.mock.calls).toEqual([
    ['dm', 'a'],
    ['profile', 'b'],
    ['call', 'a'],
    ['join', 'b', 'room'],
  ]);
  await update({ callBusy: true });
  await expect.element(button('Call Ann')).toBeDisabled();
  await expect.element(button("Join Ben's call")).toBeDisabled();
});

test('the names of friends and of blocked people stand still when the connection goes', async () => {
  const gatewayWhile = (authed: boolean) => {
    const server = createPeopleGateway({ authed, presenceLive: authed });
    server.deliverLists({ friends: [ann], blocked: [entry('s', 'Sly')] });
    return server;
  };
  const { update } = await open(gatewayWhile(true));
  const topOf = (name: string) => page.getByText(name, { exact: true }).element().getBoundingClientRect().top;
  const before = topOf('Ann');
  await update(gatewayWhile(false));
  await expect.element(button('Chat with Ann')).toBeVisible();
  expect(topOf('Ann')).toBe(before);
  await page.getByRole('tab', { name: 'Blocked, 1' }).click();
  await expect.element(button('Unblock Sly')).toBeDisabled();
  expect(topOf('Sly')).toBe(before);
});

test("when somebody comes online and rows move under the finger, the wrong friend isn't called", async () => {
  const server = createPeopleGateway();
  const cleo = friend('c', 'Cleo', { status: 'offline' });
  server.deliverLists({ friends: [ann, cleo] });
  const { heard } = await open(server);
  const place = middleOf(button('Call Cleo').element());
  // The next tap is not the second half of a double one.
  tap([400, 900]);
  const came = performance.now();
  server.deliverLists({ friends: [ann, friend('b', 'Ben', { status: 'online' }), cleo] });
  await vi.waitUntil(() => button('Call Ben').query(), { interval: 1 });
  expect(middleOf(button('Call Ben').element())).toEqual(place);
  tap(place, came);
  expect(heard.mock.calls).toEqual([['call', 'c']]);
});

test('a long press offers to block, and blocking is confirmed first', async () => {
  const server = createPeopleGateway();
  server.deliverLists({ friends: [ann] });
  const { heard } = await open(server);
  await button('Chat with Ann, Online').click({ delay: 700 });
  await button('Block').click();
  expect(server.sent).toEqual([]);
  await expect.element(page.getByRole('heading', { name: 'Block Ann?' })).toBeVisible();
  await button('Block').click();
  expect(server.sent).toEqual([{ type: 'block-user', userId: 'a' }]);
  expect(heard).not.toHaveBeenCalled();
});

test('a friend request that was accepted meanwhile is not withdrawn', async () => {
  const server = createPeopleGateway();
  const requests = { outgoing: [entry('x', 'Xim'), entry('y', 'Yan')], incoming: [entry('i', 'Ida')] };
  server.deliverLists(requests);
  await open(server, { initialSegment: 'pending' });
  await button('Cancel friend request to Xim').click();
  server.deliverLists({ ...requests, outgoing: [entry('y', 'Yan')], friends: [friend('x', 'Xim')] });
  await button('Cancel request').click();
  expect(server.sent).toEqual([]);
  await button('Cancel friend request to Yan').click();
  await button('Cancel request').click();
  await button('Accept friend request from Ida').click();
  expect(server.sent).toEqual([
    { type: 'friend-remove', userId: 'y' },
    { type: 'friend-respond', userId: 'i', accept: true },
  ]);
});

test('an answered request shows the last answer until the server has it, and can be answered otherwise', async () => {
  const server = createPeopleGateway();
  server.deliverLists({ incoming: [entry('i', 'Ida'), entry('j', 'Jon')] });
  await open(server, { initialSegment: 'pending' });
  const [accept, decline] = ['Accept', 'Decline'].map((how) => button(`${how} friend request from Ida`));
  const place = middleOf(button('Accept friend request from Jon').element());
  await accept!.click();
  await expect.element(page.getByText('Accepting…')).toBeVisible();
  await accept!.click();
  expect(server.sent).toEqual([{ type: 'friend-respond', userId: 'i', accept: true }]);
  await decline!.click();
  await expect.element(page.getByText('Declining…')).toBeVisible();
  await expect.element(page.getByText('Accepting…')).not.toBeInTheDocument();
  expect(middleOf(button('Accept friend request from Jon').element())).toEqual(place);
  // The server has refused the answer: the request is as before.
  server.hear();
  await expect.element(page.getByText('Declining…')).not.toBeInTheDocument();
  await accept!.click();
  expect(server.sent.at(-1)).toEqual({ type: 'friend-respond', userId: 'i', accept: true });
});

test('with text at twice its size, it still shows who sent a request and who has written', async () => {
  await page.viewport(206, 457);
  onTestFinished(() => page.viewport(414, 896));
  const server = createPeopleGateway({ dms: { unread: new Map([['c', 3]]), mentionUnread: new Map() } });
  const long = { ...entry('l', 'Lo'), username: `${'Longname'.repeat(4)}#4711` };
  server.deliverLists({ friends: [friend('c', 'Cleo')], incoming: [entry('i', 'Ida Holm'), long] });
  await open(server);
  const isWhole = (name: string) => {
    const { scrollWidth, clientWidth } = page.getByText(name, { exact: true }).first().element();
    return scrollWidth <= clientWidth;
  };
  expect(isWhole('Cleo')).toBe(true);
  await page.getByRole('tab', { name: /^Pending/ }).click();
  expect(isWhole('Ida Holm')).toBe(true);
  const number = page.getByText('#4711').element().getBoundingClientRect();
  const accept = button('Accept friend request from Lo').element().getBoundingClientRect();
  expect(number.right < accept.left || number.bottom < accept.top).toBe(true);
});

test('the card for adding a friend shows the result of a request, and forgets it when it closes', async () => {
  const server = createPeopleGateway();
  await open(server);
  await page.getByText('Add a friend', { exact: true }).click();
  const field = page.getByRole('textbox');
  await userEvent.fill(field, 'ann#0001');
  await userEvent.keyboard('{Enter}');
  server.deliver({ type: 'friend-error', error: 'not-found' });
  const refusal = page.getByText(/No one with that handle/);
  await expect.element(refusal).toBeVisible();
  await userEvent.fill(field, 'ann#0001');
  await expect.element(refusal).not.toBeInTheDocument();
  await userEvent.keyboard('{Enter}');
  server.deliverLists({ outgoing: [entry('a', 'Ann')] });
  await expect.element(page.getByText(/Request sent to Ann/)).toBeVisible();
  // Back closes only the card.
  await userEvent.keyboard('{Escape}');
  await expect.element(field).not.toBeInTheDocument();
  await button('Add a friend').first().click();
  await expect.element(field).toBeVisible();
  await expect.element(page.getByText(/Request sent/)).not.toBeInTheDocument();
  await page.getByRole('button', { name: 'Close add friend' }).click();
  await expect.element(button('Add a friend').first()).toHaveFocus();
});

test('after the last person is unblocked, the list of friends is shown again', async () => {
  const server = createPeopleGateway({ presenceLive: false });
  const blocked = [entry('s', 'Sly')];
  server.deliverLists({ friends: [ann], blocked });
  await open(server);
  // While presence is unknown, nobody is shown as online.
  await expect.element(page.getByText('Online')).not.toBeInTheDocument();
  await page.getByRole('tab', { name: 'Blocked, 1' }).click();
  await button('Unblock Sly').click();
  expect(server.sent).toEqual([{ type: 'unblock-user', userId: 's' }]);
  server.deliverLists({ friends: [ann] });
  await expect.element(button('Chat with Ann')).toBeVisible();
  await expect.element(page.getByRole('tab', { name: /Blocked/ })).not.toBeInTheDocument();
});
