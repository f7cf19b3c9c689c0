// Tries out how this browser binds the media lines of a call to senders, when both ends join and share in different
// orders. It takes about a minute, and reports to the person who started it and to the log.

import { type MediaTrack, mediaStreams } from '../../platform/capture/mediaStreams';
import { log as platformLog } from '../../platform/log';
import { ProbePeer } from './probePeer';
import { type Findings, type Scenario, scenarios } from './probeScenarios';

type Say = (line: string) => void;

export interface ProbeVerdict {
  readonly scenario: string;
  readonly verdict: string;
}

interface Media {
  readonly audio: MediaTrack;
  readonly video: MediaTrack;
}

let media: Media | null = null;

async function initProbeMedia(say: Say): Promise<Media> {
  if (media) return media;
  const audio = (await mediaStreams.openMicrophone()).getAudioTracks()[0]!;
  try {
    const size = { width: { ideal: 320 }, height: { ideal: 240 }, frameRate: { ideal: 15 } };
    const camera = await mediaStreams.openCamera({ facingMode: 'user', ...size });
    media = { audio, video: camera.getVideoTracks()[0]! };
  } catch (error) {
    audio.stop();
    throw error;
  }
  say(`media ready: audio="${audio.label || 'mic'}" video="${media.video.label || 'camera'}"`);
  return media;
}

/** Releases the camera and the microphone, which all runs share until then. */
export function releaseProbeMedia(): void {
  media?.audio.stop();
  media?.video.stop();
  media = null;
}

async function run({ name, a, b = {}, play }: Scenario, { audio, video }: Media, say: Say) {
  say(`\n=== scenario ${name} ===`);
  const log: Say = (line) => say(`  [${name}] ${line}`);
  const ends = {
    a: new ProbePeer('A', true, audio, a(video), log),
    b: new ProbePeer('B', false, audio, b, log),
  };
  let findings: Findings;
  try {
    findings = await play({ ...ends, video, log });
  } catch (error) {
    findings = { verdict: `ERROR: ${(error instanceof Error && error.stack) || error}` };
  }
  ends.a.pc.close();
  ends.b.pc.close();
  log(`VERDICT: ${findings.verdict}`);
  return { scenario: name, ...findings };
}

/** Rejects when there is no camera or microphone. */
export async function runMlineAdoptProbe(say: Say): Promise<ProbeVerdict[]> {
  const found = await initProbeMedia(say);
  const results = [];
  for (const scenario of scenarios) results.push(await run(scenario, found, say));
  platformLog.info(`PROBE_DONE ${JSON.stringify(results, null, 1)}`);
  return results.map(({ scenario, verdict }) => ({ scenario, verdict }));
}
