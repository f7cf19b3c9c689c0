import type { Concern } from '../concern';
import type { Answer, HttpRequest } from '../http/routes';
import { newToken } from '../ids';
import { ownAddress } from '../sockets';
import { part, type World } from '../world';

export const LINK_LIFE_MS = 10 * 60_000;

interface UploadLink {
  readonly permit: string;
  readonly size: number;
  readonly expiresAt: number;
  /** Returns false when the content isn't wanted any more. */
  readonly take: (content: Blob) => boolean;
}

interface DownloadLink {
  readonly expiresAt: number;
  readonly content: () => Blob | undefined;
}

const linksIn = part((_: World) => ({
  up: new Map<string, UploadLink>(),
  down: new Map<string, DownloadLink>(),
}));

/** A link for an upload of exactly `size` bytes. It can be used again after a failed upload. */
export function uploadLink(world: World, size: number, take: UploadLink['take']) {
  const [id, permit, expiresAt] = [newToken(), newToken(), world.now() + LINK_LIFE_MS];
  linksIn(world).up.set(id, { permit, size, expiresAt, take });
  return {
    url: ownAddress(`/media/up/${id}`),
    headers: { 'Content-Type': 'application/octet-stream', 'X-Permit': permit },
    expiresAt,
  };
}

/** A link for a download of the content, as long as that exists. */
export function downloadLink(world: World, content: DownloadLink['content']) {
  const [id, expiresAt] = [newToken(), world.now() + LINK_LIFE_MS];
  linksIn(world).down.set(id, { expiresAt, content });
  return { url: ownAddress(`/media/down/${id}`), expiresAt };
}

/** The whole body; undefined unless it has exactly `size` bytes. */
async function bodyOf({ body }: HttpRequest, size: number): Promise<Blob | undefined> {
  const chunks: Buffer<ArrayBuffer>[] = [];
  let read = 0;
  // Keeps the connection open after a refusal, which the client would otherwise never receive.
  for await (const chunk of body.iterator({ destroyOnReturn: false })) {
    read += chunk.length;
    if (read > size) return undefined;
    chunks.push(chunk);
  }
  return read === size ? new Blob(chunks) : undefined;
}

const REFUSED: Answer = { status: 403 };

export const links: Concern = {
  routes: {
    async 'PUT /media/up/:link'(request, { world }) {
      const link = linksIn(world).up.get(request.params.link ?? '');
      if (!link || link.expiresAt <= world.now() || request.headers['x-permit'] !== link.permit) {
        return REFUSED;
      }
      const content = await bodyOf(request, link.size);
      if (!content) return { status: 413 };
      return { status: link.take(content) ? 200 : 409 };
    },
    'GET /media/down/:link'({ params }, { world }) {
      const link = linksIn(world).down.get(params.link ?? '');
      if (!link || link.expiresAt <= world.now()) return REFUSED;
      const body = link.content();
      return body ? { status: 200, headers: { 'Cache-Control': 'no-store' }, body } : { status: 404 };
    },
  },
  tick({ world }, _since, now) {
    for (const links of Object.values(linksIn(world))) {
      for (const [id, { expiresAt }] of links) if (expiresAt <= now) links.delete(id);
    }
  },
};
