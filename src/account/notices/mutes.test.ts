import { afterEach, expect, test, vi } from 'vitest';
import {
  applyAllMutes,
  channelsToMute,
  channelsToUnmute,
  clearAllMutes,
  clearConversationMute,
  isConversationMuted,
  isMutedIn,
  MUTE_FOREVER,
  mutedUntilOf,
  muteSink,
  muteUntil,
  onMutesChanged,
  parseMutes,
  serializeMutes,
  setConversationMute,
  withMute,
} from './mutes';

afterEach(clearAllMutes);

const HOUR = 3_600_000;

test('a mute made here is told to the server, one that the server tells of is not', () => {
  const send = vi.fn();
  const unregister = muteSink.register?.(send);
  const until = muteUntil(HOUR);
  setConversationMute('ann', until);
  muteSink.applyOne('ben', until);
  expect(['ann', 'ben'].map((key) => mutedUntilOf(key))).toEqual([until, until]);
  clearConversationMute('ann');
  expect(isConversationMuted('ann')).toBe(false);
  muteSink.applyAll([{ convoId: 'cleo', mutedUntil: MUTE_FOREVER }]);
  expect(['ben', 'cleo'].map((key) => isConversationMuted(key))).toEqual([false, true]);
  clearAllMutes();
  unregister?.();
  setConversationMute('ann', until);
  expect(send.mock.calls).toEqual([
    ['ann', until],
    ['ann', 0],
  ]);
});

test('screens hear of real changes only', () => {
  const list = [{ convoId: 'ann', mutedUntil: MUTE_FOREVER }];
  applyAllMutes(list);
  const listener = vi.fn();
  const leave = onMutesChanged(listener);
  applyAllMutes([...list, { convoId: 'ben', mutedUntil: 5 }]);
  expect(listener).not.toHaveBeenCalled();
  clearAllMutes();
  expect(listener).toHaveBeenCalledOnce();
  leave();
});

test('muting a community leaves longer mutes of its channels', () => {
  const until = new Map([
    ['day', 24 * HOUR],
    ['over', 5],
  ]);
  const reader = (id: string) => until.get(id) ?? 0;
  expect(channelsToMute(['day', 'over', 'none'], reader, HOUR)).toEqual(['over', 'none']);
  expect(channelsToUnmute(['day', 'over', 'none'], reader, 10)).toEqual(['day']);
});

test('mutes end by themselves, and what is no mute is not read', () => {
  const mutes = parseMutes(`{"a":5,"b":20,"":20,"c":"20","d":null,"__proto__":30,"e":${MUTE_FOREVER}}`, 10);
  expect([...mutes.keys()]).toEqual(['b', '__proto__', 'e']);
  expect(['b', 'e', 'toString'].map((key) => isMutedIn(mutes, key, 20))).toEqual([false, true, false]);
  expect(parseMutes(serializeMutes(mutes, 25), 25)).toEqual(withMute(mutes, 'b', 25, 25));
  expect(['[1]', 'null', 'x', null].map((text) => parseMutes(text).size)).toEqual([0, 0, 0, 0]);
});
