import { callHost } from '../../shell/host/page-bridge.ts';
import { rendererLogger } from '../../shell/host/page-logger.ts';

/** Shows a folder in the system's file manager. */
export async function revealFolder(path: string): Promise<void> {
  try {
    await callHost('revealInFinder', { path });
  } catch (error) {
    rendererLogger.error('[conversation] Failed to reveal the folder:', error);
  }
}
