// Runs heavy work in a worker, so that it doesn't block the page.

import { log } from '../log';
import type { BulkWork } from './bulkWork';

type Answer<Name extends keyof BulkWork> = Promise<Awaited<ReturnType<BulkWork[Name]>>>;
type RunWork = <Name extends keyof BulkWork>(name: Name, ...args: Parameters<BulkWork[Name]>) => Answer<Name>;

async function onThePage(): Promise<RunWork> {
  const { bulkWork } = await import('./bulkWork');
  return async (name, ...args) => (bulkWork[name] as (...args: readonly unknown[]) => never)(...args);
}

/** `onEnd` is called when a worker that had started breaks down. */
function inAWorker(onEnd: () => void): Promise<RunWork> {
  const worker = new Worker(new URL('./bulkWorker.ts', import.meta.url), { type: 'module' });
  const calls = new Map<number, { resolve(value: unknown): void; reject(reason: unknown): void }>();
  let lastCall = 0;
  let isReady = false;
  const run = (name: string, ...args: readonly unknown[]) =>
    new Promise<unknown>((resolve, reject) => {
      lastCall++;
      calls.set(lastCall, { resolve, reject });
      worker.postMessage([lastCall, name, args]);
    });
  return new Promise((resolve, reject) => {
    worker.onerror = () => {
      const error = new Error('The worker has failed');
      for (const call of calls.values()) call.reject(error);
      calls.clear();
      // Once the worker has started, nobody hears of `reject`: `onEnd` makes the next call start another worker.
      if (isReady) onEnd();
      reject(error);
    };
    worker.onmessage = ({ data }: MessageEvent<[number, boolean, unknown] | null>) => {
      if (!data) {
        isReady = true;
        resolve(run as RunWork);
        return;
      }
      const [id, worked, value] = data;
      const call = calls.get(id);
      calls.delete(id);
      if (worked) call?.resolve(value);
      else call?.reject(value);
    };
  });
}

/** Each runner has its own worker from its first call on: work that breaks one doesn't harm the others. */
export function createBulkRunner(): RunWork {
  let started: Promise<RunWork> | null = null;
  const start = () =>
    inAWorker(() => {
      started = null;
    }).catch((error) => {
      log.warn('[media] files are worked on by the page itself', error);
      return onThePage();
    });
  return async (name, ...args): Answer<typeof name> => {
    started ??= typeof Worker === 'undefined' ? onThePage() : start();
    return (await started)(name, ...args);
  };
}
