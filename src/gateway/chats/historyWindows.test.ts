import { expect, test } from 'vitest';
import { createFakeClock } from '../../platform/doubles/clock';
import { pick, seededDice } from '../../platform/doubles/dice';
import type { ChatMessage } from '../../vocabulary/chat/messages';
import type { Frame } from '../../vocabulary/chat/outbox';
import { createOpenLine } from '../doubles/openLine';
import { createChat } from './chat';
import { createDmSync } from './dmSync';

const PAGE = 4;

/** Somebody reads and writes in a conversation while their connection breaks and others write and delete. */
function startReading(seed: number) {
  const roll = seededDice(seed);
  const clock = createFakeClock();
  const line = createOpenLine(clock);
  const dms = createDmSync({
    ...line,
    clock,
    selfId: () => 'me',
    friends: () => [],
    isLive: () => !line.state.down,
  });
  const { history, unsent, send } = createChat(dms.threads, { kind: 'dm', id: 'ann' });
  const stored: ChatMessage[] = [];
  /** What the server has sent, and what has yet to arrive. */
  const coming: Frame[] = [];
  let written = 0;
  let isReadingUp = false;

  const tell = (frame: Frame) => void (line.state.down || coming.push(frame));
  const connect = () => {
    line.state.down = false;
    dms.handle({ type: 'auth-ok', features: { jumpToMessage: roll(4) > 0 } });
    dms.restoreOutbox(line.kept.open);
    tell({ type: 'conversation-list', conversations: [] });
  };
  const store = (more: Partial<ChatMessage>) => {
    const message = { id: `${++written}`, ts: written, fromUserId: 'ann', toUserId: 'me', body: '', ...more };
    stored.push(message);
    tell({ type: 'dm', message });
  };
  const answer = () => {
    const { type, before, aroundId, clientNonce } = line.sent.shift() ?? { type: 'none' };
    if (type === 'dm-send') store({ fromUserId: 'me', toUserId: 'ann', clientNonce: String(clientNonce) });
    if (type !== 'dm-history-req') return;
    const around = stored.findIndex(({ id }) => id === aroundId);
    const older = stored.findIndex(({ ts }) => ts >= Number(before));
    const end = around >= 0 ? around + 2 : older >= 0 ? older : stored.length;
    const messages = stored.slice(Math.max(0, end - PAGE), end);
    const more = { hasMore: end > PAGE, hasMoreNewer: end < stored.length };
    tell({ type: 'dm-history', withUserId: 'ann', messages, before, aroundId, ...more });
  };
  const hear = () => {
    const frame = coming.shift();
    if (frame) dms.handle(frame);
  };
  const deeds = {
    write() {
      for (let left = 1 + roll(2 * PAGE); left > 0; left--) store({});
    },
    say: () => line.state.down || send('Hi'),
    remove() {
      for (let left = pick(roll, [1, 1, stored.length]); left > 0 && stored.length > 0; left--) {
        const [{ id }] = stored.splice(roll(stored.length), 1) as [ChatMessage];
        tell({ type: 'dm-deleted', messageId: id, withUserId: 'ann' });
      }
    },
    breakOrReturn() {
      line.sent.length = coming.length = 0;
      if (line.state.down) connect();
      else {
        line.state.down = true;
        line.kept.lineLost();
      }
    },
    answer,
    hear,
    hearMore: hear,
    scroll() {
      isReadingUp = !isReadingUp;
    },
    older: () => history.loadOlder(),
    jump: () => void (stored.length > 0 && history.jumpTo?.(pick(roll, stored).id)),
    returnToPresent: () => history.returnToPresent?.(),
  };
  connect();
  history.setActive(true, () => isReadingUp);
  history.request();
  return {
    history,
    unsent,
    stored,
    live() {
      for (let left = 30; left > 0; left--) pick(roll, Object.values(deeds))();
    },
    calmDown() {
      if (line.state.down) connect();
      for (let left = 500; left > 0 && line.sent.length + coming.length > 0; left--) {
        answer();
        hear();
      }
      expect([line.sent, coming]).toEqual([[], []]);
    },
    end: () => dms.dispose(),
  };
}

test('once all answers have come, a thread has no hole and offers what lies before and after it', () => {
  for (let seed = 1; seed <= 200; seed++) {
    const { history, unsent, stored, live, calmDown, end } = startReading(seed);
    for (let round = 0; round < 8; round++) {
      live();
      calmDown();
      const shown = history.messages.map(({ ts }) => ts);
      const from = history.hasMore ? (shown[0] ?? 0) : 0;
      const until =
        history.hasMoreNewer && history.returnToPresent ? (shown.at(-1) ?? 0) : Number.POSITIVE_INFINITY;
      const missing = stored.filter(({ ts }) => from <= ts && ts <= until && !shown.includes(ts));
      expect(missing, `seed ${seed}, round ${round}`).toEqual([]);
      // The row of a stored text would stand below newer messages.
      const stay = history.hasMoreNewer ? [] : unsent.sends.filter(({ sentId }) => sentId !== undefined);
      expect(stay, `seed ${seed}, round ${round}`).toEqual([]);
    }
    end();
  }
});
