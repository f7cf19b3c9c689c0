import { type ProbeVerdict, releaseProbeMedia, runMlineAdoptProbe } from '../../../calls/probe/mlineProbe';
import { log } from '../../../platform/log';
import { permissions } from '../../../platform/permissions';
import { createStore, patch, type Readable } from '../../../state/store';

interface ProbeState {
  readonly status: 'idle' | 'running' | 'done' | 'error';
  readonly lines: readonly string[];
  readonly verdicts: readonly ProbeVerdict[];
}

/** The runs made while `ProbeScreen` is open. They share the camera and the microphone. */
interface ProbeRun extends Readable<ProbeState> {
  /** Does nothing while a run goes on. */
  start(): Promise<void>;
  /** Releases the camera and the microphone, after the current run if there is one. */
  end(): void;
}

async function askForDevices(): Promise<void> {
  const refused: string[] = [];
  for (const name of ['CAMERA', 'RECORD_AUDIO'] as const) {
    if ((await permissions.request(name)) !== 'granted') refused.push(name);
  }
  if (refused.length > 0) throw new Error(`permissions denied: ${refused.join(',')}`);
}

export function createProbeRun(probe = runMlineAdoptProbe, ask = askForDevices): ProbeRun {
  const store = createStore<ProbeState>({ status: 'idle', lines: [], verdicts: [] });
  let hasEnded = false;
  const say = (line: string) => {
    log.info(line);
    patch(store, { lines: [...store.get().lines, line] });
  };
  return {
    get: store.get,
    subscribe: store.subscribe,
    async start() {
      if (store.get().status === 'running') return;
      store.set({ status: 'running', lines: [], verdicts: [] });
      try {
        await ask();
        patch(store, { verdicts: await probe(say), status: 'done' });
      } catch (error) {
        say(`PROBE ERROR: ${error}`);
        patch(store, { status: 'error' });
      }
      if (hasEnded) releaseProbeMedia();
    },
    end() {
      hasEnded = true;
      if (store.get().status !== 'running') releaseProbeMedia();
    },
  };
}
