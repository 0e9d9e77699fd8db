import type { ActionResult } from '@velmor/shared/action-message';
import { messageOf } from '../../core/base/error-message.ts';
import type { Logger } from '../../core/base/host-logger.ts';
import { success } from '../../core/channel/action-results.ts';
import { readToolOutput } from '../../core/local-files/open-with/system-tool.ts';

/** The statuses of macOS, in the order of their numbers. */
const MAC_STATUSES = ['not-determined', 'restricted', 'denied', 'granted'];
const MAC_STATUS_SCRIPT = `ObjC.import('AVFoundation'); $.AVCaptureDevice.authorizationStatusForMediaType('soun')`;

/** Whether the system allows the program to use the microphone. Only macOS restricts it. */
export class MicrophoneAccess {
  constructor(
    private readonly log: Logger,
    private readonly platform: NodeJS.Platform = process.platform,
    private readonly readMacStatus = readMacStatusByScript,
  ) {}

  async askForAccess(): Promise<ActionResult<boolean>> {
    if (this.platform !== 'darwin') return success(true);
    try {
      const status = await this.readMacStatus();
      this.log.info(`[mic] access status BEFORE ask: ${status}`);
      // The window's browser shows the system's question when it opens the microphone for the first time.
      const granted = status === 'granted' || status === 'not-determined';
      this.log.info(`[mic] access status AFTER ask: ${status}, granted=${granted}`);
      return success(granted);
    } catch (error) {
      return { code: -1, data: false, msg: messageOf(error) || 'askForMediaAccess failed' };
    }
  }

  async getStatus(): Promise<ActionResult<string>> {
    if (this.platform !== 'darwin') return success('granted');
    try {
      return success(await this.readMacStatus());
    } catch (error) {
      return { code: -1, data: 'unknown', msg: messageOf(error) || 'getMediaAccessStatus failed' };
    }
  }
}

async function readMacStatusByScript(): Promise<string> {
  const call = { program: '/usr/bin/osascript', arguments: ['-l', 'JavaScript', '-e', MAC_STATUS_SCRIPT] };
  return MAC_STATUSES[Number(await readToolOutput(call))] ?? 'unknown';
}
