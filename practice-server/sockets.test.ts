import { afterEach, beforeEach, expect, test } from 'vitest';
import type { Concern } from './concern';
import { concerns } from './concerns';
import { text } from './fields';
import { type Practice, startPractice } from './practiceDevice';
import type { Line } from './sockets';

const inside = new Map<Line, string>();
const tell = () => {
  for (const line of inside.keys()) line.send({ type: 'inside', names: [...inside.values()] });
};

/** A concern with sockets of its own, which need no account. */
const porch: Concern = {
  features: { fileRelay: true },
  sockets: {
    enter: (line) => ({
      receive(frame) {
        if (frame.type === 'enter') inside.set(line, text(frame, 'name'));
        tell();
      },
      closed() {
        inside.delete(line);
        tell();
      },
    }),
  },
};

let practice: Practice;
beforeEach(async () => {
  practice = await startPractice({ concerns: [...concerns, porch] });
});
afterEach(() => practice.end());

test('the first frame of a socket decides who serves it to its end', async () => {
  const ada = await practice.join('ada');
  expect(ada.features).toMatchObject({ search: true, aiDms: true, fileRelay: true });
  const [one, two] = [await practice.connect(), await practice.connect()];
  one.send('enter', { name: 'One' });
  two.send('enter', { name: 'Two' });
  await one.next('inside', (f) => f.names.length === 2);
  // On this socket a ping means nothing special, and a hello signs nobody in.
  one.send('ping');
  one.send('hello', { sessionToken: 'x' });
  expect(await one.next('inside')).toMatchObject({ names: ['One', 'Two'] });
  two.close();
  await one.next('inside', (f) => f.names.length === 1);

  for (const first of ['ping', 'unheard-of']) {
    const stranger = await practice.connect();
    stranger.send(first);
    stranger.send('enter', { name: 'Late' });
    expect(await stranger.settle()).toEqual([{ type: 'pong' }]);
  }
  expect([...inside.values()]).toEqual(['One']);

  practice.server.mischief.answer('enter', () => ({ type: 'full' }));
  const third = await practice.connect();
  third.send('enter', { name: 'Three' });
  await third.next('full');
});
