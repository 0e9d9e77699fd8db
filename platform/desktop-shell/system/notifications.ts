/*
 * Sends messages over the bus and routes clicks back to their callbacks. The constructor
 * subscribes to the service's signals and asks for its features; that answer decides both whether
 * notifications count as supported and whether a body is escaped. The id in the reply to a shown
 * message links it to later signals.
 */
import type { SystemServices } from '../shell.ts';
import type { SystemBus } from './system-bus.ts';

const SERVICE = {
  destination: 'org.freedesktop.Notifications',
  path: '/org/freedesktop/Notifications',
  interface: 'org.freedesktop.Notifications',
};
const SYSTEM_CHOOSES_TIME = -1;

/** Shows messages through the desktop's notification service. */
export class Notifications {
  /**
   * Keyed by the id that the service assigned; an entry goes when its notification closes.
   */
  private readonly clicks = new Map<number, () => void>();
  /** The features of the notification service. Null until it has answered, and always null without a service. */
  private capabilities: string[] | null = null;

  constructor(
    private readonly bus: SystemBus,
    private readonly programName: string,
  ) {
    bus.on({ interface: SERVICE.interface, member: 'ActionInvoked' }, ([id]) => this.clicks.get(Number(id))?.());
    bus.on({ interface: SERVICE.interface, member: 'NotificationClosed' }, ([id]) => this.clicks.delete(Number(id)));
    void bus.call({ ...SERVICE, member: 'GetCapabilities' }).then((answer) => {
      // A null answer leaves the field null, so support stays denied; a malformed one still proves
      // a service and counts as no features.
      if (answer) this.capabilities = Array.isArray(answer[0]) ? answer[0].map(String) : [];
    });
  }

  isSupported(): boolean {
    return this.capabilities !== null;
  }

  async show({ title, body, silent = false, onClick }: Parameters<SystemServices['notify']>[0]): Promise<void> {
    const { Variant } = await import('@jellybrick/dbus-next');
    const text = this.capabilities?.includes('body-markup') ? escapeMarkup(body) : body;
    const answer = await this.bus.call({
      ...SERVICE,
      member: 'Notify',
      signature: 'susssasa{sv}i',
      body: [
        this.programName,
        0,
        '',
        title,
        text,
        onClick ? ['default', title] : [],
        silent ? { 'suppress-sound': new Variant('b', true) } : {},
        SYSTEM_CHOOSES_TIME,
      ],
    });
    if (answer && onClick) this.clicks.set(Number(answer[0]), onClick);
  }
}

function escapeMarkup(text: string): string {
  // "&" goes first: replaced last, it would turn the "&lt;" made from "<" into "&amp;lt;".
  return text.replaceAll('&', '&amp;').replaceAll('<', '&lt;').replaceAll('>', '&gt;');
}
