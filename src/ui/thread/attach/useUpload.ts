import type { PickPlaceholder } from '../../../media/send/picks';
import type { SendPreview, SendState } from '../../../media/send/runningSends';
import { useSameRecord } from '../../../state/hooks/useSameRecord';
import { useStore } from '../../../state/hooks/useStore';
import { createStore } from '../../../state/store';
import { useThread } from '../threadContext';

const NO_SENDS = createStore<ReadonlyMap<string, SendState>>(new Map());
const NOTHING = createStore<ReadonlyMap<string, readonly PickPlaceholder[]>>(new Map());

function useSend<T>(select: (send: SendState | undefined) => T): T {
  const { conversation, draftKey } = useThread();
  return useStore(conversation.media?.sends.byKey ?? NO_SENDS, (sends) => select(sends.get(draftKey ?? '')));
}

export interface Upload {
  readonly preview: SendPreview;
  readonly stopping: boolean;
}

/** The message of this thread that is being uploaded. Leaves out the progress, which changes far more often. */
export function useUpload(): Upload | null {
  const preview = useSend((send) => send?.preview);
  const stopping = useSend((send) => send?.stopping ?? false);
  const upload = useSameRecord({ preview, stopping });
  return preview ? (upload as Upload) : null;
}

/** From 0 to 1. */
export const useUploadProgress = (): number => useSend((send) => send?.progress ?? 0);

/** The attachments in preparation for this thread's next message; null if there are none. */
export function usePreparing(): readonly PickPlaceholder[] | null {
  const { conversation, draftKey } = useThread();
  return useStore(conversation.media?.sends.preparing ?? NOTHING, (all) => all.get(draftKey ?? '') ?? null);
}
