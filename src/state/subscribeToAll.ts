type Subscribe = (listener: () => void) => () => void;

/** Hears of changes in several places as if they were one. */
export const subscribeToAll =
  (...sources: readonly { readonly subscribe: Subscribe }[]): Subscribe =>
  (listener) => {
    const ways = sources.map((source) => source.subscribe(listener));
    return () => {
      for (const leave of ways) leave();
    };
  };
