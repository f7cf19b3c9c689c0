interface HttpRequest {
  url: string;
  /** GET when left out. */
  method?: string;
  headers?: Readonly<Record<string, string>>;
  body?: string | Blob | Uint8Array<ArrayBuffer>;
  /** Ends the request, body included. */
  signal?: AbortSignal;
  /** The longest the whole exchange may take, body included. */
  timeoutMs?: number;
  /** "no-store" asks the server itself, whatever was kept. */
  cache?: 'default' | 'no-store';
}

export interface HttpResponse {
  status: number;
  /** Null when absent, or when another origin's server does not expose it. */
  header(name: string): string | null;
  text(): string;
}

/** A whole exchange: any status is an answer; rejects when none came, or not in time, or when aborted. */
export async function request(options: HttpRequest): Promise<HttpResponse> {
  const { url, method = 'GET', headers, body, signal, timeoutMs, cache = 'default' } = options;
  const ending = new AbortController();
  const abort = () => ending.abort(signal?.reason);
  if (signal?.aborted) abort();
  signal?.addEventListener('abort', abort);
  const timer =
    timeoutMs === undefined
      ? undefined
      : setTimeout(() => ending.abort(new Error('The server took too long to answer')), timeoutMs);
  try {
    const response = await fetch(url, {
      method,
      headers,
      body,
      cache,
      signal: ending.signal,
      credentials: 'omit',
    });
    // The body is read here, so that neither the timer nor the connection outlives the call.
    const content = await response.text();
    return {
      status: response.status,
      header: (name) => response.headers.get(name),
      text: () => content,
    };
  } finally {
    clearTimeout(timer);
    signal?.removeEventListener('abort', abort);
  }
}

export interface TransferOptions {
  headers?: Readonly<Record<string, string>>;
  signal?: AbortSignal;
  /** `total` is 0 while the size is unknown. */
  onProgress?: (done: number, total: number) => void;
}

function transfer(method: string, url: string, body: Blob | null, options: TransferOptions) {
  const { headers = {}, signal, onProgress } = options;
  return new Promise<{ status: number; body: Blob }>((resolve, reject) => {
    if (signal?.aborted) {
      reject(signal.reason);
      return;
    }
    // `fetch` does not report how much was sent.
    const xhr = new XMLHttpRequest();
    const abort = () => xhr.abort();
    xhr.open(method, url);
    xhr.responseType = 'blob';
    for (const [name, value] of Object.entries(headers)) xhr.setRequestHeader(name, value);
    if (onProgress) {
      const watched = body ? xhr.upload : xhr;
      watched.onprogress = (event) => onProgress(event.loaded, event.lengthComputable ? event.total : 0);
    }
    xhr.onload = () => resolve({ status: xhr.status, body: xhr.response });
    xhr.onerror = () => reject(new Error('The server can’t be reached'));
    xhr.onabort = () => reject(signal?.reason ?? new Error('The request was aborted'));
    xhr.onloadend = () => signal?.removeEventListener('abort', abort);
    signal?.addEventListener('abort', abort);
    xhr.send(body);
  });
}

/** Sends a file as the whole body of a PUT and gives the status. */
export const uploadBlob = async (url: string, body: Blob, options: TransferOptions = {}): Promise<number> =>
  (await transfer('PUT', url, body, options)).status;

/** Fetches a file without holding it in the script's memory. */
export const downloadBlob = (
  url: string,
  options: TransferOptions = {},
): Promise<{ status: number; body: Blob }> => transfer('GET', url, null, options);

export interface Download {
  readonly status: number;
  /** Where in the file the pieces begin; null when the server doesn't tell. */
  readonly start: number | null;
  /** The body as it comes, no faster than it is taken; none unless the status is 2xx. Throws when it breaks off. */
  readonly pieces: AsyncIterable<Uint8Array<ArrayBuffer>>;
}

async function* piecesOf(response: Response) {
  const reader = response.body?.getReader();
  if (!reader) return;
  try {
    for (let next = await reader.read(); !next.done; next = await reader.read()) yield next.value;
  } finally {
    // When the caller stops reading, the download ends.
    await reader.cancel().catch(() => {});
  }
}

/** For files too large for memory, and for going on where an earlier download broke off (by a Range header). */
export async function openDownload(
  url: string,
  { headers, signal }: Omit<TransferOptions, 'onProgress'> = {},
): Promise<Download> {
  // A cached response would hide whether the server supports ranges.
  const response = await fetch(url, { headers, signal, cache: 'no-store', credentials: 'omit' });
  if (!response.ok) void response.body?.cancel();
  const range = /^bytes (\d+)-/.exec(response.headers.get('content-range') ?? '');
  return {
    status: response.status,
    start: range ? Number(range[1]) : response.status === 200 ? 0 : null,
    pieces: response.ok ? piecesOf(response) : { async *[Symbol.asyncIterator]() {} },
  };
}

/** The way of files to and from a server. */
export interface HttpTransfers {
  uploadBlob: typeof uploadBlob;
  openDownload: typeof openDownload;
}

export const httpTransfers: HttpTransfers = { uploadBlob, openDownload };
