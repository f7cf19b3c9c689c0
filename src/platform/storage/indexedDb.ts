const ATTEMPTS = 3;

/**
 * Closes the database when the browser freezes the page because the person has left it. In WebKit, what the page has just
 * begun there would otherwise keep every later page waiting.
 */
export function closedWhenFrozen<T extends { close(): void }>(database: T): T {
  globalThis.addEventListener?.('pagehide', ({ persisted }) => persisted && database.close());
  return database;
}

/**
 * For a database that the browser may close by itself, as some do while the app is in the background. Work that fails
 * is done again after the database has been opened anew, so it has to be repeatable.
 */
export function lastingDatabase<T>(
  open: () => Promise<T>,
): <R>(work: (database: T) => Promise<R>) => Promise<R> {
  let opened: Promise<T> | null = null;
  return async (work) => {
    for (let attempt = 1; ; attempt++) {
      opened ??= open();
      const used = opened;
      try {
        return await work(await used);
      } catch (error) {
        // Other work may have opened it anew already.
        if (opened === used) opened = null;
        if (attempt === ATTEMPTS) throw error;
      }
    }
  };
}
