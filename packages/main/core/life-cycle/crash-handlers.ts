import type { EventEmitter } from 'node:events';
import type { Dialogs } from '@velmor/desktop-shell';
import { fieldsOf } from '@velmor/shared/is-record';
import type { Logger } from '../base/host-logger.ts';
import type { LogManager } from '../log/log-manager.ts';

/** Texts in failures that end without help once the network or the server is available again. */
const NETWORK_FAILURES = [
  'ENOTFOUND',
  'ENETUNREACH',
  'ECONNRESET',
  'ECONNABORTED',
  'ECONNREFUSED',
  'ETIMEDOUT',
  'ERR_INTERNET_DISCONNECTED',
  'net::ERR_',
  'CERT_HAS_EXPIRED',
  'UNABLE_TO_GET_ISSUER_CERT',
  'socket hang up',
  'WebSocket was closed before the connection was established',
];

export function isNetworkRecoverableError(error: unknown): boolean {
  const { message } = fieldsOf(error);
  return typeof message === 'string' && NETWORK_FAILURES.some((words) => message.includes(words));
}

const UNCAUGHT = {
  tag: '[uncaughtException]',
  advice: '发生了一个意外错误，请重启应用。',
};
const UNHANDLED = {
  tag: '[unhandledRejection]',
  advice: '发生了一个未处理的异步错误，请重启应用。',
};

/** Logs and shows errors that nothing has caught. The program continues. */
export class CrashHandlers {
  constructor(
    private readonly logManager: Pick<LogManager, 'error'>,
    private readonly log: Logger,
    private readonly dialogs: Pick<Dialogs, 'showError'>,
  ) {}

  install(program: Pick<EventEmitter, 'on'> = process): void {
    program.on('uncaughtException', (error) => this.report(UNCAUGHT, error));
    program.on('unhandledRejection', (reason) => this.report(UNHANDLED, reason));
  }

  private report({ tag, advice }: typeof UNCAUGHT, reason: unknown): void {
    const error = reason instanceof Error ? reason : new Error(String(reason));
    this.logManager.error('main', 'crash', error.message, { stack: error.stack });
    this.log.error(tag, error);
    if (isNetworkRecoverableError(error)) {
      this.log.info(`${tag} network-recoverable, suppressing dialog`);
      return;
    }
    try {
      this.dialogs.showError('程序异常', `${advice}\n\n${error.message}`);
    } catch {
      // The crash is already in the log, and an error thrown here would be caught here again.
    }
  }
}
