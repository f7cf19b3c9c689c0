import { useEffect, useRef, useState } from 'react';
import { View } from 'react-native';
import type { Picked } from '../../../media/send/picks';
import { appState } from '../../../platform/appState';
import { openCamera } from '../../../platform/camera';
import { systemClock } from '../../../platform/clock';
import { useLatest } from '../../../state/hooks/useLatest';
import { useStore } from '../../../state/hooks/useStore';
import { callCamera } from '../../../state/stores/callCamera';
import { createStyles } from '../../createStyles';
import { useCameraAccess } from '../../device/useCameraAccess';
import { useDevicePermission } from '../../device/useDevicePermission';
import { ModalWindow } from '../../overlays/ModalWindow';
import { BlockedCamera } from './BlockedCamera';
import { CapturePreview } from './CapturePreview';
import { CaptureCamera } from './captureCamera';
import { LiveCamera } from './LiveCamera';
import { cameraBlock, videoSound } from './shutterRules';

export interface CameraCaptureProps {
  /** A held button records a video. */
  readonly videoAllowed: boolean;
  readonly initialCaption: string;
  /** What is taken joins a message that is being put together. */
  readonly joinsMessage: boolean;
  readonly onClose: () => void;
  readonly onSend: (capture: Picked, caption: string) => void;
  /** The person is led elsewhere before they could send it. It lies nowhere but here. */
  readonly onKeep: (capture: Picked, caption: string) => void;
  readonly onGallery: () => void;
}

/** The camera over the whole app: one button takes photos and, held, records videos. */
export function CameraCapture(props: CameraCaptureProps) {
  const { videoAllowed, initialCaption, joinsMessage, onClose, onSend, onKeep, onGallery } = props;
  const { access, request } = useCameraAccess();
  const microphone = useDevicePermission('RECORD_AUDIO');
  const call = useStore(callCamera);
  const now = useLatest({ videoAllowed, microphone, call });
  const [camera] = useState(
    () =>
      new CaptureCamera({
        openCamera,
        clock: systemClock,
        videoAllowed: () => now.current.videoAllowed,
        call: () => now.current.call,
        microphone: () => ({
          granted: now.current.microphone.permission === 'granted',
          askable: !['granted', 'blocked'].includes(now.current.microphone.permission),
        }),
        requestMicrophone: () => now.current.microphone.request(),
      }),
  );
  const { capture, hasFailed, shutter } = useStore(camera.store);
  const [caption, setCaption] = useState(initialCaption);
  useInterruptions(camera, call.inCall, onClose);

  const retake = () => {
    setCaption(initialCaption);
    camera.retake();
  };
  const stepBack = () => {
    if (capture) retake();
    else if (!camera.stepBack()) onClose();
  };
  // What is under way comes to its end first.
  const block = shutter.phase === 'idle' ? cameraBlock(access, call) : 'ready';
  const { note } = videoSound(call.inCall, microphone.permission === 'granted');
  return (
    <ModalWindow
      label="Camera"
      onRequestClose={stepBack}
      onClose={() => (capture ? onKeep(capture.item, caption.trim()) : onClose())}
    >
      <View style={styles.screen}>
        {capture ? (
          <CapturePreview
            capture={capture}
            caption={caption}
            onCaption={setCaption}
            joinsMessage={joinsMessage}
            onRetake={retake}
            onSend={() => onSend(capture.item, caption.trim())}
            onClose={onClose}
          />
        ) : hasFailed || block !== 'ready' ? (
          <BlockedCamera
            block={hasFailed ? 'error' : block}
            onAllow={request}
            onRetry={hasFailed ? camera.retry : request}
            onClose={onClose}
            onGallery={onGallery}
          />
        ) : (
          <LiveCamera
            camera={camera}
            videoAllowed={videoAllowed}
            soundNote={note}
            onClose={onClose}
            onGallery={onGallery}
          />
        )}
      </View>
    </ModalWindow>
  );
}

/** The app leaves the screen, or a call begins: what was recorded until then is kept. */
function useInterruptions(camera: CaptureCamera, inCall: boolean, onClose: () => void): void {
  useEffect(
    () =>
      appState.onChange((phase) => {
        if (phase !== 'active') camera.interrupt('Recording stopped when Rozerivu left the screen.');
      }),
    [camera],
  );
  const close = useLatest(onClose);
  const wasInCall = useRef(inCall);
  useEffect(() => {
    const begins = inCall && !wasInCall.current;
    wasInCall.current = inCall;
    if (!begins || camera.store.get().capture) return;
    if (!camera.interrupt('Recording stopped when the call began.')) close.current();
  }, [camera, inCall, close]);
}

const styles = createStyles({ screen: { flex: 1, backgroundColor: '#000000' } });
