/**
 * Opens a database when it is first needed, and anew after the browser has closed it by itself, as some do while the
 * app is in the background. `open` passes `closed` on to the database as its `terminated` callback.
 */
export function lastingDatabase<T>(open: (closed: () => void) => Promise<T>): () => Promise<T> {
  let opened: Promise<T> | null = null;
  const closed = () => {
    opened = null;
  };
  return () => {
    opened ??= open(closed).catch((error) => {
      closed();
      throw error;
    });
    return opened;
  };
}
