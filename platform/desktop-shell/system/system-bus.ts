import type { EventEmitter } from 'node:events';
import { Message, type MessageBus, sessionBus, systemBus } from '@jellybrick/dbus-next';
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
  private reportLoss: () => void = () => undefined;

  private constructor(private readonly bus: MessageBus) {
    this.lost = new Promise((resolve) => {
      this.reportLoss = () => resolve(null);
    });
    // The library raises this event without declaring it.
    (bus as EventEmitter).on('error', this.reportLoss);
  }

  /** The bus of the user's session: notifications, the file manager, display sleep. */
  static session(): SystemBus {
    return new SystemBus(sessionBus());
  }

  /** The bus of the machine: power and login. */
  static system(): SystemBus {
    return new SystemBus(systemBus());
  }

  /** Null when there is no bus, no such service, or no answer in time. */
  async call(call: BusCall): Promise<unknown[] | null> {
    let timer: NodeJS.Timeout | undefined;
    const late = new Promise<null>((resolve) => {
      timer = setTimeout(resolve, CALL_TIMEOUT_MS, null);
      timer.unref();
    });
    const answer = this.bus.call(new Message(call)).then(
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
    this.bus.on('message', hear);
    const path = signal.path === undefined ? '' : `,path='${signal.path}'`;
    const rule = `type='signal',interface='${signal.interface}',member='${signal.member}'${path}`;
    void this.call({ ...BUS, member: 'AddMatch', signature: 's', body: [rule] });
    return () => this.bus.off('message', hear);
  }

  close(): void {
    this.reportLoss();
    try {
      this.bus.disconnect();
    } catch {
      // The bus was never reached.
    }
  }
}
