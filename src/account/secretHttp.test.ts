import { afterEach, expect, test, vi } from 'vitest';
import { mobileSecretHttpPost } from './secretHttp';

afterEach(() => vi.unstubAllGlobals());

test('the secret chats get an answer whatever happens, and ask nobody without a server', async () => {
  const fetch = vi.fn(async () => new Response('<h1>Oops</h1>', { status: 500 }));
  vi.stubGlobal('fetch', fetch);
  expect(await mobileSecretHttpPost(null)('/secret/reset-check', {})).toEqual({ status: 0, body: null });
  expect(fetch).not.toHaveBeenCalled();
  const post = mobileSecretHttpPost('wss://home.example/');
  expect(await post('/secret/reset-check', {})).toEqual({ status: 500, body: null });
  expect(fetch).toHaveBeenCalledWith('https://home.example/secret/reset-check', expect.anything());
  fetch.mockRejectedValue(new TypeError('no route'));
  expect(await post('/secret/reset-check', {})).toEqual({ status: 0, body: null });
});
