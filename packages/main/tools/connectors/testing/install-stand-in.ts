import { copyFileSync, mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';

/** Puts the stand-in where npm would put the Feishu CLI. Gives the folder of its script. */
export function installFeishuStandIn(installFolder: string, version = '0.5.1'): string {
  const name = '@larksuiteoapi/lark-mcp';
  const scripts = join(installFolder, 'node_modules', name, 'dist');
  mkdirSync(scripts, { recursive: true });
  writeFileSync(join(scripts, '..', 'package.json'), JSON.stringify({ name, version, type: 'module' }));
  copyFileSync(new URL('feishu-stand-in.mjs', import.meta.url), join(scripts, 'cli.js'));
  return scripts;
}
