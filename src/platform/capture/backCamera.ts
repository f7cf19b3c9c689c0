/** Android's names for the cameras on the back: "camera2 0, facing back". The main one has the lowest number. */
const ON_BACK = /(\d+), facing back/;

/**
 * The id of the main camera on the back of a phone with several of them. Left to itself, Chromium opens the last one,
 * which may be made for wide views or close-ups and never shows a code sharply. Undefined where there is no choice, and
 * as long as the browser doesn't name the cameras, which it does once one was allowed.
 */
export async function mainBackCamera(): Promise<string | undefined> {
  // `mediaDevices` is missing on plain http.
  const devices = (await navigator.mediaDevices?.enumerateDevices()) ?? [];
  const numberOf = ({ label }: MediaDeviceInfo) => Number(ON_BACK.exec(label)?.[1] ?? Number.NaN);
  const onBack = devices.filter((one) => !Number.isNaN(numberOf(one)));
  return onBack.length > 1 ? onBack.sort((a, b) => numberOf(a) - numberOf(b))[0]!.deviceId : undefined;
}
