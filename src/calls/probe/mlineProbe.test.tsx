import { expect, test } from 'vitest';
import { releaseProbeMedia, runMlineAdoptProbe } from './mlineProbe';

test('the probe finds the lines of a call where the mesh expects them', async () => {
  const said: string[] = [];
  const verdicts = await runMlineAdoptProbe((line) => said.push(line));
  releaseProbeMedia();
  expect(verdicts.map(({ scenario, verdict }) => `${scenario}: ${verdict.split(' ')[0]}`)).toEqual([
    expect.stringMatching(/^joinGlare fix=OFF: (NOT-)?REPRODUCED$/),
    'joinGlare fix=ON : FIXED',
    'pureAnswer fix=OFF: native',
    'racedOffer fix=ON share-then-camera: FIXED',
    'lateScreen fix=ON tier-2 backfill: FIXED',
    'politeRejoinWithCamera fix=ON: FIXED',
    'politeSharerCameraOff fix=ON: FIXED',
  ]);
  expect(said).toContain('  [joinGlare fix=ON ] A SUPPRESSED initial polite offer');
});
