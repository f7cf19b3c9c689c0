import type { AppPhase, AppState } from '../appState';
import { createListeners } from '../listeners';

export interface FakeAppState extends AppState {
  become(phase: AppPhase): void;
}

export function createFakeAppState(phase: AppPhase = 'active'): FakeAppState {
  const listeners = createListeners<AppPhase>();
  return {
    current: () => phase,
    onChange: listeners.add,
    become(next) {
      phase = next;
      listeners.call(next);
    },
  };
}
