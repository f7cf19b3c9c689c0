import { log } from '../../platform/log';
import { type PeerConnection, type VideoCodec, videoCodecs } from '../../platform/network/webrtc';

/** Null when there is no H264. */
export function orderVideoCodecsPreferringH264<T extends { readonly mimeType: string }>(
  codecs: readonly T[] | null | undefined,
): T[] | null {
  const isH264 = ({ mimeType }: T) => /^video\/h264$/i.test(mimeType);
  if (!codecs?.some(isH264)) return null;
  return [...codecs.filter(isH264), ...codecs.filter((codec) => !isH264(codec))];
}

function videoCodecCapabilities(): readonly VideoCodec[] | null {
  const received = videoCodecs.ofReceiver();
  return received?.length ? received : videoCodecs.ofSender();
}

/** Prefers H264, which phones encode in hardware: that saves battery. */
export class VideoCodecPreference {
  private ordered: VideoCodec[] | null | undefined;
  private hasWarned = false;

  applyTo(connection: PeerConnection): void {
    const ordered = this.order();
    const lines = connection.getTransceivers().filter(({ receiver }) => receiver.track.kind === 'video');
    if (!ordered || lines.length === 0) return;
    const refused = lines.filter((line) => {
      try {
        line.setCodecPreferences(ordered);
        return false;
      } catch {
        return true;
      }
    });
    if (refused.length < lines.length || this.hasWarned) return;
    this.hasWarned = true;
    log.warn('[mesh] setCodecPreferences applied to no video transceiver — H264 preference not in effect');
  }

  private order(): VideoCodec[] | null {
    if (this.ordered === undefined) {
      this.ordered = null;
      try {
        this.ordered = orderVideoCodecsPreferringH264(videoCodecCapabilities());
      } catch {}
      const preference = this.ordered ? 'H264-first' : 'default (no H264 offered)';
      log.info(`[mesh] video codec preference: ${preference}`);
    }
    return this.ordered;
  }
}
