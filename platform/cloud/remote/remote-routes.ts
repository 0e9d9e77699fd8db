import { createHash } from 'node:crypto';
import { unescape as percentDecoded } from 'node:querystring';
import { type Context, Hono } from 'hono';
import { z } from 'zod';
import type { Account, Accounts } from '../accounts/accounts.ts';
import { signedInRoutes } from '../accounts/signed-in.ts';
import { Refusal, refused } from '../http/envelope.ts';
import { arrivalOf, originOf } from '../http/listener.ts';
import { bearer, jsonOf, readBody } from '../http/request-content.ts';
import type { Registration, Registry } from './registry.ts';
import type { Relay } from './relay.ts';
import type { PhoneRequest } from './tunnel.ts';

const API = '/api/v1/workspace-remote';
/** The body travels in one Base64 frame, and the program closes the connection of all phones at a larger one. */
const LARGEST_PHONE_BODY_BYTES = 47 * 1024 * 1024;
/** They belong to the phone's own connection; the desktop makes a new one. */
const CONNECTION_HEADERS = /^(?:host|connection|keep-alive|content-length|transfer-encoding|upgrade|expect)$/;

const Notice = z.object({ workspaceId: z.string().min(1) });
const Heartbeat = Notice.extend({ desktopFingerprint: z.string().min(1) });
const Sharing = Heartbeat.extend({ mobileToken: z.string(), lanEndpoints: z.string(), capabilities: z.string() });
const RelayControl = z.union([
  z.object({ close: z.number().int(), reason: z.string().default('') }),
  z.object({ frame: z.json() }),
]);

/** The registry of shared workspaces, and the phone's side of the relay. */
export function remoteRoutes(accounts: Accounts, registry: Registry, relay: Relay): Hono {
  const routes = new Hono();
  const signedIn = signedInRoutes(routes, accounts);

  signedIn('POST', `${API}/register`, (c, { phone }) => {
    // Only an error status stops the program from trying again.
    const { data: sharing } = Sharing.safeParse(jsonOf(c));
    if (!sharing) return refused(new Refusal(1000, '请求内容有误'), 400);
    const { workspaceId, desktopFingerprint } = sharing;
    const registration = registry.register({ phone, workspaceId, desktopFingerprint, signIn: signInOf(c) });
    if (!registration) return refused(new Refusal(1010, '另一台电脑正在共享同一个工作区'), 409);
    relay.dismiss(workspaceId, '远程访问的登记已被替换');
    return { registrationId: registration.registrationId, relayWsUrl: relay.addressOf(registration, originOf(c)) };
  });
  signedIn('POST', `${API}/heartbeat`, (c, account) => {
    const { workspaceId, desktopFingerprint } = readBody(c, Heartbeat);
    const registration = ownRegistration(account, workspaceId);
    if (registration?.desktopFingerprint !== desktopFingerprint) throw new Refusal(1011, '工作区尚未登记远程访问');
    registry.hear(registration);
  });
  signedIn('POST', `${API}/notify`, (c, account) => ({
    // This cloud cannot push to phones. It returns the number of phones that a real service would notify.
    pushed: devicesOf(account, readBody(c, Notice).workspaceId).length,
  }));
  signedIn('GET', `${API}/:workspaceId/devices`, (c, account) => devicesOf(account, c.req.param('workspaceId')));
  signedIn('POST', `${API}/:workspaceId/revoke`, withdraw);
  signedIn('DELETE', `${API}/:workspaceId`, withdraw);

  // The phone's token is the desktop's to check.
  routes.all('/relay/phone/:workspaceId/*', (c) => {
    const registration = registry.ofWorkspace(c.req.param('workspaceId'));
    const tunnel = registration && registry.isOnline(registration) && relay.tunnelOf(registration.workspaceId);
    if (!tunnel) return c.json({ error: { code: 'desktop_offline', message: '电脑不在线' } }, 503);
    if (arrivalOf(c).body.length > LARGEST_PHONE_BODY_BYTES) {
      return c.json({ error: { code: 'body_too_large', message: '请求内容过大' } }, 413);
    }
    return tunnel.forward(phoneRequest(c), arrivalOf(c).outgoing);
  });

  routes.get('/__dev/relay/:workspaceId', (c) => c.json(relay.framesFrom(c.req.param('workspaceId'))));
  routes.post('/__dev/relay/:workspaceId', (c) => {
    const control = RelayControl.parse(jsonOf(c));
    const tunnel = relay.tunnelOf(c.req.param('workspaceId'));
    if (!tunnel) return c.json({ error: 'This workspace is not connected.' }, 404);
    if ('close' in control) tunnel.close(control.close, control.reason);
    else tunnel.send(control.frame);
    return c.json({ ok: true });
  });

  function ownRegistration({ phone }: Account, workspaceId = ''): Registration | undefined {
    const registration = registry.ofWorkspace(workspaceId);
    return registration?.phone === phone ? registration : undefined;
  }

  function devicesOf(account: Account, workspaceId = '') {
    return (ownRegistration(account, workspaceId) && relay.tunnelOf(workspaceId)?.devices()) ?? [];
  }

  /** Succeeds for an unknown workspace too: the program revokes and unregisters at every switch-off. */
  function withdraw(c: Context, account: Account): void {
    const registration = ownRegistration(account, c.req.param('workspaceId'));
    // A computer that was replaced as the workspace's holder withdraws too, and must not end its successor's sharing.
    if (registration?.signIn !== signInOf(c)) return;
    registry.remove(registration);
    relay.dismiss(registration.workspaceId, '远程访问已撤销');
  }

  return routes;
}

function signInOf(c: Context): string {
  return createHash('sha256').update(bearer(c)).digest('hex');
}

function phoneRequest(c: Context): PhoneRequest {
  const { pathname, search } = new URL(c.req.url);
  const deviceId = c.req.header('x-device-id');
  return {
    method: c.req.method,
    path: pathname.replace(/^(?:\/[^/]*){3}\/?/, '/') + search,
    headers: Object.fromEntries(Object.entries(c.req.header()).filter(([name]) => !CONNECTION_HEADERS.test(name))),
    body: arrivalOf(c).body,
    device: deviceId ? { deviceId, deviceName: percentDecoded(c.req.header('x-device-name') ?? '') } : undefined,
  };
}
