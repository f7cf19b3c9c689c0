import { expect, onTestFinished, test } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import { AlertHost } from '../../overlays/AlertHost';
import { createPeopleGateway, entry, friend } from '../doubles/gateway';
import { ProfileScreen, type ProfileScreenProps } from './ProfileScreen';
import { profileTargetOf } from './profileCard';

const PICTURE = 'data:image/gif;base64,R0lGODlhAQABAIAAAAAAAP///yH5BAEAAAAALAAAAAABAAEAAAIBRAA7';
const BROKEN = 'data:image/png;base64,AAAA';

async function open(server: ReturnType<typeof createPeopleGateway>, target: ProfileScreenProps['target']) {
  const heard: string[] = [];
  const screen = (gateway = server.gateway) => (
    <div style={{ position: 'fixed', inset: 0 }}>
      <ProfileScreen
        target={target}
        selfUserId="me"
        gateway={gateway}
        callBusy={false}
        onBack={() => heard.push('back')}
        onParted={() => heard.push('parted')}
        onMessage={({ userId }) => heard.push(`message ${userId}`)}
        onCall={({ userId }) => heard.push(`call ${userId}`)}
        onReportOpenChange={(isOpen) => heard.push(`report ${isOpen}`)}
      />
      <AlertHost />
    </div>
  );
  const { rerender, unmount } = await render(screen());
  return { heard, unmount, update: (gateway: typeof server.gateway) => rerender(screen(gateway)) };
}

const button = (name: string) => page.getByRole('button', { name, exact: true });

test('"Message" and "Call" close the profile first, and removing a friend is confirmed', async () => {
  const server = createPeopleGateway();
  const ann = friend('a', 'Ann', { status: 'online' });
  server.deliverLists({ friends: [ann] });
  const { heard } = await open(server, ann);
  await button('Message Ann').click();
  await button('Call Ann').click();
  expect(heard.splice(0)).toEqual(['report false', 'back', 'message a', 'back', 'call a']);
  await button('Remove friend').click();
  await button('Remove').click();
  expect(server.sent).toEqual([
    { type: 'profile-request', userId: 'a' },
    { type: 'friend-remove', userId: 'a' },
  ]);
  expect(heard).toEqual(['parted']);
});

test("no button moves when the server's record arrives, nor when the connection goes", async () => {
  const server = createPeopleGateway();
  const customStatus = { text: 'At the lake', expiresAt: null };
  const ann = friend('a', 'Ann', { status: 'online', customStatus });
  server.deliverLists({ friends: [ann] });
  // A group or channel doesn't give the handle: its list of members may still have an old name.
  const { update } = await open(server, { ...profileTargetOf(ann), username: undefined });
  await expect.element(button('Message Ann')).toBeVisible();
  await expect.element(button('Remove friend')).not.toBeInTheDocument();
  const place = () => button('Message Ann').element().getBoundingClientRect().top;
  const before = place();
  server.deliver({ type: 'profile-data', profile: { ...ann, bio: 'I row.', createdAt: 0 } });
  await expect.element(button('Remove friend')).toBeVisible();
  expect(place()).toBe(before);
  const away = createPeopleGateway({ presenceLive: false });
  away.deliverLists({ friends: [ann] });
  await update(away.gateway);
  await expect.element(page.getByText('Online')).not.toBeInTheDocument();
  expect(place()).toBe(before);
});

test('"Block" stays, with its focus, when a friend ends the friendship meanwhile', async () => {
  const server = createPeopleGateway();
  const ann = friend('a', 'Ann');
  server.deliverLists({ friends: [ann] });
  await open(server, ann);
  const block = button('Block Ann');
  await expect.element(block, { timeout: 3000 }).toBeVisible();
  server.deliver({ type: 'profile-data', profile: { ...ann, bio: 'I row.' } });
  await expect.element(page.getByText('I row.')).toBeVisible();
  (block.element() as HTMLElement).focus();
  server.deliverLists({});
  await expect.element(page.getByText('I row.')).not.toBeInTheDocument();
  expect(block.element()).toHaveFocus();
  expect(block.element()).toBeVisible();
});

test('a stranger can be added once their handle is known, and a refusal is shown', async () => {
  const server = createPeopleGateway();
  await open(server, { userId: 's', displayName: 'Sam' });
  const add = button('Add Sam as a friend');
  await expect.element(add).toBeDisabled();
  await expect.element(page.getByText('Not in your friends')).toBeVisible();
  server.deliver({ type: 'profile-data', profile: { ...friend('s', 'Sam'), status: 'busy' } });
  await expect.element(page.getByText('Busy')).toBeVisible();
  await add.click();
  expect(server.sent.at(-1)).toEqual({ type: 'friend-request', username: 'Sam#0001' });
  server.deliver({ type: 'friend-error', error: 'request-pending' });
  await expect.element(page.getByRole('alert')).toHaveTextContent('A request is already pending.');
  server.deliverLists({ outgoing: [entry('s', 'Sam')] });
  await expect.element(page.getByText('Friend request sent')).toBeVisible();
});

