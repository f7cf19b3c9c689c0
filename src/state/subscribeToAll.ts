type Subscribe = (listener: () => void) => () => void;

/** Subscribes to several sources at once. */
export const subscribeToAll =
  (...sources: readonly { readonly subscribe: Subscribe }[]): Subscribe =>
  (listener) => {
    const ways = sources.map((source) => source.subscribe(listener));
    return () => {
      for (const leave of ways) leave();
    };
  };
