import { afterEach, expect, test, vi } from 'vitest';
import { formatDate, zoneParts } from './locale';

const zone = process.env.TZ;
afterEach(() => {
  vi.unstubAllGlobals();
  process.env.TZ = zone;
});

test('a zone’s wall clock reads 0 at midnight and follows summer time', () => {
  const at = (name: string, iso: string) => Object.values(zoneParts(name).split(Date.parse(iso)));
  expect(at('Europe/Amsterdam', '2026-01-04T23:00:00Z')).toEqual([2026, 1, 5, 0, 0, 0]);
  expect(at('Europe/Amsterdam', '2026-03-29T01:00:07Z')).toEqual([2026, 3, 29, 3, 0, 7]);
  expect(at('Asia/Kathmandu', '2026-12-31T18:15:00Z')).toEqual([2027, 1, 1, 0, 0, 0]);
  expect(at('UTC', '0000-06-01T00:00:00Z')[0]).toBe(0);
  expect(zoneParts('europe/amsterdam').canonicalName).toBe('Europe/Amsterdam');
  expect(() => zoneParts('Mars/Base')).toThrow();
});

test('dates follow the device when it travels', () => {
  const day = () => formatDate(Date.parse('2026-01-01T02:00:00Z'), { day: 'numeric' });
  process.env.TZ = 'America/New_York';
  expect(day()).toBe('31');
  process.env.TZ = 'Asia/Tokyo';
  expect(day()).toBe('1');
  process.env.TZ = 'America/New_York';
  expect(formatDate(0, { day: 'numeric', year: 'numeric', month: 'numeric' }, { utc: true })).toContain(
    '1970',
  );
});

test.each(['fa-IR', 'th-TH'])('a %s phone names the months and years of the picker', async (language) => {
  class OfPhone extends Intl.DateTimeFormat {
    constructor(_: unknown, options: Intl.DateTimeFormatOptions) {
      super(language, { ...options, numberingSystem: 'latn' });
    }
  }
  vi.stubGlobal('Intl', { DateTimeFormat: OfPhone });
  vi.resetModules();
  const phone = await import('./locale');
  const august = phone.formatDate(Date.parse('2026-08-15'), { year: 'numeric', month: 'numeric' });
  expect(august.match(/\d+/g)?.sort()).toEqual(['2026', '8']);
});
