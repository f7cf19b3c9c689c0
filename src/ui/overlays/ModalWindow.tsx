import { type ReactNode, useEffect, useLayoutEffect, useRef, useState } from 'react';
import { Modal, View } from 'react-native';
import { coverPage } from '../../platform/covered';
import { focused, inheritFocus, returnFocus } from '../../platform/focus';
import { guardUncovered } from '../../platform/uncovered';
import { createStore } from '../../state/store';
import { createStyles } from '../createStyles';
import { listenForBack } from './backLayers';
import { entrance } from './entrance';
import { NewlyShown } from './NewlyShown';
import { useMayOpen } from './OverApp';
import { useOpenOverlay } from './openOverlays';

/** Rises with every window that opens, so that alerts can stay on top of it. */
export const modalWindowsOpened = createStore(0);

interface ModalWindowProps {
  /** Back. */
  onRequestClose: () => void;
  /** Closes the window, where back closes something in it first. */
  onClose?: () => void;
  /** What a screen reader calls the window. */
  label?: string;
  /** Stays above windows that open later. */
  alert?: boolean;
  /** Its buttons reach others at one tap, so that it takes no press before it could be read. */
  actsAtOnce?: boolean;
  children: ReactNode;
}

/**
 * A window over the whole app that fades in and gets back before any screen. The toolkit's own fade stays
 * unused: until its end the window would hold neither the focus nor the back press.
 */
export function ModalWindow(props: ModalWindowProps) {
  const mayOpen = useMayOpen();
  return (mayOpen || props.alert) && <OpenWindow {...props} />;
}

function OpenWindow(props: ModalWindowProps) {
  const {
    onRequestClose,
    onClose = onRequestClose,
    label,
    alert = false,
    actsAtOnce = alert,
    children,
  } = props;
  useOpenOverlay(onClose);
  useEffect(listenForBack, []);
  const content = useRef<View>(null);
  useEffect(() => inheritFocus(content.current, content.current), []);
  // The toolkit looks later, when the button that was pressed may have been switched off, and the focus gone from it.
  const [before] = useState(focused);
  useEffect(() => () => returnFocus(before), [before]);
  useEffect(() => coverPage(content.current), []);
  useLayoutEffect(() => guardUncovered(content.current), []);
  useEffect(() => {
    if (!alert) modalWindowsOpened.set(modalWindowsOpened.get() + 1);
  }, [alert]);
  return (
    <Modal
      transparent
      statusBarTranslucent
      animationType="none"
      onRequestClose={onRequestClose}
      aria-label={label}
    >
      <NewlyShown question={actsAtOnce} style={styles.fill}>
        <View ref={content} style={[styles.fill, entrance.fadesIn]}>
          {children}
        </View>
      </NewlyShown>
    </Modal>
  );
}

const styles = createStyles({ fill: { flex: 1, outlineStyle: 'solid', outlineWidth: 0 } });
