/** The protocol names a failed load; the engine's own numbers for the common ones stand here. */
const CODES: Record<string, number> = {
  ERR_FAILED: -2,
  ERR_ABORTED: -3,
  ERR_FILE_NOT_FOUND: -6,
  ERR_TIMED_OUT: -7,
  ERR_ACCESS_DENIED: -10,
  ERR_BLOCKED_BY_CLIENT: -20,
  ERR_NETWORK_CHANGED: -21,
  ERR_BLOCKED_BY_RESPONSE: -27,
  ERR_CONNECTION_CLOSED: -100,
  ERR_CONNECTION_RESET: -101,
  ERR_CONNECTION_REFUSED: -102,
  ERR_NAME_NOT_RESOLVED: -105,
  ERR_INTERNET_DISCONNECTED: -106,
  ERR_SSL_PROTOCOL_ERROR: -107,
  ERR_ADDRESS_UNREACHABLE: -109,
  ERR_CONNECTION_TIMED_OUT: -118,
  ERR_PROXY_CONNECTION_FAILED: -130,
  ERR_CERT_COMMON_NAME_INVALID: -200,
  ERR_CERT_DATE_INVALID: -201,
  ERR_CERT_AUTHORITY_INVALID: -202,
  ERR_INVALID_URL: -300,
  ERR_UNKNOWN_URL_SCHEME: -302,
  ERR_TOO_MANY_REDIRECTS: -310,
  ERR_UNSAFE_PORT: -312,
  ERR_EMPTY_RESPONSE: -324,
  ERR_INVALID_AUTH_CREDENTIALS: -338,
  ERR_HTTP_RESPONSE_CODE_FAILURE: -379,
};
const UNKNOWN_CODE = -2;

export interface LoadFailure {
  code: number;
  description: string;
  url: string;
}

/** `errorText` is the protocol's: "net::ERR_…". */
export function loadFailureOf(errorText: string, url: string): LoadFailure {
  const description = errorText.replace(/^net::/, '');
  return { code: CODES[description] ?? UNKNOWN_CODE, description, url };
}

export function loadError({ code, description, url }: LoadFailure): Error {
  return new Error(`${description} (${code}) loading '${url}'`);
}

/** The engine's name for a request that was intercepted at its response: with an error ("ConnectionReset") or a status. */
export function failureReasonOf(error: string | undefined, status: number | undefined): string {
  if (error) return `ERR${error.replace(/[A-Z]/g, '_$&').toUpperCase()}`;
  return status === 404 ? 'ERR_FILE_NOT_FOUND' : 'ERR_HTTP_RESPONSE_CODE_FAILURE';
}
