import { type CallParticipant, type MobileCall, NO_CALL } from '../../../calls/controller/types';

export function samplePerson(name: string, more: Partial<CallParticipant> = {}): CallParticipant {
  const { stream = null, screenStream = null } = more;
  return {
    id: name.toLowerCase(),
    name,
    protocol: 5,
    hasVideo: stream !== null,
    videoTrackId: stream?.getVideoTracks()[0]?.id ?? null,
    hasScreenVideo: screenStream !== null,
    screenTrackId: screenStream?.getVideoTracks()[0]?.id ?? null,
    sharing: screenStream && {},
    videoOff: stream === null,
    micOff: false,
    connState: 'connected',
    ...more,
    stream,
    screenStream,
  };
}

const nothing = () => {};

export const sampleCall = (
  people: readonly CallParticipant[],
  more: Partial<MobileCall> = {},
): MobileCall => ({
  ...NO_CALL,
  startCall: nothing,
  acceptIncoming: nothing,
  declineIncoming: nothing,
  joinDmCall: nothing,
  joinVoiceChannel: nothing,
  joinGroupCall: nothing,
  leave: nothing,
  leaveAtOnce: nothing,
  toggleMic: nothing,
  toggleCamera: nothing,
  flipCamera: nothing,
  notify: nothing,
  phase: 'active',
  connStatus: 'connected',
  metAt: Date.now(),
  talkingSince: Date.now(),
  participants: new Map(people.map((person) => [person.id, person])),
  ...more,
});
