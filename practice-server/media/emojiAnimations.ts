import type { Concern } from '../concern';
import { json } from '../http/routes';

const FRAME_RATE = 60;
const FRAMES = 60;

const still = (k: unknown) => ({ a: 0, k });

/** An animated value with a key frame for each step, eased in and out. */
const moving = (...steps: readonly (readonly [frame: number, value: readonly number[]])[]) => ({
  a: 1,
  k: steps.map(([t, s]) => ({ t, s, i: { x: [0.6], y: [1] }, o: { x: [0.4], y: [0] } })),
});

interface Motion {
  readonly position: object;
  readonly scale: object;
  readonly color: readonly [number, number, number];
}

const layer = (shape: object, { position, scale, color }: Motion, index: number) => ({
  ty: 4,
  ind: index + 1,
  ip: 0,
  op: FRAMES,
  st: 0,
  ks: { o: still(100), r: still(0), p: position, a: still([0, 0, 0]), s: scale },
  shapes: [
    {
      ty: 'gr',
      it: [
        shape,
        { ty: 'fl', c: still([...color, 1]), o: still(100) },
        { ty: 'tr', p: still([0, 0]), a: still([0, 0]), s: still([100, 100]), r: still(0), o: still(100) },
      ],
    },
  ],
});

const picture = (layers: readonly object[]) => ({
  v: '5.7.0',
  fr: FRAME_RATE,
  ip: 0,
  op: FRAMES,
  w: 100,
  h: 100,
  assets: [],
  layers,
});

const heart = {
  ty: 'sh',
  ks: still({
    c: true,
    v: [
      [0, -16],
      [0, 38],
    ],
    o: [
      [12, -34],
      [-66, -50],
    ],
    i: [
      [-12, -34],
      [66, -50],
    ],
  }),
};

const beat = moving([0, [100, 100]], [15, [78, 78]], [30, [112, 112]], [45, [95, 95]], [59, [100, 100]]);

const COLORS: readonly Motion['color'][] = [
  [0.93, 0.26, 0.27],
  [0.98, 0.75, 0.18],
  [0.26, 0.7, 0.35],
  [0.27, 0.52, 0.95],
];

const confetti = Array.from({ length: 12 }, (_, i) => {
  const angle = (i / 12) * 2 * Math.PI;
  const at = (distance: number) => [50 + Math.cos(angle) * distance, 50 + Math.sin(angle) * distance, 0];
  return layer(
    { ty: 'el', p: still([0, 0]), s: still([10, 10]) },
    {
      position: moving([0, at(0)], [40, at(i % 2 ? 42 : 26)], [59, at(i % 2 ? 44 : 28)]),
      scale: moving([0, [20, 20]], [30, [120, 120]], [59, [60, 60]]),
      color: COLORS[i % COLORS.length]!,
    },
    i,
  );
});

const red: Motion = { position: still([50, 50, 0]), scale: beat, color: [0.87, 0.16, 0.22] };

/** Two animated emoji, so that the app has something to play. */
export const emojiAnimations: Concern = {
  routes: {
    'GET /updates/emoji-anim/2764.json': () => json(picture([layer(heart, red, 0)])),
    'GET /updates/emoji-anim/1f389.json': () => json(picture(confetti)),
  },
};
