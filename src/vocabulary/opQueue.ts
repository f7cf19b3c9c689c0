import { createMutex } from '../platform/locks';

/** Runs operations one after another. */
export type OpQueue = {
  /** Resolves with the operation's result. A failure is logged and gives undefined; later operations still run. */
  run<T>(operation: () => T | Promise<T>): Promise<T | undefined>;
  /** Resolves when everything queued so far is done. */
  idle(): Promise<void>;
};

export function createOpQueue(logFailure: (error: unknown) => void): OpQueue {
  const inTurn = createMutex();
  return {
    run: (operation) =>
      inTurn(operation).catch((error: unknown) => {
        logFailure(error);
        return undefined;
      }),
    idle: () => inTurn(() => undefined),
  };
}
