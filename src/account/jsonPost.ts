import { request } from '../platform/http';

export interface JsonAnswer {
  /** 0 when no answer came. */
  readonly status: number;
  /** Null when there was no answer, or none in JSON. */
  readonly body: unknown;
}

export const NO_ANSWER: JsonAnswer = { status: 0, body: null };

function parseJson(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return null;
  }
}

/** Never rejects. Fields without a value are left out. */
export async function postJson(url: string, fields: object, timeoutMs?: number): Promise<JsonAnswer> {
  try {
    const answer = await request({
      url,
      method: 'POST',
      headers: { 'Content-Type': 'application/json' },
      body: JSON.stringify(fields),
      timeoutMs,
    });
    return { status: answer.status, body: parseJson(answer.text()) };
  } catch {
    return NO_ANSWER;
  }
}
