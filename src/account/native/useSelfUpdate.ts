import { useStore } from '../../state/hooks/useStore';
import type { SelfUpdate, SelfUpdateControls } from './selfUpdate';

export const useSelfUpdate = (updater: SelfUpdate): SelfUpdateControls => ({
  ...useStore(updater),
  ...updater.actions,
});
