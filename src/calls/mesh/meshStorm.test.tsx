import { beforeAll, expect, test } from 'vitest';
import { createFakeRooms } from '../../media/doubles/rooms';
import { mediaStreams } from '../../platform/capture/mediaStreams';
import { pause, systemClock } from '../../platform/clock';
import { pick, seededDice } from '../../platform/doubles/dice';
import { expectAllWell } from '../doubles/expectAllWell';
import { Guest } from '../doubles/guest';

// `npm run storms` runs more of them.
const [first = 1, last = first] = (import.meta.env.VITE_MESH_SEEDS ?? '1-3').split('-').map(Number);
const seeds = Array.from({ length: last - first + 1 }, (_, at) => first + at);

const STEPS = 12;
const MOST_PAUSE_MS = 400;
const MOST_DELAY_MS = 80;
const NAMES = ['ada', 'ben', 'cleo', 'dan'];

beforeAll(async () => {
  // The browser plays no sound until a microphone was allowed.
  await mediaStreams.openMicrophone();
});

test.each(seeds)('after storm %i everybody sees and hears everybody', async (seed) => {
  const [roll, lag] = [seededDice(seed), seededDice(seed + 1000)];
  const rooms = createFakeRooms(() => pause(systemClock, lag(MOST_DELAY_MS)));
  const guests = NAMES.map((name, at) => new Guest(name, at * 3, rooms));
  const diary: string[] = [];
  const deeds = {
    'comes or goes': (guest: Guest) => (guest.isIn ? guest.leave() : guest.join()),
    'turns the voice on or off': (guest: Guest) => guest.turn('voice', guest.shown.voice === null),
    'turns the camera on or off': (guest: Guest) => guest.turn('camera', guest.shown.camera === null),
    'turns the screen on or off': (guest: Guest) => guest.turn('screen', guest.shown.screen === null),
    'loses the line': (guest: Guest) => guest.breakLine(),
    'loses the line unnoticed': (guest: Guest) => guest.breakLine(false),
    'asks for new ways': (guest: Guest) => guest.restartIce(),
  };
  try {
    for (const guest of guests) guest.join();
    for (let step = 0; step < STEPS; step++) {
      for (let more = 1 + roll(3); more > 0; more--) {
        const guest = pick(roll, guests);
        const [deed, run] = pick(roll, Object.entries(deeds));
        diary.push(`${step}: ${guest.name} ${deed}`);
        void run(guest);
      }
      await pause(systemClock, roll(MOST_PAUSE_MS));
    }
    for (const guest of guests) if (!guest.isIn) guest.join();
    await expectAllWell(guests, diary.join('\n'));
  } finally {
    for (const guest of guests) guest.end();
  }
  expect(guests.flatMap((guest) => guest.remains)).toEqual([]);
});
