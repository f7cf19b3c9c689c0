// Every client announces a whole number when it joins a room. What two of them do with one another follows from
// the number that the other one announced; none counts as 0.

/** What this client announces. */
export const MESH_PROTOCOL = 5;

/** From here on the two ids tell who is polite, before that the order of joining. */
export const POLITE_IDPAIR_MIN_PROTOCOL = 2;
/** From here on camera and screen are sent side by side, before that the screen takes the camera's place. */
const TWO_VIDEO_MIN_PROTOCOL = 4;
/** From here on the media lines of every offer are taken into use, before that only those of the first. */
export const BIND_MIN_PROTOCOL = 5;

export const supportsTwoVideo = (protocol: number | undefined): boolean =>
  (protocol ?? 0) >= TWO_VIDEO_MIN_PROTOCOL;
