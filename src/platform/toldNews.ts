// While the app is hidden, its page and its service worker may both hear of the same news, and the slower one minutes
// later: a push message waits while the phone sleeps, and a frozen page hears nothing.
import { pushProject } from './pushProject';
import { type SecureStore, secureStore } from './secureStore';
import { inTurn } from './turns';

export interface ToldNews {
  /**
   * Notes that the person is told of this news now, of which they see only the last. False if the other one has told them
   * of that already.
   */
  claim(...news: readonly string[]): Promise<boolean>;
  /** To be called when the person signs out. */
  forget(): Promise<void>;
}

interface Told {
  readonly by: Teller;
  readonly news: string;
  readonly at: number;
}

type Teller = 'page' | 'worker';

const STORED = 'rozerivu.toldNews';
const LATEST_MS = 600_000;

export function createToldNews(store: SecureStore, teller: Teller, now = Date.now): ToldNews {
  const alone = <T>(work: () => Promise<T>) => inTurn('rozerivu-told-news', work);
  return {
    claim: (...news) =>
      alone(async () => {
        const stored: readonly Told[] = JSON.parse((await store.get(STORED)) ?? '[]');
        const recent = stored.filter(({ at }) => Math.abs(now() - at) < LATEST_MS);
        let isNew = true;
        for (const one of news) {
          // The same words may come twice, so each telling counts for one hearing of the other.
          const heard = recent.findIndex((told) => told.by !== teller && told.news === one);
          isNew = heard < 0;
          if (isNew) recent.push({ by: teller, news: one, at: now() });
          else recent.splice(heard, 1);
        }
        await store.set(STORED, JSON.stringify(recent));
        return isNew;
        // Better told twice than never.
      }).catch(() => true),
    forget: () => alone(() => store.delete(STORED)).catch(() => {}),
  };
}

const ALONE: ToldNews = { claim: async () => true, forget: async () => {} };

export const toldNews: ToldNews = pushProject
  ? createToldNews(secureStore, typeof document === 'undefined' ? 'worker' : 'page')
  : ALONE;
