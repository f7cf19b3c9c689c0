import { View } from 'react-native';
import { afterEach, expect, test, vi } from 'vitest';
import { page } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import { startTestPhone } from '../../../phone/doubles/phone';
import type { Friend } from '../../../vocabulary/people/people';
import { MessagesScreen, type MessagesScreenProps } from './MessagesScreen';

afterEach(() => vi.useRealTimers());

const friend = (userId: string, displayName: string, status: Friend['status'] = 'online'): Friend => ({
  userId,
  displayName,
  username: `${displayName}#0001`,
  status,
  lastSeen: null,
  mobile: false,
  customStatus: null,
});
const friendList = (friends: readonly Friend[], blocked: readonly Friend[] = []) => ({
  type: 'friend-list',
  friends,
  incoming: [],
  outgoing: [],
  blocked,
});
const noConversations = { type: 'conversation-list', conversations: [], mutes: [] };
const ann = friend('ann', 'Ann', 'away');
const ben = friend('ben', 'Ben');
const button = (name: string | RegExp) => page.getByRole('button', { name, exact: true });

async function setUp(extra: Partial<MessagesScreenProps> = {}) {
  const device = await startTestPhone();
  await device.signIn();
  const log = vi.fn();
  const logged = (name: string) => (about: object, room?: string) =>
    log(name, about, ...(room ? [room] : []));
  const draw = (more: Partial<MessagesScreenProps> = {}) => (
    <View style={{ height: 800 }}>
      <MessagesScreen
        selfUserId="me"
        gateway={device.phone.gateway}
        onOpenDm={logged('dm')}
        onOpenGroup={logged('group')}
        onOpenProfile={logged('profile')}
        onJoin={logged('join')}
        onJoinGroup={logged('join group')}
        onFindFriends={() => log('find friends')}
        {...extra}
        {...more}
      />
    </View>
  );
  const screen = await render(draw());
  return { ...device, log, redraw: (more: Partial<MessagesScreenProps>) => screen.rerender(draw(more)) };
}

test('an empty list shows as loading for at most eight seconds', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  const { deliver, log } = await setUp();
  await expect.element(page.getByText('Loading your conversations…')).toBeVisible();
  await expect.element(button('Message a friend')).not.toBeInTheDocument();
  vi.advanceTimersByTime(8000);
  await expect.element(page.getByText('No conversations yet.')).toBeVisible();
  vi.useRealTimers();
  deliver(noConversations);
  await button('Message a friend').click();
  await button('Add a friend').click();
  expect(log.mock.calls).toEqual([['find friends']]);
  await expect.element(button('Add a friend')).not.toBeInTheDocument();
});

test('a row opens its conversation, its picture the profile, and its call button the call', async () => {
  const open = vi.fn();
  const secret = { threads: [{ id: 'ann', lastActivityTs: 2, unread: 3 }], byPeer: new Map(), open };
  const { deliver, log, redraw } = await setUp({ secret });
  const group = { id: 'g', name: 'Boat', ownerId: 'me', members: [] };
  deliver(
    friendList([ann, ben]),
    { type: 'group-list', groups: [group] },
    { type: 'dm-call-state', withUserId: 'ben', roomId: 'r1', participantIds: ['ben'] },
    { type: 'group-call-state', groupId: 'g', participantIds: ['ben', 'x'] },
    { type: 'dm', message: { id: '1', ts: 1, fromUserId: 'ann', toUserId: 'me', body: 'Hello' } },
  );
  await button(/^Ann Hello .*1 unread$/).click();
  await button(/^Ann Secret chat Secret message .*3 unread$/).click();
  expect(open).toHaveBeenCalledExactlyOnceWith('ann');
  await button('Boat 2 in call').click();
  await button("View Ben's profile").click();
  await button('Join the call in Ben').click();
  await button('Join the call in Boat').click();
  expect(log.mock.calls).toEqual([
    ['dm', ann],
    ['group', group],
    ['profile', ben],
    ['join', ben, 'r1'],
    ['join group', group],
  ]);
  await redraw({ callBusy: true });
  await expect.element(button('Join the call in Ben')).toBeDisabled();
});

test.each([
  ['Ben', 'שלום', ' לכולם'],
  ['דנה', 'Hello', ' everybody'],
  ['Ben', '@Dana שלום', ' לכולם'],
  ['Ben', '@דנה כהן hello', ' everybody'],
  ['דנה', 'OK שלום', ' לכולם'],
  ['Ben', 'דנה hello', ' everybody'],
])('a long text that %s begins with “%s” is cut off at its end', async (displayName, start, more) => {
  const { deliver } = await setUp();
  const lastMessage = { fromUserId: '0', body: start + more.repeat(30) };
  const members = [displayName, 'Dana', 'דנה כהן'].map((name, i) => ({ userId: `${i}`, displayName: name }));
  deliver(
    { type: 'group-list', groups: [{ id: 'g', name: 'Boat', members }] },
    {
      type: 'conversation-list',
      conversations: [{ kind: 'group', id: 'g', lastActivityTs: 1, lastMessage }],
    },
  );
  const word = start.split(' ').at(-1)!;
  const shown = page.getByText(word);
  await expect.element(shown).toBeVisible();
  const line = shown.element();
  const at = line.textContent.indexOf(word);
  const letters = document.createRange();
  letters.setStart(line.firstChild!, at);
  letters.setEnd(line.firstChild!, at + word.length);
  const [seen, box] = [letters.getBoundingClientRect(), line.getBoundingClientRect()];
  expect(seen.left).toBeGreaterThanOrEqual(box.left);
  expect(seen.right).toBeLessThanOrEqual(box.right);
});

test("a new message is offered to friends who aren't blocked, those online first while presence is known", async () => {
  const { deliver, sockets, clock, log } = await setUp();
  const cat = friend('cat', 'Cat');
  deliver(friendList([ann, cat, ben], [cat]), noConversations);
  await button('Message a friend').click();
  const offered = () =>
    page
      .getByRole('button', { name: /^Message (?!a friend)/ })
      .elements()
      .map((element) => element.textContent);
  await expect.poll(offered).toEqual(['BBenOnline', 'AAnnAway']);
  sockets.last().drop();
  await clock.advance(3000);
  await expect.poll(offered).toEqual(['AAnn', 'BBen']);
  await button('Message Ben').click();
  expect(log.mock.calls).toEqual([['dm', ben]]);
  await expect.element(button('Message Ben')).not.toBeInTheDocument();
});
