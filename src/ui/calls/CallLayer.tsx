import { useEffect, useState } from 'react';
import { usePhone } from '../../phone/usePhone';
import { whenIdle } from '../../platform/idle';
import { useStore } from '../../state/hooks/useStore';
import { lateCode } from '../../state/lateCode';
import { moveAppToBack } from '../../state/stores/keyguardBridge';
import { useBackLayer } from '../overlays/backLayers';
import { OverApp } from '../overlays/OverApp';
import { createCallView } from './callView';

const callWindow = lateCode(() => import('./CallWindow'));

/** The call goes on. */
const leaveApp = () => moveAppToBack({ clearShowWhenLocked: false });

/** What a call shows over the whole app, which stays beneath as it is. */
export function CallLayer() {
  const place = useStore(usePhone().callPlace);
  const [view] = useState(createCallView);
  const { code } = useStore(callWindow);
  // Nobody who is rung waits for it.
  useEffect(() => void whenIdle().then(callWindow.load), []);
  // At the root of the app, back would close it, and end the call.
  useBackLayer(place !== null, 'callRoot', leaveApp);
  useEffect(() => {
    if (place !== null) void callWindow.load();
    else view.reset();
  }, [place, view]);
  return (
    code &&
    (place === 'ring' || place === 'screen') && (
      <OverApp>
        <code.CallWindow shown={place} view={view} leaveApp={leaveApp} />
      </OverApp>
    )
  );
}
