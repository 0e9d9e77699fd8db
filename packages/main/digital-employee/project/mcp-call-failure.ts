import { fieldsOf } from '@velmor/shared/is-record';

/** JSON-RPC codes of the MCP library, for a connection that ended and for a request without an answer in time. */
const LOST_REQUEST = [-32_000, -32_001];
const BUSY_STATUS = [408, 425, 429];

type Kind =
  /** The tool was not called, and the server may be back soon. */
  | 'unreachable'
  /** The same, but the server may have received the call. */
  | 'lost'
  /** The connection is refused, and will be until someone changes the configuration. */
  | 'refused'
  /** The server has answered the call with an error. */
  | 'answered';

/** An exchange with an MCP server that gave no result. The server's own words are left out. */
export class McpCallFailure extends Error {
  constructor(readonly kind: Kind) {
    super('MCP 连接或调用失败，请检查连接、授权和工具配置');
  }

  /** @param called Whether the call was sent. */
  static from(error: unknown, called: boolean): McpCallFailure {
    const { name, code, cause }: NodeJS.ErrnoException = error instanceof Error ? error : new Error();
    const status = Number(code);
    const isPassing =
      name === 'TimeoutError' ||
      LOST_REQUEST.includes(status) ||
      BUSY_STATUS.includes(status) ||
      status >= 500 ||
      // Such as "ECONNREFUSED" below a failed `fetch`.
      typeof fieldsOf(cause).code === 'string';
    if (isPassing) return new McpCallFailure(called ? 'lost' : 'unreachable');
    const isHttpStatus = status > 0;
    return new McpCallFailure(called && !isHttpStatus ? 'answered' : 'refused');
  }
}
