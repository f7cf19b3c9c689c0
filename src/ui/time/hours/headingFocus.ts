import { createContext, type RefCallback, useContext, useEffect, useMemo, useState } from 'react';
import type { Text } from 'react-native';
import { focusView } from '../../../platform/input/focus';

interface HeadingFocus {
  /** Moves the screen reader to that heading, once it is drawn. */
  readonly moveTo: (name: string) => void;
  readonly register: (name: string, heading: Text | null) => void;
}

export const HeadingFocusContext = createContext<HeadingFocus>({ moveTo() {}, register() {} });

/** For forms in which a pressed button may disappear: the focus moves to a heading instead of being lost. */
export function useHeadingFocus(): HeadingFocus {
  const [headings] = useState(() => new Map<string, Text>());
  const [target, setTarget] = useState<{ readonly name: string } | null>(null);
  useEffect(() => {
    const heading = target && headings.get(target.name);
    if (heading) focusView(heading);
  }, [target, headings]);
  return useMemo(
    () => ({
      moveTo: (name) => setTarget({ name }),
      register(name, heading) {
        if (heading) headings.set(name, heading);
        else headings.delete(name);
      },
    }),
    [headings],
  );
}

/** Makes a heading one that the focus can move to. */
export function useHeadingRef(name: string): RefCallback<Text> {
  const { register } = useContext(HeadingFocusContext);
  return useMemo(() => (heading) => register(name, heading), [register, name]);
}
