import type { GatewayConnection } from '../gateway/line/connection';
import type { Readable, Store } from '../state/store';

export function countConnections(
  connection: Readable<Pick<GatewayConnection, 'authed'>>,
  count: Store<number>,
): () => void {
  let wasAuthed = false;
  return connection.subscribe(() => {
    const { authed } = connection.get();
    if (authed && !wasAuthed) count.set(count.get() + 1);
    wasAuthed = authed;
  });
}
