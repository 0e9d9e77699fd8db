import type { ServerResponse } from 'node:http';

/** Answers a phone with JSON, unless the response has already begun. */
export function replyJson(response: ServerResponse, status: number, data: object): void {
  if (response.headersSent) return;
  const body = JSON.stringify(data);
  response
    .writeHead(status, { 'Content-Type': 'application/json', 'Content-Length': Buffer.byteLength(body) })
    .end(body);
}
