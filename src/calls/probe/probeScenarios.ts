import type { MediaTrack } from '../../platform/capture/mediaStreams';
import type { ProbePeer, ProbePeerOptions } from './probePeer';
import { crossOffers, handOverOffer, settleAll, sleep, waitConnected } from './probePumps';

interface Stage {
  /** The polite end. */
  readonly a: ProbePeer;
  readonly b: ProbePeer;
  /** The one track that is sent for every camera and screen. */
  readonly video: MediaTrack;
  readonly log: (line: string) => void;
}

/** The verdict, and details for the log. */
export interface Findings {
  readonly verdict: string;
  readonly afterJoin?: object;
  readonly final?: object;
  readonly nativeAssociation?: object;
}

export interface Scenario {
  readonly name: string;
  readonly a: (video: MediaTrack) => ProbePeerOptions;
  readonly b?: ProbePeerOptions;
  readonly play: (stage: Stage) => Promise<Findings>;
}

/** Long enough for pictures to arrive. */
const FRAMES_MS = 1200;
const OFFER_STORM = 8;

const settle = ({ a, b, log }: Stage) => settleAll(a, b, log);

async function connect(stage: Stage): Promise<void> {
  await settle(stage);
  await waitConnected(stage.a, stage.b, stage.log);
  await settle(stage);
}

const lines = ({ a, b }: Stage) => ({ A: a.snap(), B: b.snap(), AmLines: a.mlines(), BmLines: b.mlines() });

async function inspect(stage: Stage) {
  await sleep(FRAMES_MS);
  const { a, b } = stage;
  return {
    ...lines(stage),
    routingA: a.routing(),
    routingB: b.routing(),
    videoLandingsA: a.videoLandings,
    videoLandingsB: b.videoLandings,
    framesByMidA: await a.videoFramesByMid(),
    framesByMidB: await b.videoFramesByMid(),
    bindsA: a.binds,
    bindsB: b.binds,
    reroutesA: a.reroutes,
    attachesA: a.attaches,
    offers: { A: a.offersSent, B: b.offersSent },
  };
}
type Inspection = Awaited<ReturnType<typeof inspect>>;

const isUntracked = ({ videoLandingsA, videoLandingsB }: Inspection) =>
  [...videoLandingsA, ...videoLandingsB].some(({ slot }) => slot === 'UNTRACKED');

const isRight = (routing: Inspection['routingA']) =>
  routing.camOnPrimary &&
  routing.screenOnScreen &&
  !routing.screenLeakedToPrimary &&
  !routing.camLeakedToScreen;

/** Both turn their cameras on at once, then B shares. */
async function driveCamerasAndShare(stage: Stage): Promise<Inspection> {
  const { a, b, video } = stage;
  await Promise.all([a.send('camSender', video), b.send('camSender', video)]);
  await crossOffers(a, b);
  await settle(stage);
  await b.send('screenSender', video);
  await settle(stage);
  return inspect(stage);
}

function verdictOnRouting({ routingA, AmLines }: Inspection, fixed: string): string {
  if (isRight(routingA) && AmLines.video === 2) return `FIXED (${fixed})`;
  return `FIX-FAILED (routing=${JSON.stringify(routingA)} mlines=${AmLines.video})`;
}

