// Loads the animations of emoji from the server: Lottie documents, one for each emoji.
import { request } from '../../../platform/network/http';
import { animEmojiBase } from '../../../vocabulary/server';

/** A Lottie document that has been checked: it loads nothing from elsewhere, and is small enough to be drawn. */
export interface AnimationDocument {
  readonly fr: number;
  readonly op: number;
  readonly layers: readonly unknown[];
  readonly markers?: unknown;
}

const MAX_TEXT = 1_500_000;
const MAX_SECONDS = 30;
/** Maximum number of shapes in a frame. */
const MAX_PARTS = 20_000;

type Json = { readonly [field: string]: unknown };

const isRecord = (value: unknown): value is Json => typeof value === 'object' && value !== null;
const listOf = (value: unknown): readonly Json[] => (Array.isArray(value) ? value.filter(isRecord) : []);
const isPositive = (value: unknown): boolean =>
  typeof value === 'number' && Number.isFinite(value) && value > 0;

/** The largest number of copies that a repeater makes, at rest or in any of its key frames. */
function copiesOf({ c }: Json): number {
  const steps = isRecord(c) ? [c.k].flat() : [];
  const counts = steps.map((step) => Number(isRecord(step) ? [step.s].flat()[0] : step));
  return Math.max(1, ...counts.filter((count) => !Number.isNaN(count)));
}

/** Counts the shapes that are really drawn: a short document can repeat itself a million times. */
function countParts(layers: readonly Json[], compositions: ReadonlyMap<unknown, readonly Json[]>): number {
  let spent = 0;
  const spend = () => {
    spent += 1;
    if (spent > MAX_PARTS) throw new RangeError('The animation has too many parts');
  };
  const shapes = (items: readonly Json[]): number => {
    let parts = 0;
    let copies = 1;
    for (const item of items) {
      spend();
      parts += item.ty === 'gr' ? shapes(listOf(item.it)) : 1;
      if (item.ty === 'rp') copies *= copiesOf(item);
    }
    return parts * copies;
  };
  const all = (list: readonly Json[]): number => {
    let parts = 0;
    for (const layer of list) {
      spend();
      parts += 1 + shapes(listOf(layer.shapes)) + all(compositions.get(layer.refId) ?? []);
    }
    return parts;
  };
  return all(layers);
}

const isEmbedded = ({ p, u }: Json): boolean =>
  p === undefined || (typeof p === 'string' && p.startsWith('data:image/') && !u);

function isDrawable(layers: readonly Json[], assets: readonly Json[]): boolean {
  const compositions = new Map(assets.map(({ id, layers: inner }) => [id, listOf(inner)]));
  try {
    return countParts(layers, compositions) <= MAX_PARTS;
  } catch {
    return false;
  }
}

/** Returns null for an animation that can't be played here, and throws if the text is not JSON. */
export function readAnimation(text: string): AnimationDocument | null {
  if (text.length > MAX_TEXT) return null;
  const document: unknown = JSON.parse(text);
  if (!isRecord(document)) return null;
  const { v, w, h, fr, ip = 0, op, markers } = document;
  if (![w, h, fr, op].every(isPositive) || Number(op) / Number(fr) > MAX_SECONDS) return null;
  const layers = listOf(document.layers);
  const assets = listOf(document.assets);
  if (layers.length === 0 || !assets.every(isEmbedded) || !isDrawable(layers, assets)) return null;
  // Only these fields go to the player. It would load fonts and further segments from any address in the document.
  return { v, w, h, fr, ip, op, layers, assets, markers } as AnimationDocument;
}

const ANSWER_MS = 20_000;

const loads = new Map<string, Promise<AnimationDocument | null>>();

async function load(url: string): Promise<AnimationDocument | null> {
  try {
    const response = await request({ url, timeoutMs: ANSWER_MS });
    if (response.status >= 200 && response.status < 300) return readAnimation(response.text());
  } catch {
    loads.delete(url);
  }
  return null;
}

/** Null if the server has no such animation. Each is requested once, and again only after a failure. */
export function loadAnimEmoji(name: string, serverUrl: string): Promise<AnimationDocument | null> {
  const url = `${animEmojiBase(serverUrl)}/${name}.json`;
  const loading = loads.get(url) ?? load(url);
  loads.set(url, loading);
  return loading;
}
