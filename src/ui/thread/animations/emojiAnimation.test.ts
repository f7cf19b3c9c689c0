import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { loadAnimEmoji, readAnimation } from './emojiAnimation';

const document = (more: object = {}) => ({ fr: 60, op: 60, w: 100, h: 100, layers: [{ ty: 4 }], ...more });
const read = (more: object) => readAnimation(JSON.stringify(document(more)));

test('an animation keeps nothing that the player would load from elsewhere', () => {
  const fonts = { list: [{ fPath: 'https://elsewhere.example/font.css', origin: 1 }] };
  expect(read({ fonts, segments: [{}], op: 90 })).toEqual({ ...document({ op: 90 }), ip: 0, assets: [] });
});

/** Each composition contains the next one ten times. */
const nested = Array.from({ length: 9 }, (_, i) => ({
  id: `c${i}`,
  layers: Array.from({ length: 10 }, () => ({ ty: 0, refId: `c${i + 1}` })),
}));
const repeated = (c: object) => ({ layers: [{ ty: 4, shapes: [{ ty: 'el' }, { ty: 'rp', c }] }] });

test.each([
  ['a picture from elsewhere', { assets: [{ id: 'a', p: 'x.png', u: 'https://elsewhere.example/' }] }],
  ['no frame rate', { fr: 0 }],
  ['an hour of frames', { op: 60 * 3600 }],
  ['no layers', { layers: 'many' }],
  ['millions of nested layers', { layers: [{ ty: 0, refId: 'c0' }], assets: nested }],
  ['a layer inside itself', { layers: [{ refId: 'a' }], assets: [{ id: 'a', layers: [{ refId: 'a' }] }] }],
  ['endless copies', repeated({ a: 0, k: 1e9 })],
  [
    'endless copies later on',
    repeated({
      a: 1,
      k: [
        { t: 0, s: [1] },
        { t: 9, s: [1e9] },
      ],
    }),
  ],
])('%s is not played', (_, more) => {
  expect(read(more)).toBeNull();
});

const fetched = vi.fn<(url: string) => Promise<Response>>();

beforeEach(() => {
  fetched.mockReset().mockImplementation(async () => Response.json(document()));
  vi.stubGlobal('fetch', fetched);
});
afterEach(() => vi.unstubAllGlobals());

test('each animation is requested once from a server, and again only after a failure', async () => {
  const [one, two] = ['wss://one.example/', 'wss://two.example'];
  const both = [loadAnimEmoji('1f600', one), loadAnimEmoji('1f600', one)];
  expect(await Promise.all(both)).toEqual([expect.objectContaining({ op: 60 }), expect.anything()]);
  expect(fetched.mock.calls.map(([url]) => url)).toEqual([
    'https://one.example/updates/emoji-anim/1f600.json',
  ]);

  const answers = [
    () => Promise.reject(new TypeError('offline')),
    async () => new Response('<html>'),
    async () => new Response('', { status: 404 }),
  ];
  for (const answer of answers) {
    fetched.mockImplementationOnce(answer);
    expect(await loadAnimEmoji('2764', one)).toBeNull();
  }
  expect(await loadAnimEmoji('2764', one)).toBeNull();
  expect(fetched).toHaveBeenCalledTimes(4);
  expect(await loadAnimEmoji('2764', two)).not.toBeNull();
});
