import { showHudToast } from '../../../shell/base/hud-toast.ts';
import { isAbsolutePath, localPathOfAddress, resolveAgainstBase } from '../../../shell/base/local-paths.ts';
import { i18n } from '../../../shell/base/translation.ts';
import type { OpenTarget } from '../../../shell/base/window-events.ts';
import { accountClient } from '../../../shell/host/account-client.ts';
import { fileOpsClient } from '../../../shell/host/file-ops-client.ts';
import { callHost } from '../../../shell/host/page-bridge.ts';

/**
 * What a system shows and never runs. It runs many other kinds when asked to open them (scripts, shortcuts, installers,
 * files without an extension), and the agent can write any of those.
 */
const DOCUMENT =
  /\.(?:txt|md|markdown|log|json|ya?ml|toml|csv|tsv|pdf|docx|xlsx|pptx|od[tsp]|epub|html?|svg|png|jpe?g|gif|webp|avif|bmp|mp[34]|m4a|wav|flac|ogg|mov|webm)$/i;
const WEB_ADDRESS = /^https?:\/\//i;
const SCHEME = /^[a-z][a-z\d+.-]+:/i;

/** Opens a web link in the system's browser and a document in its program. Any other file is shown in its folder. */
export async function openWithSystem({ path, url = '' }: OpenTarget, workingDir: string): Promise<void> {
  if (!path && WEB_ADDRESS.test(url)) {
    await accountClient.openBrowser({ url });
    return;
  }
  const file = resolveAgainstBase(path || localPathOf(url), workingDir);
  if (!isAbsolutePath(file) || !(await fileOpsClient.exists(file)).data) {
    showHudToast(i18n.t('session.fileNotFound'));
    return;
  }
  await callHost(DOCUMENT.test(file) ? 'openFileWithSystemEditor' : 'revealInFinder', { path: file });
}

function localPathOf(address: string): string {
  return SCHEME.test(address) ? localPathOfAddress(address) : address;
}
