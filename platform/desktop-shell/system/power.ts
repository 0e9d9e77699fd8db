import type { Unsubscribe } from '../shell.ts';
import type { SystemBus } from './system-bus.ts';

export type PowerEvent = 'suspend' | 'resume' | 'screen-unlocked';

const LOGIN = 'org.freedesktop.login1';
const SESSION = `${LOGIN}.Session`;
const PROPERTIES = 'org.freedesktop.DBus.Properties';

/** Reports when the machine sleeps and wakes up, and when the user unlocks the screen. */
export function watchPower(bus: SystemBus, tell: (event: PowerEvent) => void): Unsubscribe {
  const sleep = { path: '/org/freedesktop/login1', interface: `${LOGIN}.Manager`, member: 'PrepareForSleep' };
  const ends = [bus.on(sleep, ([before]) => tell(before === true ? 'suspend' : 'resume'))];
  let ended = false;

  void displaySession(bus).then((path) => {
    if (path === null || ended) return;
    let locked = false;
    ends.push(
      bus.on({ path, interface: PROPERTIES, member: 'PropertiesChanged' }, ([owner, changed]) => {
        const hint = owner === SESSION ? readVariant(changed, 'LockedHint') : undefined;
        if (typeof hint !== 'boolean') return;
        if (locked && !hint) tell('screen-unlocked');
        locked = hint;
      }),
    );
  });

  return () => {
    ended = true;
    for (const end of ends) end();
  };
}

/** The user's session on the screen. The program itself may run in none, when a service manager started it. */
async function displaySession(bus: SystemBus): Promise<string | null> {
  const answer = await bus.call({
    destination: LOGIN,
    path: '/org/freedesktop/login1/user/self',
    interface: PROPERTIES,
    member: 'Get',
    signature: 'ss',
    body: [`${LOGIN}.User`, 'Display'],
  });
  const display = (answer?.[0] as { value?: unknown } | undefined)?.value;
  const path: unknown = Array.isArray(display) ? display[1] : undefined;
  // "/" says that the user has no session on a screen.
  return typeof path === 'string' && path !== '/' ? path : null;
}

function readVariant(properties: unknown, name: string): unknown {
  return (properties as Record<string, { value?: unknown } | undefined> | undefined)?.[name]?.value;
}
