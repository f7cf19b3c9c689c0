import { createStore, type Readable } from '../store';

export type CallCameraState = { readonly inCall: boolean; readonly cameraOn: boolean };

/** Whether a call runs and uses the camera, for those who would open the camera themselves. */
const callCameraStore = createStore<CallCameraState>(
  { inCall: false, cameraOn: false },
  (a, b) => a.inCall === b.inCall && a.cameraOn === b.cameraOn,
);

export const callCamera: Readable<CallCameraState> = callCameraStore;
export const setCallCameraState = ({ inCall, cameraOn }: CallCameraState): void =>
  callCameraStore.set({ inCall, cameraOn });
