import { useEffect, useRef, useState } from 'react';
import type { ChooseSquare, SquareCrop } from '../../../media/avatar/crop';
import type { Size } from '../../../platform/mediaFiles/pictures';
import { SquareChooser } from './SquareChooser';

interface Question {
  readonly picture: Blob;
  readonly size: Size;
  readonly onChoose: (square: SquareCrop | null) => void;
}

/** Asks which part of a picture shall show. `chooser` has to be rendered meanwhile. */
export function useSquareChooser() {
  const [question, setQuestion] = useState<Question | null>(null);
  /** Null once the page has closed; a question still open then is answered with null. */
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
