import { useEffect, useState } from 'react';
import { useStore } from '../../state/hooks/useStore';
import type { ScreenModel } from '../../time/screenModel';

/** Creates a model and keeps it open while the component is mounted; returns its current state with it. */
export function useScreenModel<T, M extends ScreenModel<T>>(
  create: () => M & ScreenModel<T>,
): readonly [shown: T, model: M] {
  const [model] = useState(create);
  useEffect(() => model.open(), [model]);
  return [useStore<T>(model), model];
}
