import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { until } from '../../../shared/testing/until.ts';
import { newUser } from '../../testing/new-user.ts';
import type { ProgramOptions } from '../../testing/running-program.ts';

/** The real preview window, which shows one file after another. It starts with a file that needs no reader. */
export async function previewWindow(options?: Partial<ProgramOptions>) {
  const { home, start } = await newUser();
  const { program } = await start(options);
  const folder = home.makeFolder('files');
  await program.request('filePreview:open', { url: 'file:///first.dwg', name: 'first.dwg' });
  const context = program.page.context();
  const page = await until('the preview window', () => context.pages().find((each) => each.url().includes('first')));
  await page.getByText('暂不支持预览此类文件').waitFor();

  /** @param content Null if the file should not be written. */
  async function show(name: string, content: string | Uint8Array | null): Promise<void> {
    const path = join(folder, name);
    if (content !== null) writeFileSync(path, content);
    const url = encodeURIComponent(pathToFileURL(path).href);
    const hash = `#/file-preview?${new URLSearchParams({ url, name: encodeURIComponent(name) })}`;
    await page.evaluate(`location.hash = ${JSON.stringify(hash)}`);
    await page.waitForFunction(`document.querySelector('section')?.ariaLabel === ${JSON.stringify(name)}`);
  }
  return { program, page, folder, show, frame: page.frameLocator('section iframe') };
}
