import { useEffect, useRef, useState } from 'react';
import type { ChooseSquare, SquareCrop } from '../../../media/avatar/crop';
import type { Size } from '../../../platform/pictures';
import { SquareChooser } from './SquareChooser';

interface Question {
  readonly picture: Blob;
  readonly size: Size;
  readonly onChoose: (square: SquareCrop | null) => void;
}

/** Asks for the part of a picture that shows; `chooser` is the window to draw meanwhile. */
export function useSquareChooser() {
  const [question, setQuestion] = useState<Question | null>(null);
  /** Null once the page has gone: whoever leaves it has chosen nothing. */
  const ask = useRef<((question: Question) => void) | null>(null);
  useEffect(() => {
    let last: Question | null = null;
    ask.current = (next) => {
      last = next;
      setQuestion(next);
    };
    return () => {
      ask.current = null;
      last?.onChoose(null);
    };
  }, []);
  const chooseSquare: ChooseSquare = (picture, size) =>
    new Promise((answer) => {
      const onChoose = (square: SquareCrop | null) => {
        setQuestion(null);
        answer(square);
      };
      if (ask.current) ask.current({ picture, size, onChoose });
      else answer(null);
    });
  return { chooser: question && <SquareChooser {...question} />, chooseSquare };
}
