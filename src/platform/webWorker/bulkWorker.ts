import { bulkWork } from './bulkWork';

type Work = (...args: readonly unknown[]) => unknown;

addEventListener('message', async ({ data }: MessageEvent<[number, keyof typeof bulkWork, unknown[]]>) => {
  const [call, name, args] = data;
  try {
    postMessage([call, true, await (bulkWork[name] as Work)(...args)]);
  } catch (error) {
    postMessage([call, false, error]);
  }
});
// Tells the page that the worker has loaded.
postMessage(null);
