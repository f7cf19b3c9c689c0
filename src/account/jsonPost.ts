import { request } from '../platform/network/http';
import { type Fields, jsonObject } from '../vocabulary/jsonObject';

export interface JsonAnswer {
  /** The HTTP status; 0 if there was no response. */
  readonly status: number;
  /** Null if there was no response, or if its body is no JSON object. */
  readonly body: Fields | null;
}

export const NO_ANSWER: JsonAnswer = { status: 0, body: null };

/** Never rejects. Fields without a value are left out of the request. */
export async function postJson(url: string, fields: object, timeoutMs?: number): Promise<JsonAnswer> {
  try {
    const answer = await request({
      url,
      method: 'POST',
      headers: { 'Content-Type': 'application/json' },
      body: JSON.stringify(fields),
      timeoutMs,
    });
    return { status: answer.status, body: jsonObject(answer.text()) };
  } catch {
    return NO_ANSWER;
  }
}
