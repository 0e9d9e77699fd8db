/** A refusal whose text the program shows to the user. */
export class Refusal extends Error {
  constructor(
    readonly code: number,
    message: string,
  ) {
    super(message);
  }
}

/** The envelope of every account, file and chat answer. Callers read success only from HTTP 200 with code 0. */
export function success(data: unknown = null): Response {
  return Response.json({ code: 0, msg: 'success', data });
}

/** With HTTP 200, unless the caller reacts to a status: with any other one it never sees the text. */
export function refused({ code, message }: Refusal, status = 200): Response {
  return Response.json({ code, msg: message, data: null }, { status });
}
