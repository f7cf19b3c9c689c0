// Runs on both phones before the app, apart from it: notes when a call is accepted and when its first sound and picture
// arrive, and makes a bare connection with the same tracks to compare with.
type Signal = 'come' | RTCSessionDescriptionInit | RTCIceCandidateInit;

const BarePeer = RTCPeerConnection;

/** Times that can be compared between pages. */
const now = () => performance.timeOrigin + performance.now();

/** When the connection's first sound and its first picture arrived. */
function follow(connection: RTCPeerConnection) {
  const first = (kind: string, wait: (receiver: RTCRtpReceiver, isThere: () => void) => void) =>
    new Promise<number>((done) => {
      connection.addEventListener('track', ({ track, receiver }) => {
        if (track.kind === kind) wait(receiver, () => done(now()));
      });
    });
  return {
    sound: first('audio', (receiver, isThere) => {
      const look = setInterval(() => {
        if (receiver.getSynchronizationSources().length === 0) return;
        clearInterval(look);
        isThere();
      }, 3);
    }),
    picture: first('video', ({ track }, isThere) => {
      const video = document.createElement('video');
      video.muted = true;
      video.srcObject = new MediaStream([track]);
      video.requestVideoFrameCallback(isThere);
      // This track may stay empty until the call ends.
      video.play().catch(() => {});
    }),
  };
}

let call: Promise<ReturnType<typeof follow>>;
let acceptedAt = 0;

/** To be called before each call: its connection is made some time after it was accepted. */
function expectCall(): void {
  call = new Promise((begin) => {
    window.RTCPeerConnection = class extends BarePeer {
      constructor(configuration?: RTCConfiguration) {
        super(configuration);
        begin(follow(this));
      }
    };
  });
}
addEventListener(
  'click',
  ({ target }) => {
    if ((target as Element).closest('[aria-label="Accept"]')) acceptedAt = now();
  },
  true,
);

// Phones place voice calls only, so this makes the invitation that of a video call.
const { send } = WebSocket.prototype;
WebSocket.prototype.send = function (data: Parameters<typeof send>[0]) {
  const isInvitation = typeof data === 'string' && data.includes('"type":"call-invite"');
  send.call(this, isInvitation ? data.replace('"kind":"voice"', '"kind":"video"') : data);
};

let bare: ReturnType<typeof follow>;
let comeIn: () => void;
let endBare: () => void;

/**
 * One end of the bare connection; `relay` is the address for its signals. The end that `waits` opens its microphone in
 * advance, as a caller does.
 */
async function prepare(relay: string, waits: boolean): Promise<void> {
  const line = new WebSocket(relay);
  await new Promise((open) => line.addEventListener('open', open));
  const say = (signal: Signal) => line.send(JSON.stringify(signal));
  const connection = new BarePeer();
  const early: RTCIceCandidateInit[] = [];
  const held: MediaStreamTrack[] = [];
  const open = async (wanted: MediaStreamConstraints) => {
    const [track] = (await navigator.mediaDevices.getUserMedia(wanted)).getTracks();
    held.push(track!);
  };
  /** Just ahead of a description: a track that comes while one is being taken in may miss its line, and never be sent. */
  const sendOpened = () => {
    for (const track of held) connection.addTrack(track);
  };
  let opened = waits ? open({ audio: true }) : Promise.resolve();
  await opened;
  bare = follow(connection);
  // The browser doesn't process sound that isn't played.
  const player = new Audio();
  connection.addEventListener('track', ({ track }) => {
    if (track.kind !== 'audio') return;
    player.srcObject = new MediaStream([track]);
    void player.play();
  });
  connection.onicecandidate = ({ candidate }) => candidate && say(candidate.toJSON());

  async function answer(signal: Signal): Promise<void> {
    if (signal === 'come') {
      sendOpened();
      for (const _ of ['camera', 'screen']) connection.addTransceiver('video');
      connection.createDataChannel('control');
    } else if ('type' in signal) {
      await connection.setRemoteDescription(signal);
      for (const candidate of early.splice(0)) await connection.addIceCandidate(candidate);
      if (signal.type === 'answer') return;
      await opened;
      sendOpened();
    } else {
      if (connection.remoteDescription) await connection.addIceCandidate(signal);
      else early.push(signal);
      return;
    }
    await connection.setLocalDescription();
    say(connection.localDescription!.toJSON());
  }
  let last = Promise.resolve();
  line.onmessage = ({ data }) => {
    last = last.then(() => answer(JSON.parse(data)));
  };
  comeIn = () => {
    acceptedAt = now();
    say('come');
    const video = { width: 640, height: 480, frameRate: 24 };
    opened = Promise.all([open({ audio: true }), open({ video })]).then(() => {});
  };
  endBare = () => {
    player.srcObject = null;
    connection.close();
    line.close();
    for (const track of held) track.stop();
  };
}

const callBench = {
  expectCall,
  prepare,
  comeIn: () => comeIn(),
  endBare: () => endBare(),
  acceptedAt: () => acceptedAt,
  bareSound: () => bare.sound,
  barePicture: () => bare.picture,
  sound: async () => (await call).sound,
  picture: async () => (await call).picture,
};

export type CallBench = typeof callBench;
Object.assign(globalThis, { callBench });
