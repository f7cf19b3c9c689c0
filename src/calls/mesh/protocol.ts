// Every client announces its protocol version when it joins a room. How two clients treat one another depends on the
// version that the other one has announced; without one it counts as 0.

/** The version that this client announces. */
export const MESH_PROTOCOL = 5;

/** From this version on, the two ids tell which side is polite; before, the order of joining. */
export const POLITE_IDPAIR_MIN_PROTOCOL = 2;
/** From this version on, camera and screen are sent side by side; before, the screen takes the camera's place. */
const TWO_VIDEO_MIN_PROTOCOL = 4;
/** From this version on, the media lines of every offer are bound to slots; before, only those of the first. */
export const BIND_MIN_PROTOCOL = 5;

export const supportsTwoVideo = (protocol: number | undefined): boolean =>
  (protocol ?? 0) >= TWO_VIDEO_MIN_PROTOCOL;
