import { announce } from './announce';

const SHOWN_MS = 2500;

let shown: HTMLElement | null = null;

/** Shows a few words for a moment over everything else, and has a screen reader say them. */
export function toast(text: string): void {
  shown?.remove();
  const pill = document.createElement('div');
  pill.textContent = text;
  pill.setAttribute('aria-hidden', 'true');
  pill.dataset.testid = 'toast';
  pill.style.cssText =
    'position:fixed;left:50%;bottom:112px;translate:-50%;z-index:10000;box-sizing:border-box;width:max-content;' +
    'max-width:min(88vw,420px);padding:10px 18px;border-radius:22px;background:#e7eaf3;color:#0c0f16;' +
    'font:14px/1.4 -apple-system,BlinkMacSystemFont,"Segoe UI",Roboto,sans-serif;text-align:center;pointer-events:none';
  document.body.append(pill);
  shown = pill;
  announce(text);
  setTimeout(() => pill.remove(), SHOWN_MS);
}
