// Shows the vault's question whether to approve a device in the sheet of its run, while there is one. Every question
// gets an answer, since the vault waits for it.
import type { SecretConfirmRequest } from '../../../secretchat/vault/types';

type ApproveRequest = Extract<SecretConfirmRequest, { readonly kind: 'approve' }>;

export interface ApprovalQuestion {
  readonly request: ApproveRequest;
  readonly id: number;
  /** Only the first answer counts. */
  answer(agreed: boolean): void;
}

interface ApprovalSurface {
  /** Shows the question; null removes it. */
  ask(question: ApprovalQuestion | null): void;
  /** Opens the scanner for another device's code. */
  scan(): void;
}

let mounted: ApprovalSurface | null = null;
let held: ApprovalQuestion | null = null;
let lastId = 0;

/** Returns the function that unmounts the surface. */
export function mountApprovalSurface(surface: ApprovalSurface): () => void {
  mounted = surface;
  if (held) surface.ask(held);
  return () => {
    if (mounted !== surface) return;
    mounted = null;
    held?.answer(false);
  };
}

/** Null while no surface is mounted; the question has to be asked in an alert then. */
export function askOnApprovalSurface(request: ApproveRequest): Promise<boolean> | null {
  if (!mounted) return null;
  held?.answer(false);
  return new Promise((resolve) => {
    lastId += 1;
    const question: ApprovalQuestion = {
      request,
      id: lastId,
      answer(agreed) {
        resolve(agreed);
        if (held !== question) return;
        held = null;
        mounted?.ask(null);
      },
    };
    held = question;
    mounted?.ask(question);
  });
}

/** Returns false if no surface is mounted. */
export function openApprovalScanner(): boolean {
  mounted?.scan();
  return mounted !== null;
}
