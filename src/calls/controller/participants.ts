import type { MediaTracks } from '../../platform/capture/mediaStreams';
import { patched } from '../../state/store';
import { withKey, withoutKey } from '../../vocabulary/maps';
import { firstVideoTrackId, hasLiveVideo } from '../callTiles';
import type { ConnectionState, JoinedPeer, PeerMediaState } from '../mesh/types';
import type { CallParticipant } from './types';

type People = ReadonlyMap<string, CallParticipant>;

const NO_STREAMS = {
  stream: null,
  hasVideo: false,
  videoTrackId: null,
  screenStream: null,
  hasScreenVideo: false,
  screenTrackId: null,
};

const unknownPerson = (id: string): CallParticipant => ({
  id,
  name: 'peer',
  ...NO_STREAMS,
  videoOff: false,
  micOff: false,
  sharing: null,
  connState: 'new',
});

const BROKEN: ReadonlySet<ConnectionState> = new Set(['closed', 'failed', 'new']);

/** The number of other people, however many devices each of them uses. */
export function countOthers(people: People, selfId: string | null): number {
  const others = new Set(Array.from(people.values(), ({ id, userId }) => userId ?? id));
  if (selfId) others.delete(selfId);
  return others.size;
}

/** Those with whose devices this one is connected. */
export const connectedOnes = (people: People): People =>
  new Map([...people].filter(([, { connState }]) => connState === 'connected'));

/**
 * Who is back after a change of network is there twice until the room misses their last connection. Only one of the two
 * is shown: the newest that works. Neither is cut off, so that nobody can listen without being shown.
 */
function withoutDoubles(people: People): People {
  const shown = new Map<string, CallParticipant>();
  for (const person of people.values()) {
    const { id, clientId, userId, connState } = person;
    const device = userId && clientId ? `${userId} ${clientId}` : id;
    if (connState === 'connected' || shown.get(device)?.connState !== 'connected') shown.set(device, person);
  }
  return new Map(Array.from(shown.values(), (person) => [person.id, person]));
}

/** Everybody else in one room. */
export class Participants {
  private people: People = new Map();
  /** Peers who have left, as they were last: late reports about them must not bring them back. */
  private readonly gone = new Map<string, CallParticipant>();

  constructor(private readonly show: (people: People) => void) {}

  get size(): number {
    return this.people.size;
  }

  get(id: string): CallParticipant | undefined {
    return this.people.get(id);
  }

  join(id: string, { name, clientId, protocol, userId }: JoinedPeer): void {
    this.gone.delete(id);
    this.report(id, {
      name,
      ...(clientId ? { clientId } : {}),
      ...(protocol === undefined ? {} : { protocol }),
      ...(userId ? { userId } : {}),
    });
  }

  leave(id: string): void {
    const person = this.people.get(id) ?? this.gone.get(id) ?? unknownPerson(id);
    this.gone.set(id, { ...person, ...NO_STREAMS });
    this.set(withoutKey(this.people, id));
  }

  setStream(id: string, stream: MediaTracks): void {
    this.report(id, { stream, hasVideo: hasLiveVideo(stream), videoTrackId: firstVideoTrackId(stream) });
  }

  setScreenStream(id: string, stream: MediaTracks): void {
    this.report(id, {
      screenStream: stream,
      hasScreenVideo: hasLiveVideo(stream),
      screenTrackId: firstVideoTrackId(stream),
    });
  }

  setState(id: string, { micOn, cameraOn, sharing }: PeerMediaState): void {
    this.report(id, { micOff: !micOn, videoOff: !cameraOn, sharing });
  }

  setConnection(id: string, connState: ConnectionState): void {
    // Who is connected can listen. So they are shown, even if the room has told that they aren't there.
    const returning = connState === 'connected' && this.gone.get(id);
    if (returning) {
      this.gone.delete(id);
      this.report(id, returning);
    }
    if (this.people.has(id)) this.report(id, { ...(BROKEN.has(connState) ? NO_STREAMS : {}), connState });
  }

  private report(id: string, fields: Partial<CallParticipant>): void {
    if (this.gone.has(id)) return;
    // Many reports are repeated; one without news must not render the call again.
    this.set(withKey(this.people, id, patched(this.people.get(id) ?? unknownPerson(id), fields)));
  }

  private set(people: People): void {
    if (people === this.people) return;
    this.people = people;
    this.show(withoutDoubles(people));
  }
}
