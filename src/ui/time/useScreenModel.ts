import { useEffect, useState } from 'react';
import { useStore } from '../../state/hooks/useStore';
import type { ScreenModel } from '../../time/screenModel';

/** What a model shows, and the model itself, which works for as long as the component is there. */
export function useScreenModel<T, M extends ScreenModel<T>>(
  create: () => M & ScreenModel<T>,
): readonly [shown: T, model: M] {
  const [model] = useState(create);
  useEffect(() => model.open(), [model]);
  return [useStore<T>(model), model];
}
