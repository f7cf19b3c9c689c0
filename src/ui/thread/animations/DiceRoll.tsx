import { memo, useEffect, useState } from 'react';
import { Animated, Easing, type EasingFunction, View } from 'react-native';
import { systemClock } from '../../../platform/clock';
import { reduceMotion } from '../../../platform/screen/motion';
import {
  DICE_FRESH_MS,
  DICE_KIND_EMOJI,
  DICE_KIND_LABEL,
  type DiceKind,
  decodeSlot,
  isValidDiceValue,
  SLOT_GLYPHS,
} from '../../../vocabulary/chat/dice';
import { createStyles } from '../../createStyles';
import { Text } from '../../Text';
import { colors, space, typeScale } from '../../theme';
import { NATIVE_DRIVER } from '../nativeDriver';

interface Throw {
  readonly kind: string;
  readonly value: number;
}

/** Whether this version of the app knows the game. */
export const isRenderableDice = (dice: Throw): dice is Throw & { readonly kind: DiceKind } =>
  Object.hasOwn(DICE_KIND_LABEL, dice.kind);

/** The messages whose throw has been animated since the app was started. None is animated twice. */
const played = new Set<string>();

interface DiceRollProps {
  readonly dice: Throw;
  readonly messageId: string;
  readonly ts: number;
}

/** The throw of a game as a small scene, which is animated while the throw is new. */
export const DiceRoll = memo(function DiceRoll({ dice, messageId, ts }: DiceRollProps) {
  const [fresh] = useState(() => systemClock.now() - ts < DICE_FRESH_MS && !played.has(messageId));
  useEffect(() => {
    if (fresh) played.add(messageId);
  }, [fresh, messageId]);
  const [moves] = useState(() => fresh && !reduceMotion());
  if (!isRenderableDice(dice)) return null;
  const { kind, value } = dice;
  const result = throwResult(kind, value);
  return (
    <View role="img" aria-label={`${DICE_KIND_LABEL[kind]}, result ${value}`} style={styles.scene}>
      {kind === 'die' && <Die value={value} moves={moves} />}
      {kind === 'slot' && <Slot value={value} won={result?.won === true} moves={moves} />}
      {kind !== 'die' && kind !== 'slot' && <Thrown emoji={DICE_KIND_EMOJI[kind]} moves={moves} />}
      {result && (
        <View style={[styles.badge, result.won && styles.badgeWon]}>
          <Text style={styles.badgeText}>{result.text}</Text>
        </View>
      )}
    </View>
  );
});

interface ThrowResult {
  readonly text: string;
  readonly won: boolean;
}

const BOWLED: ReadonlyMap<number, string> = new Map([
  [1, 'Gutter'],
  [2, '3 pins'],
  [3, '5 pins'],
  [4, '7 pins'],
  [5, '9 pins'],
  [6, 'Strike!'],
]);

/** The text on the badge under a throw. Null for a die, and for reels that differ. */
export function throwResult(kind: DiceKind, value: number): ThrowResult | null {
  switch (kind) {
    case 'die':
      return null;
    case 'slot': {
      const won = isValidDiceValue(kind, value) && new Set(decodeSlot(value)).size === 1;
      return won ? { text: value === 1 || value === 64 ? 'JACKPOT!' : 'Winner!', won } : null;
    }
    case 'dart':
      return value === 6 ? { text: 'Bullseye!', won: true } : { text: `Score ${value}`, won: false };
    case 'bowl':
      return { text: BOWLED.get(value) ?? `Score ${value}`, won: value === 6 };
    case 'basketball':
      return value >= 4 ? { text: 'Score!', won: true } : { text: 'Miss', won: false };
    case 'soccer':
      return value >= 3 ? { text: 'GOAL!', won: true } : { text: 'Saved!', won: false };
  }
}

interface Step {
  readonly to: number;
  readonly ms: number;
  readonly easing?: EasingFunction;
}

/** An animated value that goes through the steps once. Without animation, it has the last value from the start. */
function useSteps(moves: boolean, from: number, steps: readonly Step[]): Animated.Value {
  const [value] = useState(() => new Animated.Value(moves ? from : steps.at(-1)!.to));
  // biome-ignore lint/correctness/useExhaustiveDependencies: the steps of a scene never change
  useEffect(() => {
    if (!moves) return;
    const motion = Animated.sequence(
      steps.map(({ to, ms, easing }) =>
        Animated.timing(value, { toValue: to, duration: ms, easing, useNativeDriver: NATIVE_DRIVER }),
      ),
    );
    motion.start();
    return () => motion.stop();
  }, [moves, value]);
  return value;
}

const turns = (value: Animated.Value) =>
  value.interpolate({ inputRange: [-1, 1], outputRange: ['-360deg', '360deg'] });

const DIE_TURN: readonly Step[] = [
  { to: 2.25, ms: 650, easing: Easing.out(Easing.cubic) },
  { to: 2, ms: 150 },
];
const DIE_GROWTH: readonly Step[] = [
  { to: 1.15, ms: 500, easing: Easing.out(Easing.back(2)) },
  { to: 1, ms: 200 },
];

