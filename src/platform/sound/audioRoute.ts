// Where a call is heard on an Android phone. Chromium offers no loudspeakers there (`setSinkId` is missing). Its
// microphones are named after the places where a call can be heard, and opening one moves the sound of the whole
// browser there, until another is opened or none is open any more.
import { isAndroidPhone } from '../device';
import { createListeners } from '../listeners';
import { createMutex } from '../locks';
import { log } from '../log';

const SPEAKER = 'Speakerphone';
/** The other places with their names in reports. A call that isn't on the speaker is heard at the first there is. */
const QUIETER: ReadonlyMap<string, string> = new Map([
  ['Wired headset', 'WIRED_HEADSET'],
  ['USB audio', 'WIRED_HEADSET'],
  ['Bluetooth headset', 'BLUETOOTH'],
  ['Headset earpiece', 'EARPIECE'],
]);
/**
 * How often to look for headsets: few versions tell when one comes or goes. When the one in use goes, Chromium changes
 * to the speaker.
 */
const LOOK_MS = 1000;

const reports = createListeners<string>();
const restarts = createListeners<void>();
let looking: ReturnType<typeof setInterval> | undefined;
let onSpeaker = false;
/** Null while the call has no microphone: nothing would keep the sound where it was moved. */
let place: string | null = null;
let lastReport = '';
const inTurn = createMutex();

async function settle(): Promise<void> {
  const call = looking;
  if (!call) return;
  const devices = await navigator.mediaDevices.enumerateDevices();
  // That call has ended meanwhile: its report would keep the next one from getting any.
  if (looking !== call) return;
  const found = new Map<string, string>();
  for (const { kind, label, deviceId } of devices) {
    if (kind === 'audioinput') found.set(label, deviceId);
  }
  const quieter = [...QUIETER.keys()].filter((label) => found.has(label));
  const report = JSON.stringify(quieter.map((label) => QUIETER.get(label)));
  if (report !== lastReport) {
    lastReport = report;
    // May change `onSpeaker`.
    reports.call(report);
  }
  const wanted = onSpeaker ? SPEAKER : quieter[0];
  const deviceId = wanted && found.get(wanted);
  if (place === null || !deviceId || wanted === place) return;
  place = wanted;
  try {
    const opened = await navigator.mediaDevices.getUserMedia({ audio: { deviceId: { exact: deviceId } } });
    for (const track of opened.getTracks()) track.stop();
  } catch (error) {
    log.warn('[audio] the sound stays where it is', error);
    // A headset may take a moment until it can be used: the next look tries again.
    if (place === wanted) place = '';
  }
}

function settleInTurn(): void {
  inTurn(settle).catch((error: unknown) => log.warn('[audio] no list of devices', error));
}

export const audioRoute = {
  canChoose: isAndroidPhone(),
  start(): void {
    if (!audioRoute.canChoose) return;
    looking ??= setInterval(settleInTurn, LOOK_MS);
    settleInTurn();
  },
  stop(): void {
    clearInterval(looking);
    looking = undefined;
    place = null;
    lastReport = '';
  },
  useSpeaker(on: boolean): void {
    onSpeaker = on;
    settleInTurn();
  },
  /** To be called when a call has opened its microphone, which moves the sound to a headset or the speaker. */
  microphoneOpened(): void {
    if (looking) place = '';
    settleInTurn();
    if (audioRoute.canChoose) restarts.call();
  },
  /** Says when to play anew: what began without a microphone counts as music, and would stay on the loudspeaker. */
  onRestart: restarts.add,
  /** Tells which of the quieter places there are, as a JSON list. */
  onDevices: reports.add,
};
