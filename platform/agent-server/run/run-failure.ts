import type { AgentError } from '@velmor/shared/agent-server/message';

/**
 * The error that ends an attempt, as the pages get it. The words of its message decide whether another one follows:
 * "timeout" and "connection" mean yes, "tool" and "unauthorized" mean no, and "abort" or "cancel" mean that the user
 * has stopped the run.
 */
export class RunFailure extends Error {
  constructor(
    override readonly name: AgentError['name'],
    message: string,
    readonly details: Omit<AgentError['data'], 'message'> = {},
  ) {
    super(message);
  }
}

export function agentErrorOf(error: unknown, withoutSecrets: (text: string) => string): AgentError {
  const { name, message, details } =
    error instanceof RunFailure ? error : new RunFailure('UnknownError', wordsOf(error));
  const { statusCode, responseBody, metadata } = details;
  return {
    name,
    data: {
      message: withoutSecrets(message),
      statusCode,
      responseBody: responseBody && withoutSecrets(responseBody),
      metadata: metadata && { url: withoutSecrets(metadata.url) },
    },
  };
}

/** The HTTP client keeps what really happened in `cause`, and for a name with several addresses only in `code`. */
export function wordsOf(error: unknown): string {
  if (!(error instanceof Error)) return String(error);
  const words = error.message || codeOf(error) || error.name;
  return error.cause ? `${words}: ${wordsOf(error.cause)}` : words;
}

export function codeOf(error: unknown): string | undefined {
  return error instanceof Error && 'code' in error ? String(error.code) : undefined;
}
