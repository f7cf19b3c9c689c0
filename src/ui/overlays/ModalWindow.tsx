import { type ReactNode, useEffect, useLayoutEffect, useRef, useState } from 'react';
import { Modal, View } from 'react-native';
import { focused, goRoundIn, inheritFocus, rememberOpener } from '../../platform/input/focus';
import { coverPage } from '../../platform/screen/ariaHidden';
import { watchPinchZoom } from '../../platform/screen/pinchZoom';
import { createStore } from '../../state/store';
import { createStyles } from '../createStyles';
import { keepKeyboardClosed } from '../keyboard/systemKeyboard';
import { listenForBack } from './backLayers';
import { entrance } from './entrance';
import { NewlyShown } from './NewlyShown';
import { useMayOpen } from './OverApp';
import { useOpenOverlay } from './openOverlays';

/** Increases with each window that opens, so that alerts can move on top again. */
export const modalWindowsOpened = createStore(0);

interface ModalWindowProps {
  /** Called on back. */
  onBack: () => void;
  /** Closes the whole window, if `onBack` first closes something within it. */
  onClose?: () => void;
  /** The window's name for screen readers. */
  label?: string;
  /** Doesn't wait for a call in front of the app to end, and stays above windows that open later. */
  alert?: boolean;
  /** For what has to be answered: as it opens, screen readers read all of it. Of other windows, they say the name. */
  readOut?: boolean;
  /** For what appears by itself, not because of a press: it ignores presses until it could be read. */
  readFirst?: boolean;
  children: ReactNode;
}

/**
 * A window over the whole app that fades in and receives back before any screen. It doesn't use the fade of
 * react-native-web's Modal, which delays the focus and back until it ends.
 */
export function ModalWindow(props: ModalWindowProps) {
  const mayOpen = useMayOpen();
  return (mayOpen || props.alert) && <OpenWindow {...props} />;
}

function OpenWindow(props: ModalWindowProps) {
  const {
    onBack,
    onClose = onBack,
    label,
    alert = false,
    readOut = false,
    readFirst = false,
    children,
  } = props;
  useOpenOverlay(onClose);
  useEffect(listenForBack, []);
  const content = useRef<View>(null);
  const dialog = useRef<Modal>(null);
  useEffect(() => inheritFocus(content.current, (readOut ? content : dialog).current), [readOut]);
  useEffect(() => goRoundIn(dialog.current), []);
  // Read before react-native-web does: by then, the pressed button may be disabled and without the focus.
  const [before] = useState(focused);
  useEffect(() => rememberOpener(before), [before]);
  useLayoutEffect(() => keepKeyboardClosed(before), [before]);
  useEffect(() => coverPage(content.current), []);
  useEffect(watchPinchZoom, []);
  useEffect(() => {
    if (!alert) modalWindowsOpened.set(modalWindowsOpened.get() + 1);
  }, [alert]);
  return (
    <Modal
      ref={dialog}
      transparent
      statusBarTranslucent
      animationType="none"
      onRequestClose={onBack}
      aria-label={label}
    >
      <NewlyShown question={readFirst} style={styles.fill}>
        <View ref={content} style={[styles.fill, entrance.fadesIn]}>
          {children}
        </View>
      </NewlyShown>
    </Modal>
  );
}

const styles = createStyles({ fill: { flex: 1 } });
