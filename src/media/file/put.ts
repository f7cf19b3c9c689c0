import { type Clock, pause } from '../../platform/clock';
import type { HttpTransfers } from '../../platform/network/http';
import type { PutGrant, WorkOptions } from '../types';
import { watchForStall } from './abortSignals';
import { eachPercent } from './percent';

/**
 * How long a large upload may stand still: each attempt begins at the first byte, and after a tunnel, TCP takes up to two
 * minutes until it tries again.
 */
const LARGE_STILL_MS = 120_000;
const LARGE_BYTES = 10_000_000;
/** How long the server may take to answer after the last byte: it may have to store the whole file first. */
const ANSWER_MS = 60_000;
/** Together longer than most tunnels, in which phones have no connection. */
const RETRY_AFTER_MS = [1000, 3000, 10_000, 20_000, 30_000, 30_000] as const;

/** From a busy server, or from the proxy in front of one that is starting again. */
const BUSY: ReadonlySet<number> = new Set([408, 429, 502, 503, 504]);

/** Statuses after which a retry may succeed. */
export const isPassingStatus = (status: number): boolean => status >= 500 || status === 408 || status === 429;

/** Whether the address has expired, by the server's status. */
export const isExpired = (status: number): boolean => status === 403 || status === 410;

export const isSuccess = (status: number): boolean => status >= 200 && status < 300;

export async function putFile(
  { uploadBlob }: Pick<HttpTransfers, 'uploadBlob'>,
  clock: Clock,
  file: Blob,
  { url, headers }: PutGrant,
  { signal, onProgress }: WorkOptions = {},
): Promise<number> {
  let furthest = 0;
  const report = eachPercent(onProgress);
  const stillMs = file.size > LARGE_BYTES ? LARGE_STILL_MS : undefined;

  const attempt = async () => {
    const stall = watchForStall(clock, signal);
    try {
      return await uploadBlob(url, file, {
        headers,
        signal: stall.signal,
        onProgress(sent, total) {
          stall.moved(sent >= total ? ANSWER_MS : stillMs);
          if (total > 0) furthest = Math.max(furthest, Math.min(1, sent / total));
          report(furthest);
        },
      });
    } finally {
      stall.end();
    }
  };

  let hasFailedBefore = false;
  for (const wait of RETRY_AFTER_MS) {
    const status = await attempt().catch(() => null);
    signal?.throwIfAborted();
    if (status !== null && !BUSY.has(status)) {
      // A server whose disk is full takes the whole file before it says so: one more attempt is enough.
      if (!isPassingStatus(status) || hasFailedBefore) return status;
      hasFailedBefore = true;
    }
    await pause(clock, wait, signal);
  }
  return attempt();
}
