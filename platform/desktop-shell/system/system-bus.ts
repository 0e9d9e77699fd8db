import type { EventEmitter } from 'node:events';
import type { Message, MessageBus } from '@jellybrick/dbus-next';
import type { Unsubscribe } from '../shell.ts';

export interface BusCall {
  destination: string;
  path: string;
  interface: string;
  member: string;
  signature?: string;
  body?: unknown[];
}

export interface BusSignal {
  path?: string;
  interface: string;
  member: string;
}

/** A service that has to be started first may take this long; without a bus, calls would never settle by themselves. */
const CALL_TIMEOUT_MS = 5000;

const BUS: Pick<BusCall, 'destination' | 'path' | 'interface'> = {
  destination: 'org.freedesktop.DBus',
  path: '/org/freedesktop/DBus',
  interface: 'org.freedesktop.DBus',
};

/** One of the two buses on which desktop programs talk. A machine without it answers nothing and sends no signals. */
export class SystemBus {
  private readonly lost: Promise<null>;
  private readonly connected: Promise<{ bus: MessageBus; Message: typeof Message }>;
  private reportLoss: () => void = () => undefined;
  private reportConnection: (connection: Awaited<SystemBus['connected']>) => void = () => undefined;
  private bus: MessageBus | null = null;
  private closed = false;

  /** "session" has notifications, the file manager and display sleep; "system" has power and login. */
  constructor(private readonly kind: 'session' | 'system') {
    this.lost = new Promise((resolve) => {
      this.reportLoss = () => resolve(null);
    });
    this.connected = new Promise((resolve) => {
      this.reportConnection = resolve;
    });
  }

  /** The requests that were made until now are sent then. */
  async connect(): Promise<void> {
    // Loaded here and not at the top, so that the start of the browser does not wait for it.
    const { Message, sessionBus, systemBus } = await import('@jellybrick/dbus-next');
    if (this.closed) return;
    try {
      this.bus = this.kind === 'session' ? sessionBus() : systemBus();
    } catch {
      // The bus's address cannot be read.
      return this.reportLoss();
    }
    // The library raises this event without declaring it.
    (this.bus as EventEmitter).on('error', this.reportLoss);
    this.reportConnection({ bus: this.bus, Message });
  }

  /** Null when there is no bus, no such service, or no answer in time. */
  async call(call: BusCall): Promise<unknown[] | null> {
    let timer: NodeJS.Timeout | undefined;
    const late = new Promise<null>((resolve) => {
      timer = setTimeout(resolve, CALL_TIMEOUT_MS, null);
      timer.unref();
    });
    const answer = this.connected
      .then(({ bus, Message }) => bus.call(new Message(call)))
      .then(
        (reply) => reply?.body ?? [],
        () => null,
      );
    const result = await Promise.race([answer, late, this.lost]);
    clearTimeout(timer);
    return result;
  }

  on(signal: BusSignal, listener: (body: unknown[]) => void): Unsubscribe {
    const hear = (message: Message) => {
      if (message.interface !== signal.interface || message.member !== signal.member) return;
      if (signal.path === undefined || message.path === signal.path) listener(message.body);
    };
    void this.connected.then(({ bus }) => bus.on('message', hear));
    const path = signal.path === undefined ? '' : `,path='${signal.path}'`;
    const rule = `type='signal',interface='${signal.interface}',member='${signal.member}'${path}`;
    void this.call({ ...BUS, member: 'AddMatch', signature: 's', body: [rule] });
    return () => void this.connected.then(({ bus }) => bus.off('message', hear));
  }

  close(): void {
    this.closed = true;
    this.reportLoss();
    try {
      this.bus?.disconnect();
    } catch {
      // The bus was never reached.
    }
  }
}
