import { randomUUID } from 'node:crypto';
import type { ServerResponse } from 'node:http';
import type { WebSocket } from 'ws';
import { z } from 'zod';
import { parsedJson } from '../http/request-content.ts';
import { PhoneExchange } from './phone-exchange.ts';

const UPKEEP_INTERVAL_MS = 30_000;
/** A phone uses plain HTTP and never signs off. It counts as disconnected this long after its last request. */
const PHONE_GONE_AFTER_MS = 60_000;
/** This code must not be sent in a frame. The other end reports it when it has received none. */
const CONNECTION_LOST = 1006;

const Frame = z.looseObject({ type: z.string() });

export interface PhoneRequest {
  method: string;
  /** The path with its query. */
  path: string;
  headers: Record<string, string>;
  body: Buffer;
  device?: { deviceId: string; deviceName: string };
}

interface Device {
  deviceId: string;
  deviceName: string;
  connectedAt: number;
  lastActiveAt: number;
}

interface TunnelListener {
  received(frame: object, bytes: number): void;
  /** Called once, as soon as the tunnel takes no more requests. */
  ended(): void;
}

/** The WebSocket of one workspace: turns requests of phones into frames, and the answering frames into responses. */
export class Tunnel {
  private readonly exchanges = new Map<string, { exchange: PhoneExchange; deviceId?: string }>();
  private readonly phones = new Map<string, Device>();
  private readonly upkeep = setInterval(() => this.keepUp(), UPKEEP_INTERVAL_MS);
  private open = true;

  constructor(
    private readonly socket: WebSocket,
    private readonly listener: TunnelListener,
  ) {
    socket.on('message', (data) => this.receive(data.toString()));
    socket.on('close', () => this.end());
  }

  devices(): Device[] {
    return [...this.phones.values()];
  }

  /** `connection` is the one on which the phone waits. */
  forward({ device, body, ...request }: PhoneRequest, connection: ServerResponse): Promise<Response> {
    const id = randomUUID();
    const deviceId = device?.deviceId;
    if (device && !this.phones.has(device.deviceId)) {
      this.phones.set(device.deviceId, { ...device, connectedAt: Date.now(), lastActiveAt: Date.now() });
    }
    this.touch(deviceId);

    const exchange = new PhoneExchange(() => connection.socket?.destroySoon());
    this.exchanges.set(id, { exchange, deviceId });
    connection.once('close', () => {
      if (this.forget(id)) this.send({ type: 'cancel', id });
    });
    this.send({ type: 'req', id, ...request, deviceId, body: body.length > 0 ? body.toString('base64') : undefined });
    return exchange.response;
  }

  send(frame: unknown): void {
    this.socket.send(typeof frame === 'string' ? frame : JSON.stringify(frame));
  }

  close(code: number, reason: string): void {
    if (code === CONNECTION_LOST) this.socket.terminate();
    else this.socket.close(code, reason);
    this.end();
  }

  private receive(text: string): void {
    const { data: frame } = Frame.safeParse(parsedJson(text));
    if (!frame) return;
    this.listener.received(frame, text.length);
    if (frame.type === 'ping') this.send({ type: 'pong' });
    if (typeof frame.id !== 'string') return;
    if (this.exchanges.get(frame.id)?.exchange.take(frame) === 'finished') this.forget(frame.id);
  }

  private forget(id: string): boolean {
    this.touch(this.exchanges.get(id)?.deviceId);
    return this.exchanges.delete(id);
  }

  private touch(deviceId = ''): void {
    const phone = this.phones.get(deviceId);
    if (phone) phone.lastActiveAt = Date.now();
  }

  private keepUp(): void {
    this.send({ type: 'ping' });
    for (const { deviceId } of this.exchanges.values()) this.touch(deviceId);
    for (const { deviceId, lastActiveAt } of this.phones.values()) {
      if (Date.now() - lastActiveAt < PHONE_GONE_AFTER_MS) continue;
      this.phones.delete(deviceId);
      this.send({ type: 'mobile_disconnected', deviceId });
    }
  }

  private end(): void {
    if (!this.open) return;
    this.open = false;
    clearInterval(this.upkeep);
    for (const { exchange } of this.exchanges.values()) exchange.fail('desktop_disconnected', '与电脑的连接已断开');
    this.exchanges.clear();
    this.listener.ended();
  }
}
