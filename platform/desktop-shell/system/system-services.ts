import type { SystemServices } from '../shell.ts';
import { readClipboardImage } from './clipboard-image.ts';
import { Notifications } from './notifications.ts';
import { openExternal, openPath, revealInFolder } from './opening.ts';
import { type PowerEvent, watchPower } from './power.ts';
import { SleepBlocker } from './sleep-blocker.ts';
import { SystemBus } from './system-bus.ts';

export interface SystemServicesOptions {
  /** What the desktop calls the program that a notification or a request comes from. */
  programName: string;
  /** Turns an image of any type that the browser reads into a JPEG. */
  toJpeg(image: Buffer, quality: number): Promise<Buffer>;
  onPowerEvent(event: PowerEvent): void;
  environment?: NodeJS.ProcessEnv;
}

/** Reaches the desktop around the program, from `start` on. On a machine without one every call succeeds and does nothing. */
export function createSystemServices(options: SystemServicesOptions): SystemServices & { start(): void; stop(): void } {
  const { programName, toJpeg, onPowerEvent, environment = process.env } = options;
  const sessionBus = new SystemBus('session');
  const systemBus = new SystemBus('system');
  const notifications = new Notifications(sessionBus, programName);
  const sleepBlocker = new SleepBlocker(sessionBus, programName);
  const stopWatchingPower = watchPower(systemBus, onPowerEvent);

  return {
    openExternal: (url) => openExternal(url, environment),
    openPath: (path) => openPath(path, environment),
    revealInFolder: (path) => void revealInFolder(path, sessionBus, environment),
    async readClipboardImage(quality) {
      const image = await readClipboardImage(environment.DISPLAY);
      return image && toJpeg(image, quality);
    },
    notificationsSupported: () => notifications.isSupported(),
    notify: (notification) => void notifications.show(notification),
    bounceDock: () => undefined,
    startSleepBlocker: () => sleepBlocker.start(),
    isSleepBlockerStarted: (id) => sleepBlocker.isStarted(id),
    stopSleepBlocker: (id) => sleepBlocker.stop(id),
    start() {
      void sessionBus.connect();
      void systemBus.connect();
    },
    stop() {
      stopWatchingPower();
      sessionBus.close();
      systemBus.close();
    },
  };
}
