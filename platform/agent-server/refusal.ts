const STATUS = {
  invalid_request: 400,
  folder_missing: 400,
  agent_not_found: 400,
  no_model: 400,
  unauthorized: 401,
  host_token_required: 403,
  directory_outside_workspace: 403,
  workspace_not_found: 404,
  session_not_found: 404,
  message_not_found: 404,
  request_not_found: 404,
  file_session_not_found: 404,
  mcp_not_found: 404,
  not_found: 404,
  session_busy: 409,
  mcp_disabled: 409,
  mcp_changed: 409,
  body_too_large: 413,
  internal_error: 500,
  not_implemented: 501,
  engine_config_invalid: 502,
  mcp_tools_not_ready: 503,
  shutting_down: 503,
} as const;

export type RefusalCode = keyof typeof STATUS;

/**
 * The answer "no" to a caller. Thrown anywhere below a route, it becomes the HTTP answer as it stands, so its message is
 * written for the reader of an error card and holds no secret.
 */
export class Refusal extends Error {
  readonly code: RefusalCode;

  /** `details` are for a page that has its own words for the code. */
  constructor(
    code: RefusalCode,
    message: string,
    readonly details?: Record<string, string>,
  ) {
    super(message);
    this.name = 'Refusal';
    this.code = code;
  }

  get status(): (typeof STATUS)[RefusalCode] {
    return STATUS[this.code];
  }
}

export function folderMissing(folder: string): Refusal {
  return new Refusal('folder_missing', `The project folder is missing: ${folder}`, { folder });
}

export function sessionNotFound(): Refusal {
  return new Refusal('session_not_found', 'The session does not exist');
}

/** The pages recognise this refusal by its text too. */
export function sessionBusy(): Refusal {
  return new Refusal('session_busy', 'Session is busy');
}

export function shuttingDown(): Refusal {
  return new Refusal('shutting_down', 'The agent server is stopping');
}