test('a friend request that is answered on the profile shows the last answer at once', async () => {
  const server = createPeopleGateway();
  server.deliverLists({ incoming: [entry('s', 'Sam')] });
  await open(server, entry('s', 'Sam'));
  await button('Accept friend request from Sam').click();
  await expect.element(button('Accept friend request from Sam')).toHaveTextContent('Accepting…');
  await button('Decline friend request from Sam').click();
  await expect.element(button('Decline friend request from Sam')).toHaveTextContent('Declining…');
  await expect.element(button('Accept friend request from Sam')).toBeEnabled();
});

test('offline, adding and reporting say that they wait, and the profile is requested again on reconnect', async () => {
  const server = createPeopleGateway();
  const { update } = await open(server, entry('s', 'Sam'));
  const connected = (authed: boolean) =>
    Object.create(server.gateway, { authed: { value: authed } }) as typeof server.gateway;
  await update(connected(false));
  await button('Add Sam as a friend').click();
  await expect.element(page.getByRole('alert')).toHaveTextContent(/^Waiting for the connection/);
  expect(server.sent).toHaveLength(1);
  server.deliverLists({ blocked: [entry('s', 'Sam')] });
  await expect.element(button('Unblock Sam')).toBeDisabled();
  server.deliverLists({});
  await button('Report Sam').click();
  await button('Submit report about Sam').click();
  await expect.element(page.getByRole('status')).toHaveTextContent('will be sent');
  await update(connected(true));
  await expect.element(page.getByRole('status')).toHaveTextContent('has been sent');
  await expect.element(page.getByRole('alert')).not.toBeInTheDocument();
  expect(server.sent.map(({ type }) => type)).toEqual(['profile-request', 'report-user', 'profile-request']);
});

test('a report is sent with its reason, and back closes the report sheet before the profile', async () => {
  const server = createPeopleGateway();
  const { heard, unmount } = await open(server, entry('s', 'Sam'));
  await button('Report Sam').click();
  await userEvent.keyboard('{Escape}');
  await expect.element(page.getByRole('dialog')).not.toBeInTheDocument();
  await button('Report Sam').click();
  await userEvent.fill(page.getByRole('textbox', { name: 'Report reason' }), '  spam ');
  await expect.element(page.getByText('7/1000')).toBeVisible();
  await button('Submit report about Sam').click();
  await expect.element(page.getByText(/Thanks — your report has been sent/)).toBeVisible();
  expect(server.sent.at(-1)).toEqual({ type: 'report-user', userId: 's', reason: 'spam' });
  await unmount();
  expect(heard).not.toContain('back');
  expect(heard.at(-1)).toBe('report false');
});

test('a long link in a bio stays within the screen', async () => {
  const server = createPeopleGateway();
  await open(server, entry('s', 'Sam'));
  const bio = `https://example.org/${'path'.repeat(60)}`;
  server.deliver({ type: 'profile-data', profile: { ...friend('s', 'Sam'), bio } });
  await expect.element(page.getByText(bio)).toBeVisible();
  expect(page.getByText(bio).element().getBoundingClientRect().right).toBeLessThanOrEqual(innerWidth);
});

test("an open profile shows the whole custom status and follows the person's presence", async () => {
  const server = createPeopleGateway();
  const customStatus = { text: 'באגם until Thursday, then at the office with דנה כהן', expiresAt: null };
  const ann = friend('a', 'Ann', { status: 'online', mobile: true, customStatus });
  server.deliverLists({ friends: [ann] });
  await open(server, ann);
  server.deliver({ type: 'profile-data', profile: ann });
  await expect.element(page.getByText('Online on phone')).toBeVisible();
  const status = page.getByText(customStatus.text);
  await expect.element(status).toBeVisible();
  expect(status.element().scrollWidth).toBeLessThanOrEqual(status.element().clientWidth);
  server.deliver({ type: 'presence', ...ann, status: 'offline', mobile: false });
  await expect.element(page.getByText('Offline')).toBeVisible();
  await expect.element(status).not.toBeInTheDocument();
});

test('with text at nearly twice its size, a friend request can still be read and answered', async () => {
  await page.viewport(235, 523);
  onTestFinished(() => page.viewport(414, 896));
  const server = createPeopleGateway();
  server.deliverLists({ incoming: [entry('i', 'Ida')] });
  await open(server, entry('i', 'Ida'));
  for (const label of ['Accept', 'Decline']) {
    const text = page.getByText(label, { exact: true });
    await expect.element(text).toBeVisible();
    expect(text.element().scrollWidth).toBeLessThanOrEqual(text.element().clientWidth);
    expect(text.element().getBoundingClientRect().right).toBeLessThan(235);
  }
});

test('a profile picture opens enlarged, but not one that fails to load', async () => {
  const server = createPeopleGateway();
  await open(server, { ...entry('s', 'Sam'), avatarUrl: PICTURE });
  await button("View Sam's profile picture").click();
  await expect.element(page.getByRole('img', { name: "Sam's profile picture" })).toBeVisible();
  await page.getByRole('button', { name: 'Close profile picture' }).click();
  await expect.element(page.getByRole('img', { name: "Sam's profile picture" })).not.toBeInTheDocument();
  server.deliver({ type: 'profile-data', profile: { ...friend('s', 'Sam'), avatarUrl: BROKEN } });
  await expect.element(button("View Sam's profile picture")).not.toBeInTheDocument();
});
