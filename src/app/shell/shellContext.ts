import type { SecretConversations } from '../../ui/messages/inbox/conversationList';
import type { ForwardSubject } from '../../ui/thread/threadTypes';
import type { SelfUser } from '../../vocabulary/people/people';
import type { CallShellProps } from '../neighbours/calls';
import type { RootServices } from '../useRootServices';
import type { ShellState, ShellStep } from './shellView';

/** What the shell offers its views and overlays. */
export interface Shell extends RootServices {
  /** Null until the server has described the account. */
  readonly self: SelfUser | null;
  readonly host: CallShellProps;
  readonly callBusy: boolean;
  readonly secret: SecretConversations | null;
  readonly state: ShellState;
  change(step: ShellStep): void;
  openJoinSheet(): void;
  /** Absent while the server takes no forwarded messages. */
  readonly onForward?: (subject: ForwardSubject) => void;
  /** Absent where the app has no diagnostics screen. */
  readonly onOpenProbe?: () => void;
}

export interface ShellViewProps {
  readonly shell: Shell;
}

/** A view that is shown only while it is known who is signed in. */
export interface SelfViewProps extends ShellViewProps {
  readonly selfUserId: string;
}
