import type { VaultCore } from './core';

export interface RestoreRun {
  readonly at: number;
}

export function restoreEnd(core: VaultCore, userId: string): void {
  core.restores.delete(userId);
}
