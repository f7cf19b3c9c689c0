import { useStore } from '../../../state/hooks/useStore';
import type { ComposerModel } from '../composer/composerModel';
import { useThreadState } from '../threadContext';
import { cameraScreen } from './cameraScreen';

interface OpenCameraProps {
  readonly model: ComposerModel;
  readonly videos: boolean;
}

/** The camera, while it is open over the thread. */
export function OpenCamera({ model, videos }: OpenCameraProps) {
  const { code } = useStore(cameraScreen);
  const taken = useThreadState(({ camera }) => camera);
  const isReply = useThreadState(({ replyTarget }) => replyTarget !== null);
  const hasItems = useStore(model.attachments.store, ({ tray }) => tray.length > 0);
  if (!code || !taken) return null;
  return (
    <code.CameraCapture
      videoAllowed={videos}
      initialCaption={taken.text}
      joinsMessage={isReply || hasItems}
      onClose={model.camera.close}
      onSend={model.camera.send}
      onKeep={model.camera.keep}
      onGallery={() => {
        model.camera.close();
        void model.attachments.pick('media');
      }}
    />
  );
}
