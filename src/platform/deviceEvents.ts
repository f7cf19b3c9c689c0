import { createListeners, type Listeners } from './listeners';

export interface DeviceEvents {
  emit(name: string): void;
  on(name: string, listener: () => void): () => void;
}

const byName = new Map<string, Listeners<void>>();

/** Signals by name between parts that don't know one another. */
export const deviceEvents: DeviceEvents = {
  emit: (name) => byName.get(name)?.call(),
  on(name, listener) {
    let listeners = byName.get(name);
    if (!listeners) {
      listeners = createListeners<void>();
      byName.set(name, listeners);
    }
    return listeners.add(listener);
  },
};
