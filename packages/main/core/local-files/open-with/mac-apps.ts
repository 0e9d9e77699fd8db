/*
 * Asks macOS which applications can open a file, and builds the call that starts one of them. A
 * script run by osascript prints the candidates as JSON; each entry is then checked, copies that
 * share a name are reduced to one, and the rest are sorted. An id is the path of the application's
 * bundle, which "open -a" takes as it stands.
 */
import { posix } from 'node:path';
import type { OpenWithApp } from '@velmor/shared/actions/local-file';
import { fieldsOf } from '@velmor/shared/is-record';
import { firstText, trimmedText } from '../../base/json-texts.ts';
import type { AppFinder } from './system-tool.ts';

const BUNDLE_SUFFIX = /\.app$/i;
const INSTALLED_BUNDLE = /^(\/System)?\/Applications\//;

const LIST_SCRIPT = `
ObjC.import('AppKit');
function run(argv) {
  const workspace = $.NSWorkspace.sharedWorkspace;
  const file = $.NSURL.fileURLWithPath(argv[0]);
  const preferred = workspace.URLForApplicationToOpenURL(file);
  const preferredPath = preferred.isNil() ? '' : preferred.path.js;
  return JSON.stringify(workspace.URLsForApplicationsToOpenURL(file).js.map((app) => ({
    id: app.path.js,
    name: $.NSFileManager.defaultManager.displayNameAtPath(app.path).js,
    isDefault: app.path.js === preferredPath,
  })));
}`;

export const macApps: AppFinder = {
  async list(path, readOutput) {
    const call = { program: '/usr/bin/osascript', arguments: ['-l', 'JavaScript', '-e', LIST_SCRIPT, path] };
    const listed: unknown = JSON.parse(await readOutput(call));
    const apps = (Array.isArray(listed) ? listed : []).flatMap(readApp);
    // The flags differ by 1 or -1 when one entry is the default, which puts it in front. Names are
    // compared only when the flags are equal.
    return onePerName(apps).sort((a, b) => Number(b.isDefault) - Number(a.isDefault) || a.name.localeCompare(b.name));
  },

  launchCall: (appId, path) => ({ program: '/usr/bin/open', arguments: ['-a', appId, path] }),
};

function readApp(entry: unknown): OpenWithApp[] {
  const fields = fieldsOf(entry);
  const id = firstText(fields.id);
  // The empty array makes flatMap drop the entry, as it does for "Relative.app" or "/bin/tool".
  if (!posix.isAbsolute(id) || !BUNDLE_SUFFIX.test(id)) return [];
  const name = trimmedText(fields.name) || posix.basename(id).replace(BUNDLE_SUFFIX, '');
  return [{ id, name, isDefault: fields.isDefault === true }];
}

/** macOS lists every copy of an application. Keeps the default one, else an installed one. */
function onePerName(apps: OpenWithApp[]): OpenWithApp[] {
  const rank = ({ id, isDefault }: OpenWithApp) => (isDefault ? 0 : INSTALLED_BUNDLE.test(id) ? 1 : 2);
  const byName = new Map<string, OpenWithApp>();
  // The lowest rank comes first, so the first application seen under a name is the one to keep.
  // "Pad" and "pad" share a key.
  for (const app of apps.toSorted((a, b) => rank(a) - rank(b))) {
    const name = app.name.normalize('NFC').toLowerCase();
    if (!byName.has(name)) byName.set(name, app);
  }
  return [...byName.values()];
}
