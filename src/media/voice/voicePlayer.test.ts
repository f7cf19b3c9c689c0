import { expect, test, vi } from 'vitest';
import type { VoiceListener } from '../../platform/sound/voiceEngine';
import { VoiceNotePlayer } from './voicePlayer';

const sound = new Blob(['la la']);

function setUp(kept = new Map<string, string>()) {
  let listener!: VoiceListener;
  const engine = {
    setListener(own: VoiceListener) {
      listener = own;
    },
    play: vi.fn(async (_source: Blob, _at: number, _rate: number) => {}),
    pause: vi.fn(),
    resume: vi.fn(async () => {}),
    seek: vi.fn(),
    setRate: vi.fn(),
    stop: vi.fn(),
  };
  const store = {
    get: (key: string) => kept.get(key) ?? null,
    set: (key: string, text: string) => kept.set(key, text).size > 0,
    delete: (key: string) => void kept.delete(key),
  };
  const player = new VoiceNotePlayer(engine, store, () => 'me');
  const show = (mediaId: string, load = async (): Promise<Blob | null> => sound) =>
    player.register({ mediaId, conversationRef: 'dm:ann', label: mediaId, durationMs: 10_000, load });
  const until = (status: string) => vi.waitFor(() => expect(player.get().status).toBe(status));
  const message = (fromUserId: string, mediaId: string) => ({
    fromUserId,
    attachments: [{ mediaId, kind: 'voice', mime: '', name: '', bytes: 1, sha256: '' }],
  });
  return { kept, engine, player, show, until, message, heard: () => listener };
}

test('a tap plays, pauses and goes on; a drag jumps', async () => {
  const { engine, player, show, until, heard } = setUp();
  show('a');
  player.toggle('a');
  await until('playing');
  heard().time(3, Number.POSITIVE_INFINITY);
  expect(player.get()).toMatchObject({ positionSec: 3, durationSec: 10 });
  heard().time(3, 12);
  player.toggle('a');
  expect(player.get().status).toBe('paused');
  player.seekFraction('a', 1.5);
  expect([engine.seek.mock.calls, player.get().positionSec]).toEqual([[[12]], 12]);
  player.toggle('a');
  await until('playing');
  player.cycleRate();
  player.forget('a');
  expect(player.get()).toMatchObject({ status: 'idle', mediaId: null, rate: 1.5 });
  player.seekFraction('a', 0.5);
  await until('playing');
  expect(engine.play.mock.lastCall).toEqual([sound, 5, 1.5]);
});

test('after a note comes the next that somebody else sent and nobody heard', async () => {
  const { kept, player, show, until, message, heard } = setUp();
  const history = [message('ann', 'a'), message('me', 'own'), message('ann', 'away'), message('ann', 'b')];
  player.registerHistory('dm:ann', () => [...history, message('ann', 'c')]);
  for (const id of ['a', 'own', 'b', 'c']) show(id);
  player.toggle('a');
  await until('playing');
  expect(player.get().upNext).toBe(2);
  heard().ended();
  await vi.waitFor(() => expect(player.get()).toMatchObject({ mediaId: 'b', status: 'playing', upNext: 1 }));
  player.played.mark('c');
  heard().ended();
  expect(player.get().status).toBe('idle');

  const later = setUp(kept).player.played;
  expect([later.has('b'), later.has('away')]).toEqual([true, false]);
  later.forget();
  expect(setUp(kept).player.played.has('b')).toBe(false);
});

test('of several quick taps only the last note plays, and one that can’t be loaded shows an error', async () => {
  const { engine, player, show, until } = setUp();
  let deliver!: (source: Blob) => void;
  show(
    'slow',
    () =>
      new Promise((resolve) => {
        deliver = resolve;
      }),
  );
  show('b');
  show('gone', async () => null);
  player.toggle('slow');
  player.toggle('b');
  await until('playing');
  deliver(sound);
  await Promise.resolve();
  expect([engine.play.mock.calls.length, player.get().mediaId]).toEqual([1, 'b']);
  player.toggle('gone');
  await until('error');
});
