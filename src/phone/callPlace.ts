// Where a call is shown: over the app, or as a bar at its top while the person does something else.
import type { Calls } from '../calls/subsystem';
import { createStore, type Readable } from '../state/store';
import { callInFront } from '../state/stores/callInFront';
import { subscribeToAll } from '../state/subscribeToAll';

export type CallPlace = 'ring' | 'screen' | 'bar' | null;

interface CallPlaceInputs {
  readonly rings: boolean;
  readonly runs: boolean;
  /** The person went back to the app during the call. */
  readonly minimised: boolean;
  /** The app can be used: the phone isn't locked, the first steps are done, and the server accepts this version. */
  readonly hasApp: boolean;
}

function callPlace({ rings, runs, minimised, hasApp }: CallPlaceInputs): CallPlace {
  if (runs) return minimised && hasApp ? 'bar' : 'screen';
  return rings ? 'ring' : null;
}

interface CallPlaceSources {
  readonly calls: Pick<Calls, 'call' | 'ringing'>;
  readonly hasApp: Readable<boolean>;
}

export interface CallPlaceApi extends Readable<CallPlace> {
  readonly hasApp: Readable<boolean>;
  minimise(): void;
  restore(): void;
}

export function createCallPlace({ calls, hasApp }: CallPlaceSources) {
  const minimised = createStore(false);
  const runs = () => calls.call.get().phase !== 'idle';
  const subscribe = subscribeToAll(calls.call, calls.ringing, hasApp, minimised);
  const get = () =>
    callPlace({
      rings: calls.ringing.get() !== null,
      runs: runs(),
      minimised: minimised.get(),
      hasApp: hasApp.get(),
    });
  const minimise = () => minimised.set(runs());
  const follow = () => {
    if (!runs()) minimised.set(false);
    const place = get();
    callInFront.set(place === 'ring' || place === 'screen');
  };
  return {
    api: { get, subscribe, hasApp, minimise, restore: () => minimised.set(false) } satisfies CallPlaceApi,
    start(): () => void {
      const end = subscribe(follow);
      follow();
      return () => {
        end();
        callInFront.set(false);
      };
    },
  };
}
