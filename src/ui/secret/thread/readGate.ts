/** Passes only times that are later than all before. */
export function createReadGate() {
  let highest = 0;
  return {
    pass(ts: number): boolean {
      if (ts <= highest) return false;
      highest = ts;
      return true;
    },
    reset(): void {
      highest = 0;
    },
  };
}
