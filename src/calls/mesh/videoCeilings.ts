// The bandwidth that each video sent by this device may take.
import type { TrackSender } from '../../platform/network/webrtc';

export interface ScreenDims {
  readonly h: number;
  readonly fps: number;
}

export interface VideoEncoding {
  /** In bits a second; without one the browser decides. */
  readonly maxBitrate?: number | undefined;
  readonly scaleResolutionDownBy: number;
  readonly degradationPreference?: 'maintain-resolution' | undefined;
}

export const MOBILE_CAMERA_CEILING_BPS = 1_200_000;

/** The most that a shared screen takes at 30 frames a second, by its height: lines, then bits a second. */
const SCREEN_CEILINGS = [
  [720, 2_500_000],
  [1080, 4_000_000],
  [1440, 6_000_000],
  [2160, 8_000_000],
] as const;
const SCREEN_CAP = 10_000_000;
const CAMERA_BESIDE_SCREEN = 1_500_000;
const VIDEO_FLOOR = 600_000;
const CAMERA_FLOOR = 200_000;

export function baseVideoCeiling({ h, fps }: ScreenDims): number {
  const ceiling = SCREEN_CEILINGS.find(([height]) => h <= height)?.[1] ?? SCREEN_CAP;
  return Math.min(SCREEN_CAP, Math.round(ceiling * Math.max(1, (fps || 30) / 30)));
}

const share = (total: number, peers: number, floor: number) =>
  Math.min(total, Math.max(floor, Math.round(total / Math.max(1, peers))));

const perSenderVideoCeiling = (total: number, peers: number): number => share(total, peers, VIDEO_FLOOR);
const perSenderCameraCeiling = (total: number, peers: number): number => share(total, peers, CAMERA_FLOOR);

const cameraScaleForPeers = (peers: number): number => (peers <= 1 ? 1 : peers === 2 ? 1.5 : 2);

interface EncodingNeeds {
  /** Whether this very sender carries the screen. */
  readonly isScreen: boolean;
  /** Null while this device shares no screen. */
  readonly screenDims: ScreenDims | null;
  readonly peerCount: number;
  readonly cameraCeilingBps?: number | undefined;
}

export function computeVideoEncoding(needs: EncodingNeeds): VideoEncoding {
  const { isScreen, screenDims, peerCount, cameraCeilingBps: ceiling } = needs;
  const scale = cameraScaleForPeers(peerCount);
  if (!screenDims) {
    return {
      maxBitrate: ceiling === undefined ? undefined : perSenderCameraCeiling(ceiling, peerCount),
      scaleResolutionDownBy: scale,
    };
  }
  if (isScreen) {
    return {
      maxBitrate: perSenderVideoCeiling(baseVideoCeiling(screenDims), peerCount),
      scaleResolutionDownBy: 1,
      degradationPreference: 'maintain-resolution',
    };
  }
  return {
    maxBitrate:
      ceiling === undefined
        ? perSenderVideoCeiling(CAMERA_BESIDE_SCREEN, peerCount)
        : perSenderCameraCeiling(Math.min(CAMERA_BESIDE_SCREEN, ceiling), peerCount),
    scaleResolutionDownBy: Math.max(2, scale),
  };
}

/** A sender that refuses the change keeps its old encoding. */
async function changeEncoding(
  sender: TrackSender,
  encoding: RTCRtpEncodingParameters,
  others: Partial<RTCRtpSendParameters> = {},
): Promise<void> {
  try {
    const parameters = sender.getParameters();
    const [first = {}, ...more] = parameters.encodings ?? [];
    await sender.setParameters({ ...parameters, ...others, encodings: [{ ...first, ...encoding }, ...more] });
  } catch {}
}

export const applyVideoEncoding = (
  sender: TrackSender,
  { maxBitrate, scaleResolutionDownBy, degradationPreference }: VideoEncoding,
): Promise<void> =>
  changeEncoding(
    sender,
    { maxBitrate, scaleResolutionDownBy } as RTCRtpEncodingParameters,
    { degradationPreference } as Partial<RTCRtpSendParameters>,
  );

export const setSenderMaxBitrate = (sender: TrackSender, maxBitrate: number): Promise<void> =>
  changeEncoding(sender, { maxBitrate });
