import type { IncomingHttpHeaders } from 'node:http';
import type { ConnectedDevice } from '@velmor/shared/actions/halden';
import { percentDecoded } from '@velmor/shared/percent-decoding';

/** Phones do not sign off. One counts as gone this long after its last request or event stream. */
const GONE_AFTER_MS = 60_000;

interface Device {
  deviceId: string;
  deviceName?: string;
  connectedAt: number;
  lastActiveAt: number;
  /** Its event streams that are open. */
  sseRefCount: number;
}

/** The phones that work with one workspace. A phone says who it is in two headers, if it wants to. */
export class ConnectedDevices {
  private readonly devices = new Map<string, Device>();

  constructor(private readonly now: () => number = Date.now) {}

  /** Notes a request and gives its device's id. */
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
      // Here too, so that a phone that invents ids does not fill the memory while nobody looks at the list.
      this.forgetGone();
      const now = this.now();
      this.devices.set(deviceId, { deviceId, deviceName, connectedAt: now, lastActiveAt: now, sseRefCount: 0 });
    }
    return deviceId;
  }

  /** A device with an open stream stays on the list, however quiet it is. Returns the function that ends the stream. */
  openStream(deviceId: string | undefined): () => void {
    const device = this.devices.get(deviceId ?? '');
    if (!device) return () => {};
    device.sseRefCount += 1;
    return () => {
      device.sseRefCount -= 1;
      device.lastActiveAt = this.now();
    };
  }

  /** In the order in which they first came. */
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
