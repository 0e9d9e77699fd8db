import type { OstrelResult } from '@velmor/shared/hub';
import { fieldsOf } from '@velmor/shared/is-record';
import { messageOf } from '../../core/base/error-message.ts';
import { firstText } from '../../core/base/json-texts.ts';

/** The hub answered with a status other than 2xx. */
export class HubStatusError extends Error {
  /** The `code` of the body's `error` object; "" when there is none. */
  readonly hubCode: string;

  constructor(
    readonly status: number,
    /** The Retry-After header in seconds: NaN when it is no number, undefined when absent. */
    readonly retryAfterSeconds: number | undefined,
    body: Buffer,
  ) {
    super(`Ostrel API request failed (${status})`);
    this.hubCode = errorCodeIn(body);
  }
}

/** No whole answer came: the connection failed, broke or ran out of time. */
export class HubConnectionError extends Error {
  readonly timedOut: boolean;

  constructor(cause: unknown) {
    super(messageOf(cause), { cause });
    const { name, code } = fieldsOf(cause);
    this.timedOut =
      name === 'TimeoutError' || code === 'ECONNABORTED' || code === 'ETIMEDOUT' || /timeout/i.test(this.message);
  }
}

/** Turns any failure of a hub request into a message for the user. */
export function ostrelError(failure: unknown): OstrelResult<never> {
  if (failure instanceof HubStatusError) {
    return { code: -1, msg: statusText(failure), data: null, httpStatus: failure.status };
  }
  const timedOut = failure instanceof HubConnectionError && failure.timedOut;
  return {
    code: -1,
    msg: timedOut ? '技能市场响应超时，请稍后重试' : messageOf(failure) || '网络请求失败',
    data: null,
  };
}

function statusText({ status, hubCode, retryAfterSeconds = 0, message }: HubStatusError): string {
  if (status === 401 || hubCode === 'unauthorized') return '技能市场连接配置无效，请联系管理员';
  if (status !== 429 && status !== 503) return hubCode || message;
  return retryAfterSeconds > 0 ? `技能市场暂时繁忙，请 ${retryAfterSeconds} 秒后重试` : '技能市场暂时繁忙，请稍后重试';
}

function errorCodeIn(body: Buffer): string {
  try {
    return firstText(fieldsOf(fieldsOf(JSON.parse(body.toString())).error).code);
  } catch {
    // A gateway's error page is no JSON.
    return '';
  }
}
