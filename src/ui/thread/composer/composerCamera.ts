// Opens the camera over a thread, and sends its photos and videos or adds them to the message being written.

import type { Picked } from '../../../media/send/picks';
import { patch } from '../../../state/store';
import type { Attachments } from '../attach/attachments';
import { cameraScreen } from '../attach/cameraScreen';
import type { Thread } from '../threadContext';
import type { ComposerField } from './composerField';
import { swapText } from './editRules';
import { isReadyCaption, sendOptions } from './submitRules';

export class ComposerCamera {
  constructor(
    private readonly thread: Thread,
    private readonly field: ComposerField,
    private readonly attachments: Attachments,
  ) {}

  open = async (): Promise<void> => {
    const { attachments } = this;
    if (attachments.isBusy()) return;
    if (!(await cameraScreen.load())) {
      const notice = 'Can’t open the camera right now. Check your connection and try again.';
      patch(attachments.store, { notice });
      return;
    }
    const { text, picked } = this.field.store.get();
    patch(this.thread.state, { camera: { text, picked } });
  };

  close = (): void => patch(this.thread.state, { camera: null });

  /**
   * Sends the photo or video as a message of its own. It joins the message being written instead if that is a reply or
   * has attachments, or if the caption can't be sent as it is.
   */
  send = (capture: Picked, caption: string): void => {
    const { attachments, thread } = this;
    const { camera, replyTarget } = thread.state.get();
    if (!camera) return;
    const { text, picked } = camera;
    const isAlone =
      !replyTarget && !attachments.isHolding() && isReadyCaption(caption, thread.conversation.writing);
    const extras = sendOptions(caption, picked, null, thread.conversation.writing);
    const sent = isAlone && attachments.sendCapture({ text: caption, picked, extras }, capture);
    if (!sent) {
      this.keep(capture, caption);
      return;
    }
    this.close();
    // The camera had taken over the field's text as its caption, so it leaves the field.
    this.field.compose((now) => swapText(now, text, ''));
    thread.list.current?.scrollToNewest();
  };

  /** Adds the photo or video to the message being written. */
  keep = (capture: Picked, caption: string): void => {
    const { camera } = this.thread.state.get();
    if (!camera) return;
    this.close();
    this.field.compose((now) => swapText(now, camera.text, caption));
    void this.attachments.add(capture);
  };
}
