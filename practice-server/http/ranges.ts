import type { Answer, HttpRequest } from './routes';

/** The bytes from the first number up to, but not including, the second. */
type Range = readonly [from: number, until: number];

/** Undefined when the header doesn't ask for a single range: everything is sent then. */
function readRange(header: string | undefined, size: number): Range | 'outside' | undefined {
  const [, first = '', last = ''] = /^bytes=(\d*)-(\d*)$/.exec(header ?? '') ?? [];
  if (!first && !last) return undefined;
  if (first && last && Number(last) < Number(first)) return undefined;
  const from = first ? Number(first) : Math.max(0, size - Number(last));
  const until = first && last ? Math.min(size, Number(last) + 1) : size;
  return from < until ? [from, until] : 'outside';
}

/** Whether the file is still the one of which the client has a part. A weak ETag can't tell. */
function isCurrent(ifRange: string | undefined, headers: Headers): boolean {
  if (!ifRange) return true;
  return !ifRange.startsWith('W/') && [headers.get('etag'), headers.get('last-modified')].includes(ifRange);
}

/** Reduces an answer's blob to the requested range. */
export function inRange(answer: Answer, { method, headers: asked }: HttpRequest): Answer {
  const { status, headers, body } = answer;
  if (method !== 'GET' || status !== 200 || !(body instanceof Blob)) return answer;
  const whole = { ...answer, headers: { 'Accept-Ranges': 'bytes', ...headers } };
  const wanted = isCurrent(asked['if-range']?.toString(), new Headers(headers)) ? asked.range : undefined;
  const range = readRange(wanted, body.size);
  if (!range) return whole;
  if (range === 'outside') return { status: 416, headers: { 'Content-Range': `bytes */${body.size}` } };
  const [from, until] = range;
  return {
    status: 206,
    headers: { ...whole.headers, 'Content-Range': `bytes ${from}-${until - 1}/${body.size}` },
    body: body.slice(from, until, body.type),
  };
}
