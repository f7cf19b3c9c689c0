import { lateCode } from '../../../state/lateCode';

/** Fetched when the camera is first opened. */
export const cameraScreen = lateCode(() => import('../camera/CameraCapture'));
