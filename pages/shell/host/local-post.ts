/** Posts JSON to the host's "app://" interface. */
export function postToHost(url: `app://${string}`, body: object): Promise<Response> {
  return fetch(url, { method: 'POST', headers: { 'Content-Type': 'application/json' }, body: JSON.stringify(body) });
}
