/*
 * Wraps the cloud's calls for shared workspaces. Each method starts its request and hands the
 * pending promise to `dataOf`, which unpacks the result or throws. The methods then reduce the
 * data to the few fields that callers need. Nothing is retried here.
 */
import type { CloudResult } from '@velmor/shared/actions/account';
import type { LanEndpoint } from '@velmor/shared/actions/halden';
import { fieldsOf } from '@velmor/shared/is-record';
import type { CloudApi } from '../../agent-config/cloud/cloud-api.ts';
import type { Logger } from '../../core/base/host-logger.ts';
import { firstText } from '../../core/base/json-texts.ts';
import { route } from '../service/server-request.ts';

const API = '/api/v1/workspace-remote';
const HEARTBEAT_LIMIT_MS = 60_000;
/** Statuses after which another attempt is useless. */
const PERMANENT_STATUSES = [400, 403, 404, 405, 409, 410, 422];

export interface Sharing {
  workspaceId: string;
  name: string;
  directory: string;
  lanEndpoints: LanEndpoint[];
  mobileToken: string;
  desktopFingerprint: string;
  desktopName: string;
}

export interface Registration {
  registrationId: string;
  /** Contains a credential, so it must not be logged. */
  relayWsUrl: string;
}

export interface Notice {
  workspaceId: string;
  sessionId: string;
  eventType?: string;
  payload: object;
}

/**
 * Thrown only for a refused registration, so that a caller can tell it from a failure after which
 * trying again makes sense.
 */
export class PermanentRefusal extends Error {
  constructor(
    message: string,
    readonly httpStatus: number,
  ) {
    super(message);
  }
}

/** The cloud's registry of shared workspaces. Every method rejects when the registry refuses. */
export class RegistryClient {
  constructor(
    private readonly cloudApi: Pick<CloudApi, 'get' | 'post' | 'delete'>,
    private readonly log: Logger,
  ) {}

  async register({ lanEndpoints, ...sharing }: Sharing): Promise<Registration> {
    // The endpoints and capabilities travel as JSON text inside the body, while the other fields
    // are sent as they are, including the phone token.
    const body = {
      ...sharing,
      lanEndpoints: JSON.stringify(lanEndpoints),
      capabilities: JSON.stringify({ sse: true, image: true }),
    };
    const asking = this.cloudApi.post(`${API}/register`, body);
    const data = fieldsOf(await this.dataOf('Register', sharing.workspaceId, asking));
    const registration = {
      registrationId: firstText(data.registrationId),
      relayWsUrl: firstText(data.relayWsUrl),
    };
    // Only the host goes to the log. An unusable address appears there as "none" but is still
    // returned as it came.
    const host = URL.canParse(registration.relayWsUrl) ? new URL(registration.relayWsUrl).hostname : 'none';
    this.log.info(`[RegistryClient] ${sharing.workspaceId}: id=${registration.registrationId} relay=${host}`);
    return registration;
  }

  async heartbeat(workspaceId: string, desktopFingerprint: string): Promise<void> {
    const body = { workspaceId, desktopFingerprint };
    const options = { timeout: HEARTBEAT_LIMIT_MS };
    await this.dataOf('Heartbeat', workspaceId, this.cloudApi.post(`${API}/heartbeat`, body, options));
  }

  async unregister(workspaceId: string): Promise<void> {
    await this.dataOf('Unregister', workspaceId, this.cloudApi.delete(API + route`/${workspaceId}`));
  }

  /** Ends the phones' sessions with the cloud. */
  async revoke(workspaceId: string): Promise<void> {
    await this.dataOf('Revoke', workspaceId, this.cloudApi.post(API + route`/${workspaceId}/revoke`));
  }

  async getDevices(workspaceId: string): Promise<unknown[]> {
    const asking = this.cloudApi.get(API + route`/${workspaceId}/devices`);
    const devices = await this.dataOf('Get devices', workspaceId, asking);
    // Data that is not an array counts as no devices. A refusal still rejects.
    return Array.isArray(devices) ? devices : [];
  }

  /** Asks the cloud to push a notice to the workspace's phones. */
  async notifyEvent({ eventType = 'task_complete', ...notice }: Notice): Promise<{ pushed: number }> {
    const asking = this.cloudApi.post(`${API}/notify`, { ...notice, eventType });
    // A missing or null count becomes 0, and a count sent as text, such as "2", becomes a number.
    return { pushed: Number(fieldsOf(await this.dataOf('Notify', notice.workspaceId, asking)).pushed ?? 0) };
  }

  /**
   * The result's own `code` decides, not the HTTP status. If `asking` itself rejects, that error
   * passes through unchanged.
   */
  private async dataOf(call: string, workspaceId: string, asking: Promise<CloudResult>): Promise<unknown> {
    const { code, msg, data, httpStatus } = await asking;
    if (code === 0) {
      this.log.debug(`[RegistryClient] ${call} ${workspaceId}: ok`);
      return data;
    }
    const message = msg || `${call} failed`;
    this.log.warn(`[RegistryClient] ${call} ${workspaceId}: ${message} (HTTP ${httpStatus ?? '-'})`);
    // For example, a 409 for "Register" is permanent, but a 500, a missing status or a 409 for
    // "Heartbeat" gives a plain `Error`.
    const isPermanent = call === 'Register' && httpStatus !== undefined && PERMANENT_STATUSES.includes(httpStatus);
    throw isPermanent ? new PermanentRefusal(message, httpStatus) : new Error(message);
  }
}
