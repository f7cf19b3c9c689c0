// Loaded with the first animation that plays. The light player can't run expressions, which are code.
import lottie from 'lottie-web/build/player/lottie_light';
import { useLayoutEffect, useRef } from 'react';
import { useLatest } from '../../../state/hooks/useLatest';
import type { AnimationDocument } from './emojiAnimation';

interface AnimationPlayerProps {
  readonly document: AnimationDocument;
  readonly size: number;
  /** The frame to end at; 0 plays to the end. */
  readonly stopFrame: number;
  readonly onFinish: () => void;
}

/** Plays a document once, from its first frame. */
export function AnimationPlayer({ document, size, stopFrame, onFinish }: AnimationPlayerProps) {
  const container = useRef<HTMLDivElement>(null);
  const finish = useLatest(onFinish);
  useLayoutEffect(() => {
    try {
      const animation = lottie.loadAnimation({
        container: container.current!,
        renderer: 'svg',
        loop: false,
        autoplay: false,
        // The player changes the document that it is given.
        animationData: structuredClone(document),
      });
      const end = () => finish.current();
      animation.addEventListener('complete', end);
      animation.addEventListener('error', end);
      animation.addEventListener('data_failed', end);
      animation.playSegments([0, stopFrame || document.op], true);
      return () => animation.destroy();
    } catch {
      finish.current();
    }
  }, [document, stopFrame, finish]);
  return <div ref={container} style={{ width: size, height: size, pointerEvents: 'none' }} />;
}
