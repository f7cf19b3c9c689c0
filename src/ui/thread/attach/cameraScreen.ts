import { lazyCode } from '../../../state/lazyCode';

/** Fetched when the camera is first opened. */
export const cameraScreen = lazyCode(() => import('../camera/CameraCapture'));
