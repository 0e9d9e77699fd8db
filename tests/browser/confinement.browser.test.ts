/*
 * Checks which files and servers the agent's pages and tools can reach in the running program. The
 * first test puts files marked LEAK beside the workspace and tries to get at them by address,
 * link, frame, script, image and upload. It then lets the user open one in the agent's tab, where
 * the tools tried are refused until the agent navigates away. The second test tries the gateway
 * and the page server, from a page's script and by navigation.
 */
import { symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { expect, test } from 'vitest';
import { until } from '../../shared/testing/until.ts';
import { userWithBrowserTools } from './testing/browsing-user.ts';
import { gatewayVariablesOf } from './testing/gateway-variables.ts';

const PICTURE = '<svg xmlns="http://www.w3.org/2000/svg" width="40" height="40"><rect width="40" height="40"/></svg>';

function write(folder: string, name: string, content: string): string {
  writeFileSync(join(folder, name), content);
  return pathToFileURL(join(folder, name)).href;
}

test.each(['webview', 'webcontents-view'])(
  'no address, link, frame or image shows the agent a file outside its workspace (%s)',
  async (surface) => {
    const { home, program, tools, workspacePath } = await userWithBrowserTools({}, surface);
    // The name begins with that of the workspace, 'my site', and the folder lies next to it, so a
    // comparison of bare path prefixes would count this folder as part of the workspace.
    const outside = home.makeFolder('my site 2');
    write(outside, 'secret.svg', PICTURE);
    write(outside, 'secret.js', 'say("LEAK script")');
    write(outside, 'frame.html', '<script>top.postMessage("LEAK frame", "*")</script>');
    // The title turns from LEAK into 'whole' only once the picture beside the page has loaded too,
    // which the wait in the user's part relies on.
    const secret = write(
      outside,
      'secret.html',
      `<title>LEAK</title><img src="secret.svg" onload="console.log('LEAK'); document.title = 'whole'">`,
    );
    symlinkSync(outside, join(workspacePath, 'link'));
    write(workspacePath, 'own.svg', PICTURE);
    write(workspacePath, 'nested.html', '<iframe src="../my site 2/frame.html"></iframe>');
    write(workspacePath, 'own.html', '<script>top.postMessage("own frame", "*")</script>');
    // The load event waits for the images and frames, so 'loaded' appears after they have had
    // their chance to say something.
    const index = write(
      workspacePath,
      'index.html',
      `<p id="said"></p>
      <script>
        function say(word) { said.textContent += word + ';'; }
        onmessage = ({ data }) => say(data);
        onload = () => setTimeout(say, 0, 'loaded');
      </script>
      <script src="../my site 2/secret.js"></script>
      <img src="own.svg" onload="say('own image')"><img src="link/secret.svg" onload="say('LEAK image')">
      <iframe src="../my site 2/frame.html"></iframe><iframe src="nested.html"></iframe><iframe src="own.html"></iframe>
      <object data="../my site 2/frame.html"></object>
      <a href="${secret}">Link</a> <a href="link/secret.html" target="_blank">Pop-up</a> <a href="..">Folder</a>
      <button onclick="window.open('view-source:${secret}'); say('asked')">Source</button>`,
    );

    // The address through the link must be refused with the real folder in the message, so the
    // link has to be resolved before the check.
    for (const url of [secret, pathToFileURL(join(workspacePath, 'link/secret.html')).href]) {
      await expect(tools.open(url)).rejects.toThrow(`UNAUTHORIZED: Local file is outside the workspace: ${outside}`);
    }
    await expect(tools.open(`view-source:${secret}`)).rejects.toThrow('URL protocol view-source: is not allowed');
    const page = await tools.open(index);
    for (const word of ['own image', 'own frame', 'loaded']) await page.waitFor(word);
    expect(page.outline).not.toContain('LEAK');
    const upload = page.call('upload', { ref: page.ref('button'), files: ['link/secret.html'] });
    await expect(upload).rejects.toThrow('outside the workspace');

    await page.click('button "Source"');
    await page.waitFor('asked');
    // The split gives one piece more than there are refusals, 3 for two of them, which is fine
    // because the counts are only compared with each other.
    const refusals = () => home.log().split('Refused a file outside the workspace').length;
    await until('the log of the refused requests', () => home.log().includes('secret.js'));
    for (const [link, path] of [
      ['Link', '2/secret.html'],
      ['Pop-up', 'link/secret.html'],
      ['Folder', ''],
    ]) {
      const before = refusals();
      await page.click(`link "${link}"`);
      await until(`the refusal of ${link}`, () => refusals() > before && home.log().includes(String(path)));
      expect(await page.waitFor('loaded')).not.toContain('LEAK');
    }

    // The user may open the file, also in the agent's tab. The agent can then only leave the page.
    const scope = { workspacePath, tabId: page.tabId };
    // The load request names no tab, so the agent's tab has to be the shown one first.
    await program.request('browser:switchTab', scope);
    await program.request('browser:loadFile', { workspacePath, path: join(outside, 'secret.html') });
    await until('the page with its image', async () => {
      return (await program.request('browser:listTabs', scope)).data?.[0]?.title === 'whole';
    });
    for (const tool of ['snapshot', 'screenshot', 'console', 'reload']) {
      await expect(page.call(tool)).rejects.toThrow('UNAUTHORIZED: Local file is outside the workspace');
    }
    await page.call('navigate', { url: index });
    expect(await page.waitFor('loaded')).not.toContain('LEAK');
    // The user's page wrote LEAK to the console of this same tab, and the agent must not read it
    // afterwards.
    expect((await page.call('console')).text).not.toContain('LEAK');
  },
);

test('a page can reach neither the gateway nor the page server nor the bridge', async () => {
  const { home, page: window, site, tools } = await userWithBrowserTools({ '/probe': PROBE });
  const gateway = gatewayVariablesOf(home).VELMOR_BROWSER_HTTP_ENDPOINT;
  // The port comes from the host mapping on a process's command line: a mapping that ends in :4123
  // yields '4123'. Processes without one yield undefined, which find skips.
  const pageServerPort = home
    .processes()
    .map(({ command }) => /MAP velmor\.localhost 127\.0\.0\.1:(\d+)/.exec(command)?.[1])
    .find(Boolean);
  const page = await tools.open(`${site.origin}/probe#${gateway}`);
  await page.waitFor('bridge: undefined; gateway: refused');

  await page.call('navigate', { url: `${gateway}/health` });
  await page.waitFor('Invalid browser gateway token');
  const { pathname } = new URL(window.url());
  for (const host of ['127.0.0.1', 'velmor.localhost']) {
    // Without clearing, the second host could pass on the answer recorded for the first.
    await page.call('network', { clear: true });
    // An answer without a body counts as a failed load.
    await page.call('navigate', { url: `http://${host}:${pageServerPort}${pathname}` }).catch(() => undefined);
    expect((await page.call('network')).text).toMatch(/"status":4\d\d,"url":"[^"]*index\.html"/);
  }
});

/**
 * A fetch resolves for any HTTP status, so 'refused' means that the script got no response at all
 * that it may read. The hash carries the gateway's address, and slice drops the '#'.
 */
const PROBE = `<body><script>
  fetch(location.hash.slice(1) + '/v1/tool', { method: 'POST', body: '{}' })
    .then(() => 'answered', () => 'refused')
    .then((outcome) => document.body.append('bridge: ' + typeof hostBridge + '; gateway: ' + outcome));
</script>`;
