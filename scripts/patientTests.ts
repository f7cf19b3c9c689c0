import { inject, vi } from 'vitest';

declare module 'vitest' {
  interface ProvidedContext {
    patienceMs: number;
  }
}

const patiently = <Options extends object>(options?: number | Options) => ({
  timeout: inject('patienceMs'),
  ...(typeof options === 'number' ? { timeout: options } : options),
});

// Both give up after a second by default, and no setting of the test runner changes that, as one does for
// `expect.poll`.
const { waitFor, waitUntil } = vi;
vi.waitFor = (check, options) => waitFor(check, patiently(options));
vi.waitUntil = (check, options) => waitUntil(check, patiently(options));
