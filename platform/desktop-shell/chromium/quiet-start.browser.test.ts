/*
 * Starts the shell with its browsers pointed at a local proxy that notes down what it is asked
 * for, loads one page in a view, and expects that page's address to be the sole entry.
 */
import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { expect, onTestFinished, test, vi } from 'vitest';
import { TestShell } from '../testing/test-shell.ts';

test('neither browser contacts an outside host on its own', async () => {
  const contacted: string[] = [];
  const proxy = createServer(({ url = '' }, response) => {
    contacted.push(url);
    // The page names an empty `data:` icon. Without it, the browser would ask for `/favicon.ico`,
    // a second entry in `contacted`.
    response.writeHead(200, { 'Content-Type': 'text/html' }).end('<link rel="icon" href="data:,">');
  });
  proxy.on('connect', ({ url = '' }, socket) => {
    contacted.push(url);
    socket.destroy();
  });
  await once(proxy.listen(0, '127.0.0.1'), 'listening');
  const { port } = proxy.address() as AddressInfo;
  vi.stubEnv('VELMOR_CHROMIUM_FLAGS', `${process.env.VELMOR_CHROMIUM_FLAGS ?? ''} --proxy-server=127.0.0.1:${port}`);
  const running = await TestShell.start('desktop');
  onTestFinished(async () => {
    await running.stop();
    proxy.close();
  });

  await running.open();
  await running.shell.views.create({ partition: 'tabs' }).loadUrl('http://asked-for.test/');
  expect(contacted).toEqual(['http://asked-for.test/']);
});