/** For each number, which cells of a grid of three by three have a pip. */
const PIPS: ReadonlyMap<number, readonly number[]> = new Map([
  [2, [0, 8]],
  [3, [0, 4, 8]],
  [4, [0, 2, 6, 8]],
  [5, [0, 2, 4, 6, 8]],
  [6, [0, 2, 3, 5, 6, 8]],
]);
const ONE_PIP = [4];
const CELLS = [0, 1, 2, 3, 4, 5, 6, 7, 8];

function Die({ value, moves }: { readonly value: number; readonly moves: boolean }) {
  const turn = useSteps(moves, -0.5, DIE_TURN);
  const scale = useSteps(moves, 0.5, DIE_GROWTH);
  const pips = PIPS.get(value) ?? ONE_PIP;
  return (
    <Animated.View style={[styles.die, { transform: [{ rotate: turns(turn) }, { scale }] }]}>
      {CELLS.map((cell) => (
        <View key={cell} style={styles.cell}>
          {pips.includes(cell) && <View style={styles.pip} />}
        </View>
      ))}
    </Animated.View>
  );
}

interface SlotProps {
  readonly value: number;
  readonly won: boolean;
  readonly moves: boolean;
}

const Slot = ({ value, won, moves }: SlotProps) => (
  <View style={[styles.slot, won && styles.slotWon]}>
    {decodeSlot(value).map((symbol, reel) => (
      // biome-ignore lint/suspicious/noArrayIndexKey: a reel is known by its place alone
      <Reel key={reel} glyph={SLOT_GLYPHS[symbol] ?? '❔'} reel={reel} moves={moves} />
    ))}
  </View>
);

function Reel({
  glyph,
  reel,
  moves,
}: {
  readonly glyph: string;
  readonly reel: number;
  readonly moves: boolean;
}) {
  const translateY = useSteps(moves, 0, [
    { to: -6, ms: 60 },
    // Each reel takes a little longer, so that they stop one after another.
    { to: 8, ms: 300 + 120 * reel, easing: Easing.out(Easing.quad) },
    { to: 0, ms: 150 },
  ]);
  return (
    <View style={styles.reel}>
      <Animated.View style={{ transform: [{ translateY }] }}>
        <Text style={styles.reelGlyph}>{glyph}</Text>
      </Animated.View>
    </View>
  );
}

const FALL: readonly Step[] = [
  { to: 6, ms: 450, easing: Easing.in(Easing.quad) },
  { to: 0, ms: 250, easing: Easing.out(Easing.quad) },
];
const UPRIGHT: readonly Step[] = [{ to: 0, ms: 600 }];
const GROWTH: readonly Step[] = [{ to: 1, ms: 500, easing: Easing.out(Easing.back(1.6)) }];

function Thrown({ emoji, moves }: { readonly emoji: string; readonly moves: boolean }) {
  const translateY = useSteps(moves, -60, FALL);
  const turn = useSteps(moves, -0.4, UPRIGHT);
  const scale = useSteps(moves, 0.6, GROWTH);
  return (
    <Animated.View style={{ transform: [{ translateY }, { rotate: turns(turn) }, { scale }] }}>
      <Text style={styles.thrown}>{emoji}</Text>
    </Animated.View>
  );
}

const DIE_SIZE = 52;
const DIE_PAD = 6;

const styles = createStyles({
  scene: {
    alignSelf: 'flex-start',
    minHeight: 64,
    marginVertical: 6,
    alignItems: 'center',
    justifyContent: 'center',
    gap: 6,
  },
  badge: { paddingHorizontal: 10, paddingVertical: 3, borderRadius: 10, backgroundColor: colors.bgElevated },
  badgeWon: { backgroundColor: colors.success },
  badgeText: { color: colors.onAccent, fontSize: typeScale.meta, fontWeight: '700' },
  die: {
    width: DIE_SIZE,
    height: DIE_SIZE,
    padding: DIE_PAD,
    flexDirection: 'row',
    flexWrap: 'wrap',
    borderRadius: 12,
    backgroundColor: '#f5f5f7',
    boxShadow: '0 2px 6px rgba(0,0,0,0.35)',
  },
  cell: {
    width: (DIE_SIZE - 2 * DIE_PAD) / 3,
    height: (DIE_SIZE - 2 * DIE_PAD) / 3,
    alignItems: 'center',
    justifyContent: 'center',
  },
  pip: { width: 8, height: 8, borderRadius: 4, backgroundColor: '#1e1f22' },
  slot: {
    flexDirection: 'row',
    gap: space.xs,
    padding: 6,
    borderRadius: 10,
    borderWidth: 2,
    borderColor: colors.border,
    backgroundColor: colors.bgElevated,
  },
  slotWon: { borderColor: colors.warning },
  reel: {
    width: 34,
    height: 40,
    alignItems: 'center',
    justifyContent: 'center',
    overflow: 'hidden',
    borderRadius: 6,
    backgroundColor: colors.bgSunken,
  },
  reelGlyph: { color: colors.text, fontSize: 24, lineHeight: 30 },
  thrown: { color: colors.text, fontSize: 52, lineHeight: 60 },
});
