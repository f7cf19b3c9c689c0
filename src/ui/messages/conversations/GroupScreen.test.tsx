import { afterEach, expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import type { ServerFeatures } from '../../../gateway/contracts';
import type { MobileGateway } from '../../../phone/mobileGateway';
import { useGatewayValue } from '../../../phone/useGatewayValue';
import { middleOf } from '../../../platform/doubles/finger';
import { openPhone } from './doubles/phone';
import { GroupScreen } from './GroupScreen';

const person = (userId: string, displayName: string) => ({
  userId,
  displayName,
  discriminator: '0001',
  status: 'online',
  lastSeen: null,
  customStatus: null,
});
const members = [person('me', 'Me'), person('ann', 'Ann'), person('ben', 'Ben')];
const button = (name: string | RegExp) => page.getByRole('button', { name, exact: true });

const events = { onBack: vi.fn(), onJoinCall: vi.fn(), onOpenProfile: vi.fn() };

function Group({ gateway, id }: { gateway: MobileGateway; id: string }) {
  const group = useGatewayValue(gateway, (g) => g.groups.all.get(id));
  return (
    group && <GroupScreen group={group} selfUserId="me" gateway={gateway} callBusy={false} {...events} />
  );
}

/** Needs another group id in each test: acknowledgements of blocked members are stored for good. */
async function open(id: string, more: object = {}, features?: ServerFeatures) {
  const phone = await openPhone((gateway) => <Group gateway={gateway} id={id} />, features);
  const setGroup = (change: object) =>
    phone.deliver({
      type: 'group-upsert',
      group: { id, name: '', ownerId: 'me', members, ...more, ...change },
    });
  setGroup({});
  return { ...phone, setGroup };
}

afterEach(() => {
  vi.clearAllMocks();
  vi.unstubAllGlobals();
});

test('a blocked member is pointed out once, with the choice to leave the group', async () => {
  const phone = await open(`crew${Date.now()}`);
  const block = (...userIds: string[]) =>
    phone.deliver({
      type: 'friend-list',
      friends: [],
      incoming: [],
      outgoing: [],
      blocked: userIds.map((userId) => ({ userId, displayName: userId, username: userId })),
    });
  const notice = page.getByText("You've blocked someone in this group");
  block('stranger', 'ann');
  await expect.element(notice).toBeVisible();
  await userEvent.click(button('Stay'));
  await expect.element(notice).not.toBeInTheDocument();
  block('ann', 'ben');
  await userEvent.click(button('Leave group'));
  await expect.element(page.getByText('Leave Ann & Ben?')).toBeVisible();
  expect(events.onBack).not.toHaveBeenCalled();
  await userEvent.click(button('Leave'));
  expect(phone.take('group-leave')).toHaveLength(1);
  expect(events.onBack).toHaveBeenCalledTimes(1);
});

test("a group's owner decides whether members’ AIs may post, and the others are told", async () => {
  const phone = await open('g', { aiPosts: true });
  const line = page.getByText('Members’ AIs may post here, with an AI tag.');
  await expect.element(button('More for Ann & Ben')).toBeVisible();
  await expect.element(line).not.toBeInTheDocument();
  await userEvent.click(button('More for Ann & Ben'));
  await userEvent.click(page.getByText('Allow members’ AIs: on'));
  await userEvent.click(button('Turn off'));
  expect(phone.take('group-ai-set')).toEqual([{ groupId: 'g', allow: false }]);
  await userEvent.click(button('More for Ann & Ben'));
  await expect.element(page.getByText('Allow members’ AIs: on')).toBeVisible();
  phone.setGroup({ aiPosts: false });
  phone.loseLine();
  await userEvent.click(page.getByText('Allow members’ AIs: off'));
  await expect.element(page.getByText(/^Waiting for the connection — you can send/)).toBeVisible();
  await userEvent.click(button('OK'));
  await phone.regainLine();
  phone.setGroup({ ownerId: 'ann' });
  await expect.element(line).toBeVisible();
  await userEvent.click(button('More for Ann & Ben'));
  await expect.element(page.getByText('Mute notifications')).toBeVisible();
  await expect.element(page.getByText(/^Allow members/)).not.toBeInTheDocument();
});

test("a group's messages show their senders' names, and its call can be joined", async () => {
  const phone = await open('g');
  await expect.poll(() => phone.take('group-history-req')).toEqual([{ groupId: 'g' }]);
  const message = (id: string, fromUserId: string, body: string) => ({
    id,
    ts: Number(id),
    groupId: 'g',
    fromUserId,
    body,
  });
  phone.deliver(
    {
      type: 'group-history',
      groupId: 'g',
      messages: [message('1', 'ann', 'Hello both'), message('2', 'left', 'I was here')],
      hasMore: false,
      reads: [{ userId: 'ben', upToTs: 2 }],
    },
    { type: 'group-typing', groupId: 'g', fromUserId: 'ben', isTyping: true },
    { type: 'group-call-state', groupId: 'g', participantIds: ['me'] },
  );
  await expect.element(page.getByText('Someone', { exact: true })).toBeVisible();
  await expect.element(page.getByText('Ben is typing…')).toBeVisible();
  await expect.element(page.getByRole('img', { name: 'Seen by Ben' })).toBeVisible();
  const customStatus = { text: 'At the lake', expiresAt: null };
  phone.deliver({ type: 'presence', userId: 'ann', status: 'online', lastSeen: null, customStatus });
  await userEvent.click(button("View Ann's profile, #0001"));
  expect(events.onOpenProfile).toHaveBeenCalledWith(expect.objectContaining({ userId: 'ann', customStatus }));
  const start = button("Start a call in Ann & Ben (it doesn't ring)");
  await expect.element(start).toBeVisible();
  start.element().focus();
  const placeOfMenu = () => middleOf(button('More for Ann & Ben').element());
  const before = placeOfMenu();
  phone.deliver({ type: 'group-call-state', groupId: 'g', participantIds: ['me', 'ben'] });
  const join = button('Join the call in Ann & Ben');
  await expect.element(join).toHaveTextContent('Join');
  await expect.element(join).toHaveFocus();
  // Otherwise a finger on its way there would join the call.
  expect(placeOfMenu()).toEqual(before);
  await userEvent.click(join);
  expect(events.onJoinCall).toHaveBeenCalledWith(expect.objectContaining({ id: 'g' }));
  phone.deliver({ type: 'group-call-state', groupId: 'g', participantIds: [] });
  await expect.element(start).toBeVisible();
  // Without waiting until the button takes presses.
  await userEvent.click(start, { force: true });
  expect(events.onJoinCall).toHaveBeenCalledTimes(1);
});
