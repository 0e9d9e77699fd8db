import type { IncomingHttpHeaders } from 'node:http';
import type { ConnectedDevice } from '@velmor/shared/actions/halden';
import { percentDecoded } from '@velmor/shared/percent-decoding';

/**
 * Phones do not report that they disconnect. One counts as disconnected this long after its last request or event
 * stream.
 */
const GONE_AFTER_MS = 60_000;

interface Device {
  deviceId: string;
  deviceName?: string;
  connectedAt: number;
  lastActiveAt: number;
  /** The number of its open event streams. */
  sseRefCount: number;
}

/** The phones that use one workspace. A phone may identify itself in two headers. */
export class ConnectedDevices {
  private readonly devices = new Map<string, Device>();

  constructor(private readonly now: () => number = Date.now) {}

  /** Records a request and returns the id of its device. */
  note(headers: IncomingHttpHeaders): string | undefined {
    const deviceId = headers['x-device-id'];
    if (typeof deviceId !== 'string' || deviceId === '') return undefined;
    const sentName = String(headers['x-device-name'] ?? '');
    const deviceName = (percentDecoded(sentName) ?? sentName) || undefined;
    const known = this.devices.get(deviceId);
    if (known) {
      known.lastActiveAt = this.now();
      known.deviceName = deviceName ?? known.deviceName;
    } else {
      // Clean up here too: a phone that sends a new id each time would otherwise fill the memory.
      this.forgetGone();
      const now = this.now();
      this.devices.set(deviceId, { deviceId, deviceName, connectedAt: now, lastActiveAt: now, sseRefCount: 0 });
    }
    return deviceId;
  }

  /** A device with an open stream stays on the list. Returns the function to call when the stream ends. */
  openStream(deviceId: string | undefined): () => void {
    const device = this.devices.get(deviceId ?? '');
    if (!device) return () => {};
    device.sseRefCount += 1;
    return () => {
      device.sseRefCount -= 1;
      device.lastActiveAt = this.now();
    };
  }

  /** In the order of their first requests. */
  list(): ConnectedDevice[] {
    this.forgetGone();
    return [...this.devices.values()].map(({ deviceId, deviceName, connectedAt, lastActiveAt }) => ({
      deviceId,
      deviceName,
      connectedAt: new Date(connectedAt).toISOString(),
      lastActiveAt: new Date(lastActiveAt).toISOString(),
    }));
  }

  clear(): void {
    this.devices.clear();
  }

  private forgetGone(): void {
    for (const { deviceId, sseRefCount, lastActiveAt } of this.devices.values()) {
      if (sseRefCount === 0 && this.now() - lastActiveAt > GONE_AFTER_MS) this.devices.delete(deviceId);
    }
  }
}
