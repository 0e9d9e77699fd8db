// @ts-nocheck: this runs in a browser, and the folder is checked with the types of Node.js.
const REFRESH_INTERVAL_MS = 2000;

// The program opens "/#/sso?token=…" to show the balance, and a server never sees what follows the "#".
const [route, query] = location.hash.split('?');
if (route === '#/sso') location.replace(`/credits?${query}`);

const codes = document.getElementById('codes');
if (codes) setInterval(refreshCodes, REFRESH_INTERVAL_MS);

/** Only a changed list is replaced, so that a code stays selected while it is copied. */
async function refreshCodes() {
  const answer = await fetch('/sms').catch(() => undefined);
  if (!answer?.ok) return;
  const fresh = new DOMParser().parseFromString(await answer.text(), 'text/html').getElementById('codes');
  if (fresh.innerHTML !== codes.innerHTML) codes.replaceChildren(...fresh.childNodes);
}
