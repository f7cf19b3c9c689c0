import { useSyncExternalStore } from 'react';
import { network } from '../../platform/network';

const isUnmetered = () => network.current()?.unmetered ?? null;

/** Whether a large download costs nothing now; null when unknown. */
export const useUnmeteredNetwork = (): boolean | null => useSyncExternalStore(network.onChange, isUnmetered);
