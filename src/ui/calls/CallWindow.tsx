import { useEffect, useRef } from 'react';
import { View } from 'react-native';
import { usePhone } from '../../phone/usePhone';
import { dialogs } from '../../platform/screen/dialogs';
import { endPinchZoom } from '../../platform/screen/pinchZoom';
import { useStore } from '../../state/hooks/useStore';
import { lazyCode } from '../../state/lazyCode';
import { LazyScreen } from '../controls/LazyScreen';
import { type Leave, ScreenBoundary } from '../controls/ScreenBoundary';
import { createStyles } from '../createStyles';
import { ModalWindow } from '../overlays/ModalWindow';
import { NewlyShown } from '../overlays/NewlyShown';
import { NoticeLine } from '../overlays/NoticeLine';
import { useSafeInsets } from '../safeArea';
import { space } from '../theme';
import type { CallView } from './callView';
import { IncomingCallScreen } from './IncomingCallScreen';

const runningCall = lazyCode(() => import('./RunningCall'));

/** Where notices appear: above the caller of a ring, and below the title of a call. */
const NOTICE_TOP = { ring: space.sm, screen: 64 };

interface CallWindowProps {
  readonly shown: 'ring' | 'screen';
  readonly view: CallView;
  /** Lets the person decline or hang up even if the screen of the call can't be drawn. */
  readonly leave: Leave;
  /** Only hides the app; the call goes on. */
  readonly leaveApp: () => void;
}

/** One window for the ring and the call. When one replaces the other, its buttons ignore presses for a moment. */
export function CallWindow({ shown, view, leave, leaveApp }: CallWindowProps) {
  const { callPlace, notices } = usePhone();
  const { top } = useSafeInsets();
  // Hides the questions that are open in the app until this window closes.
  useEffect(() => dialogs.putAside(), []);
  // If a picture in the app is enlarged, the buttons would be off the screen. Afterwards, nothing stays enlarged.
  useEffect(() => {
    endPinchZoom();
    return endPinchZoom;
  }, []);
  // Loads the call screen while it still rings, so that whoever answers sees it at once.
  useEffect(() => void runningCall.load(), []);
  const face = useRef<View>(null);
  const shownBefore = useRef(shown);
  useEffect(() => {
    // The button that answered the call has gone, and the focus with it.
    if (shownBefore.current !== shown) face.current?.focus();
    shownBefore.current = shown;
  }, [shown]);
  const goBack = () => {
    if (view.get().fullId !== null) view.leaveFull();
    else if (callPlace.hasApp.get() && shown === 'screen') callPlace.minimise();
    else leaveApp();
  };
  const label = shown === 'ring' ? 'Incoming call' : 'Call';
  // Only for a call: of a ring, screen readers would say the name instead of who calls.
  const name = shown === 'screen' && ({ role: 'group', 'aria-label': label } as const);
  return (
    <ModalWindow readOut label={label} onBack={goBack} onClose={callPlace.minimise}>
      <NewlyShown question={shown} style={styles.window}>
        {/* Takes the focus itself: the next key would press a button that had it. */}
        <View ref={face} tabIndex={-1} {...name} style={styles.window}>
          <ScreenBoundary key={shown} leave={leave}>
            {shown === 'ring' ? (
              <Ring />
            ) : (
              <LazyScreen from={runningCall}>{({ RunningCall }) => <RunningCall view={view} />}</LazyScreen>
            )}
          </ScreenBoundary>
        </View>
        <NoticeLine
          notice={useStore(notices, ({ notice }) => notice)}
          place={{ top: top + NOTICE_TOP[shown] }}
          onDismiss={notices.clear}
        />
      </NewlyShown>
    </ModalWindow>
  );
}

function Ring() {
  const { calls } = usePhone();
  const ring = useStore(calls.ringing);
  const { acceptIncoming, declineIncoming } = useStore(calls.call);
  return ring && <IncomingCallScreen {...ring} onAccept={acceptIncoming} onDecline={declineIncoming} />;
}

const styles = createStyles({ window: { flex: 1, outlineStyle: 'solid', outlineWidth: 0 } });
