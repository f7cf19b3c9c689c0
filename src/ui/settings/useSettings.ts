import { createContext, useContext, useEffect, useState } from 'react';
import { usePhone } from '../../phone/usePhone';
import { afterNextPaint } from '../../platform/nextPaint';
import { useStore } from '../../state/hooks/useStore';
import { createSettings, type Settings } from './settings';

export const SettingsContext = createContext<Settings | null>(null);

export function useSettings(): Settings {
  const settings = useContext(SettingsContext);
  if (!settings) throw new Error('There are no settings around this page');
  return settings;
}

/** Reads one value from the settings: a field, an entry or a plain value, as for `useStore`. */
export function useSettingsValue<T>(select: (settings: Settings) => T): T {
  const settings = useSettings();
  return useStore({ get: () => select(settings), subscribe: settings.subscribe });
}

/** The settings for a newly opened You tab. */
export function useNewSettings(): Settings {
  const phone = usePhone();
  const [settings] = useState(() => createSettings(phone));
  // The tab is drawn first; the requests that this starts can wait.
  useEffect(() => {
    let end: (() => void) | undefined;
    let isGone = false;
    afterNextPaint(() => {
      if (!isGone) end = settings.start();
    });
    return () => {
      isGone = true;
      end?.();
    };
  }, [settings]);
  return settings;
}