export const scenarios: readonly Scenario[] = [
  {
    name: 'joinGlare fix=OFF',
    a: () => ({}),
    async play(stage) {
      await crossOffers(stage.a, stage.b);
      await connect(stage);
      const afterJoin = lines(stage);
      const final = await driveCamerasAndShare(stage);
      const isReproduced = final.AmLines.video >= 4 && isUntracked(final);
      return {
        verdict: isReproduced ? 'REPRODUCED (m-line proliferation + untracked landings)' : 'NOT-REPRODUCED',
        afterJoin,
        final,
      };
    },
  },
  {
    name: 'joinGlare fix=ON ',
    a: () => ({ layout: 'bare', bind: true }),
    async play(stage) {
      await connect(stage);
      const afterJoin = lines(stage);
      const final = await driveCamerasAndShare(stage);
      const { AmLines, BmLines, routingA, routingB, offers } = final;
      const isFixed =
        AmLines.video === 2 &&
        BmLines.video === 2 &&
        !isUntracked(final) &&
        isRight(routingA) &&
        routingB.camOnPrimary &&
        Math.max(offers.A, offers.B) < OFFER_STORM;
      const found = [
        `mlines A=${AmLines.video} B=${BmLines.video}`,
        `untracked=${isUntracked(final)}`,
        `routing=${JSON.stringify(routingA)}`,
        `offers=${offers.A}/${offers.B}`,
      ];
      return {
        verdict: isFixed
          ? 'FIXED (2 video m-lines, routing correct, no offer storm)'
          : `FIX-FAILED (${found.join(' ')})`,
        afterJoin,
        final,
      };
    },
  },
  {
    name: 'pureAnswer fix=OFF',
    a: () => ({}),
    async play(stage) {
      const { a, b } = stage;
      await handOverOffer(a, b);
      const answered = a.snap();
      const hasMid = (tag: string) => answered.find((row) => row.tag === tag)?.mid !== null;
      const nativeAssociation = { mic: hasMid('MIC'), cam: hasMid('CAM'), screen: hasMid('SCR') };
      await connect(stage);
      const final = { AmLines: a.mlines(), BmLines: b.mlines() };
      const association = JSON.stringify(nativeAssociation);
      return {
        verdict: `native association: ${association} -> ${final.AmLines.video} video m-lines`,
        final,
        nativeAssociation,
      };
    },
  },
  {
    name: 'racedOffer fix=ON share-then-camera',
    a: () => ({ layout: 'bare', bind: true, peerIsV5: false }),
    async play(stage) {
      const { a, b, video } = stage;
      await handOverOffer(a, b);
      await connect(stage);
      await b.send('screenSender', video);
      await settle(stage);
      await b.send('camSender', video);
      await settle(stage);
      const final = await inspect(stage);
      const fixed = 'screen->screen stream, camera->primary, order-independent, 2 video m-lines';
      return { verdict: verdictOnRouting(final, fixed), final };
    },
  },
  {
    name: 'lateScreen fix=ON tier-2 backfill',
    a: () => ({ layout: 'bare', bind: true }),
    b: { layout: 'oneVideo' },
    async play(stage) {
      const { a, b, video } = stage;
      await handOverOffer(a, b);
      await connect(stage);
      const afterJoin = { AmLines: a.mlines(), bindsA: [...a.binds] };
      await b.addScreen(video);
      await settle(stage);
      await b.send('camSender', video);
      await settle(stage);
      const final = await inspect(stage);
      const fixed = 'late screen m-line tier-2-bound + rerouted, camera unaffected';
      return { verdict: verdictOnRouting(final, fixed), afterJoin, final };
    },
  },
  {
    name: 'politeRejoinWithCamera fix=ON',
    a: (video) => ({ layout: 'bare', bind: true, camAtJoin: video }),
    async play(stage) {
      await connect(stage);
      const final = await inspect(stage);
      const mlines = final.AmLines.video;
      const camAtB = final.videoLandingsB.some(({ slot }) => slot === 'cam-slot');
      const associated = typeof final.A.find(({ tag }) => tag === 'CAM')?.mid === 'string';
      const frames = Object.values(final.framesByMidB).some((count) => count > 0);
      return {
        verdict:
          camAtB && associated && frames && mlines === 2
            ? 'FIXED (live camera at rebuild associates natively + lands cam-slot)'
            : `FIX-FAILED (camAtB=${camAtB} associated=${associated} frames=${frames} mlines=${mlines})`,
        final,
      };
    },
  },
  {
    name: 'politeSharerCameraOff fix=ON',
    a: (video) => ({ layout: 'bare', bind: true, screenAtJoin: video }),
    async play(stage) {
      const { a, b, video } = stage;
      await connect(stage);
      const afterJoin = { routingB: b.routing(), bindsA: [...a.binds], attachesA: [...a.attaches] };
      await a.send('camSender', video);
      await settle(stage);
      const final = await inspect(stage);
      const { routingB, AmLines, framesByMidB } = final;
      const flowing = Object.values(framesByMidB).filter((count) => count > 0).length;
      const [routing, frames] = [JSON.stringify(routingB), JSON.stringify(framesByMidB)];
      return {
        verdict:
          isRight(routingB) && AmLines.video === 2 && flowing >= 2
            ? 'FIXED (deferred screen attach -> screen slot; camera -> camera slot; 2 video m-lines)'
            : `FIX-FAILED (routing=${routing} mlines=${AmLines.video} frames=${frames})`,
        afterJoin,
        final,
      };
    },
  },
];
