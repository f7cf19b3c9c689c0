/** Answers with a number below `sides`: the same ones in the same order for each seed. */
export type Roll = (sides: number) => number;

export function seededDice(seed: number): Roll {
  let state = (Math.abs(Math.trunc(seed)) % 2_147_483_646) + 1;
  return (sides) => {
    state = (state * 48_271) % 2_147_483_647;
    return state % sides;
  };
}

export const pick = <T>(roll: Roll, among: readonly T[]): T => among[roll(among.length)]!;
