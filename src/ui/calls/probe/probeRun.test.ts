import { expect, test, vi } from 'vitest';
import { createProbeRun } from './probeRun';

test('probes run one at a time, and a refused permission is reported and can be asked for again', async () => {
  const verdicts = [{ scenario: 'join', verdict: 'FIXED' }];
  const probe = vi.fn(async (say: (line: string) => void) => {
    say('media ready');
    return verdicts;
  });
  const ask = vi.fn(async () => {}).mockRejectedValueOnce(new Error('permissions denied: CAMERA'));
  const run = createProbeRun(probe, ask);
  await Promise.all([run.start(), run.start()]);
  expect(ask).toHaveBeenCalledOnce();
  expect(run.get()).toEqual({
    status: 'error',
    lines: ['PROBE ERROR: Error: permissions denied: CAMERA'],
    verdicts: [],
  });
  await run.start();
  expect(run.get()).toEqual({ status: 'done', lines: ['media ready'], verdicts });
});
