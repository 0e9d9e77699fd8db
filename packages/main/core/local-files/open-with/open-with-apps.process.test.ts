/*
 * Checks how applications are listed and started on three systems. The Linux case runs the real
 * gio against desktop entries in a temporary folder, and is skipped where gio is missing. The
 * macOS and Windows cases run on any system, because they pass their own readOutput function and
 * so start no tool.
 */
import { existsSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, it, onTestFinished, vi } from 'vitest';
import { until } from '../../../../../shared/testing/until.ts';
import { AWKWARD_NAMES, testFolder } from '../../testing/test-folder.ts';
import { macApps } from './mac-apps.ts';
import { listAppsForFile, openWithApp } from './open-with-apps.ts';
import { windowsApps } from './windows-apps.ts';

/** Two real desktop entries for text files. The program behind them records its call and runs until the test ends. */
function installEditors() {
  const home = testFolder();
  const record = join(home, 'opened');
  const editor = join(home, 'editor');
  // The record is written under another name and then moved, so whoever waits for it to exist
  // cannot read half of it.
  const script = `printf '%s|%s' "$LC_ALL" "$1" > "${record}.new"; mv "${record}.new" "${record}"`;
  // The script loops for as long as its own file exists, so openWithApp has to return while the
  // editor is still running.
  writeFileSync(editor, `#!/bin/sh\n${script}\nwhile [ -e "${editor}" ]; do sleep 0.2; done\n`, { mode: 0o755 });
  const applications = join(home, 'share/applications');
  mkdirSync(join(applications, 'suite'), { recursive: true });
  // The second entry lies in a subfolder, so its id is "suite-writer.desktop" and the launch has
  // to turn the "-" back into a "/".
  for (const file of ['notes.desktop', 'suite/writer.desktop']) {
    writeFileSync(join(applications, file), `[Desktop Entry]\nType=Application\nName=Editor\nExec="${editor}" %f\n`);
  }
  const associations = '[Added Associations]\ntext/plain=notes.desktop;suite-writer.desktop;\n';
  writeFileSync(
    join(home, 'mimeapps.list'),
    `${associations}[Default Applications]\ntext/plain=suite-writer.desktop\n`,
  );
  vi.stubEnv('XDG_DATA_HOME', join(home, 'share'));
  vi.stubEnv('XDG_CONFIG_HOME', home);
  // A Chinese locale shows both sides: the probe must still get English wording, while the started
  // program must see zh_CN.UTF-8 in its record.
  vi.stubEnv('LANGUAGE', 'zh_CN');
  vi.stubEnv('LC_ALL', 'zh_CN.UTF-8');
  onTestFinished(() => void vi.unstubAllEnvs());
  return { home, record };
}

it.runIf(existsSync('/usr/bin/gio'))(
  'opens a file of any name with a listed desktop entry, and with no other',
  async () => {
    const { home, record } = installEditors();
    // The last name repeats the attribute that gio prints, so a search that took the first match
    // would read "image.txt" as the type.
    for (const name of [...AWKWARD_NAMES, 'standard::content-type: image.txt']) {
      const path = join(home, name);
      writeFileSync(path, 'some text\n');
      // The machine's own applications may be listed too, so only these two are required.
      expect(await listAppsForFile(path)).toEqual(
        expect.arrayContaining([
          { id: 'notes.desktop', name: 'notes', isDefault: false },
          { id: 'suite-writer.desktop', name: 'suite-writer', isDefault: true },
        ]),
      );
      await openWithApp(path, 'suite-writer.desktop');
      await until('the editor to start', () => existsSync(record));
      expect(readFileSync(record, 'utf8')).toBe(`zh_CN.UTF-8|${path}`);
      // Otherwise the next round's wait would end at once, on the old record.
      rmSync(record);
    }

    const file = join(home, 'a#b.txt');
    await expect(openWithApp(file, 'other.desktop')).rejects.toThrow('unavailable for this file');
    await expect(openWithApp(file, 7)).rejects.toThrow('Invalid application');
    // The first path is relative and the second is a folder.
    for (const path of ['package.json', home])
      await expect(listAppsForFile(path)).rejects.toThrow('local file is required');
  },
);

it('keeps one copy of each macOS application, the default first', async () => {
  // The copy in /Applications wins over the one in Downloads, an empty name falls back to the
  // bundle's, and the relative path is dropped. Zine leads as the default, although its name sorts
  // last.
  const output = JSON.stringify([
    { id: '/Users/me/Downloads/Pad.app', name: 'pad' },
    { id: '/Applications/Pad.app', name: ' Pad ' },
    { id: '/Applications/Brush.APP', name: '' },
    { id: '/opt/Zine.app', name: 'Zine', isDefault: true },
    { id: 'Relative.app', name: 'Relative' },
  ]);
  expect((await macApps.list('/a.txt', async () => output)).map(({ id, name }) => [id, name])).toEqual([
    ['/opt/Zine.app', 'Zine'],
    ['/Applications/Brush.APP', 'Brush'],
    ['/Applications/Pad.app', 'Pad'],
  ]);
});

// Both calls are collected: the launch call directly, the list call through the fake readOutput.
it('keeps file names out of the PowerShell command line, and reads a single object as a list', async () => {
  const path = 'C:\\a; calc.txt';
  const calls = [windowsApps.launchCall('C:\\pad.exe', path)];
  const apps = await windowsApps.list(path, async (call) => {
    calls.push(call);
    return '{"id":"C:\\\\pad.exe","name":"pad","isDefault":true}\r\n';
  });
  expect(apps).toEqual([{ id: 'C:\\pad.exe', name: 'pad', isDefault: true }]);
  for (const call of calls) {
    expect(call.arguments.join(' ')).not.toMatch(/calc|pad\.exe/);
    expect(call.variables?.VELMOR_OPEN_FILE).toBe(path);
  }
});
