import { useEffect, useState } from 'react';
import { StyleSheet, View } from 'react-native';
import { usePhone } from '../../phone/usePhone';
import { whenIdle } from '../../platform/idle';
import { announce } from '../../platform/screen/announce';
import { useStore } from '../../state/hooks/useStore';
import { lazyCode } from '../../state/lazyCode';
import { moveAppToBack } from '../../state/stores/keyguardBridge';
import { LazyScreen } from '../controls/LazyScreen';
import { ScreenBoundary } from '../controls/ScreenBoundary';
import { useBackLayer } from '../overlays/backLayers';
import { OverApp } from '../overlays/OverApp';
import { silenceLine } from './callTexts';
import { createCallView } from './callView';

const callWindow = lazyCode(() => import('./CallWindow'));

/** Only hides the app; the call goes on. */
const leaveApp = () => moveAppToBack({ clearShowWhenLocked: false });

/** Shows a ring or a call over the whole app, which stays as it is beneath. */
export function CallLayer() {
  const { calls, callPlace } = usePhone();
  const place = useStore(callPlace);
  const [view] = useState(createCallView);
  const { code } = useStore(callWindow);
  // Loads the call window in advance, so that a ring shows without delay.
  useEffect(() => void whenIdle().then(callWindow.load), []);
  // Going back from the app's first screen would close the app and end the call.
  useBackLayer(place !== null, 'callRoot', leaveApp);
  useEffect(() => {
    if (place === null) view.reset();
  }, [place, view]);
  // Announces that the friend has left or can't be heard, also while the call is only a bar.
  const silence = useStore(calls.call, silenceLine);
  useEffect(() => {
    if (silence !== null) announce(silence);
  }, [silence]);
  if (place !== 'ring' && place !== 'screen') return null;
  const leave =
    place === 'ring'
      ? { label: 'Decline', onPress: () => calls.call.get().declineIncoming() }
      : { label: 'Hang up', onPress: () => calls.call.get().leave() };
  return (
    <OverApp>
      {code ? (
        <code.CallWindow shown={place} view={view} leave={leave} leaveApp={leaveApp} />
      ) : (
        <View style={StyleSheet.absoluteFill}>
          <ScreenBoundary leave={leave}>
            <LazyScreen from={callWindow}>{() => null}</LazyScreen>
          </ScreenBoundary>
        </View>
      )}
    </OverApp>
  );
}
