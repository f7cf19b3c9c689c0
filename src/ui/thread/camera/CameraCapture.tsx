import { useEffect, useRef, useState } from 'react';
import { View } from 'react-native';
import type { Picked } from '../../../media/send/picks';
import { appState } from '../../../platform/appState';
import { openCamera } from '../../../platform/capture/camera';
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

interface CameraCaptureProps {
  /** Holding the button records a video. */
  readonly videoAllowed: boolean;
  readonly initialCaption: string;
  /** The photo or video is added to the message being written, instead of being sent alone. */
  readonly joinsMessage: boolean;
  readonly onClose: () => void;
  readonly onSend: (capture: Picked, caption: string) => void;
  /**
   * Called when the camera is closed from outside before the person could send the photo or video, which is stored
   * nowhere else.
   */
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

  const stepBack = () => {
    if (capture) camera.retake();
    else if (!camera.stepBack()) onClose();
  };
  // A recording ends before anything may block the camera.
  const block = shutter.phase === 'idle' ? cameraBlock(access, call) : 'ready';
  const { note } = videoSound(call.inCall, microphone.permission === 'granted');
  return (
    <ModalWindow
      label="Camera"
      onBack={stepBack}
      onClose={() => (capture ? onKeep(capture.item, caption.trim()) : onClose())}
    >
      <View style={styles.screen}>
        {capture ? (
          <CapturePreview
            capture={capture}
            caption={caption}
            onCaption={setCaption}
            joinsMessage={joinsMessage}
            onRetake={camera.retake}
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

/** Stops a recording when the app goes to the background or a call begins, and keeps what was recorded until then. */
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
