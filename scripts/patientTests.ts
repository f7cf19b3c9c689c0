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

// These wait for a second otherwise, and have no setting as `expect.poll` has.
const { waitFor, waitUntil } = vi;
vi.waitFor = (check, options) => waitFor(check, patiently(options));
vi.waitUntil = (check, options) => waitUntil(check, patiently(options));
