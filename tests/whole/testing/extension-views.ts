import type { RequestListener } from 'node:http';
import { join } from 'node:path';
import { writeFiles } from '../../../packages/main/agent-config/testing/test-host.ts';
import { installFeishuStandIn } from '../../../packages/main/tools/connectors/testing/install-stand-in.ts';
import { startLocalSite } from '../../browser/testing/local-site.ts';
import { giveHubKey, HUB_API } from '../../extensions/testing/market-user.ts';
import { agentConfigDir } from '../../extensions/testing/mcp-tab.ts';
import type { Stage } from './stage.ts';
import type { View } from './view.ts';

type Tab = 'mcp' | 'skills' | 'agents';

async function openTab(stage: Stage, tab: Tab): Promise<void> {
  // The key is given before the event, so that it is there when the tab asks the hub for its
  // lists.
  await giveHubKey(stage.home, stage.cloud);
  await stage.page.evaluate(
    `dispatchEvent(new CustomEvent('halden:openExtensions', { detail: { subTab: '${tab}' } }))`,
  );
  // `first()` is looked up anew on each try, so this ends when no busy mark is left. It also ends
  // at once if none has appeared yet, which is why the views then wait for something of their own.
  await stage.page.locator('[aria-busy="true"], .animate-spin').first().waitFor({ state: 'detached' });
}

/** Makes the hub refuse its lists until the view is left. */
async function breakHub({ cloud, afterwards }: Stage, path: string): Promise<void> {
  // Registered before the fault is set, so the clean-up is known even if the next call throws.
  // Callers break the hub before `openTab`, or the tab could load its list first.
  afterwards(() => cloud.control('DELETE', 'fault'));
  await cloud.control('POST', 'fault', { path: HUB_API + path, status: 500, times: 20 });
}

/** Servers in every state that an installed one can have. */
async function openFullMcpTab(stage: Stage): Promise<void> {
  const { home, program, projects } = stage;
  // Falls back to an empty path when the stage has no project.
  const workspacePath = projects[0]?.path ?? '';
  const install = (name: string, config: object) =>
    program.request('mcp:installGlobal', { name, config, workspacePath } as never);
  await install('team-calendar', { type: 'remote', url: 'http://127.0.0.1:9/mcp', enabled: true });
  // `true` exits at once without a word, so this enabled server never answers. Its
  // `{env:FINANCE_KEY}` placeholder is what the credentials view later asks for, under the label
  // `FINANCE_KEY`.
  await install('finance-db', {
    type: 'local',
    command: ['true'],
    enabled: true,
    environment: { FINANCE_KEY: '{env:FINANCE_KEY}' },
  });
  await install('legacy-search', { type: 'local', command: ['true'], enabled: false });
  // This entry goes straight into a file instead of through `mcp:installGlobal`, because it is a
  // broken one: `timeout` is a word where a number belongs, as its `_error` says.
  // `extensions-mcp-pending` opens the list it belongs to.
  writeFiles(agentConfigDir(home), {
    'zarn-pending-mcp.json': {
      'old-tools': { type: 'local', command: ['true'], timeout: 'soon', _error: 'Expected a number' },
    },
  });
  await openTab(stage, 'mcp');
  // The bracket keeps other buttons out that merely start with the same word: with the text
  // `More`, the pattern takes `More (3)` but not `More options`. The backslash is doubled because
  // the pattern is built from a string.
  await stage.page.getByRole('button', { name: new RegExp(`^${stage.text('common.more')} \\(`) }).click();
  await stage.page.getByText('legacy-search').waitFor();
}

/** Clicks "Authorize" for a remote MCP server that gives this answer. */
async function signInToMcpServer(stage: Stage, answer: RequestListener): Promise<void> {
  // The answer decides where the sign-in ends: silence keeps the dialog waiting, and a status of
  // 500 makes it offer another try. Both the site and the installed server are registered for
  // removal as soon as they exist.
  const { program, afterwards } = stage;
  const site = await startLocalSite({ '/mcp': answer });
  afterwards(site.close);
  const name = 'travel-desk';
  const config = { type: 'remote', url: `${site.origin}/mcp`, enabled: true, oauth: true };
  await program.request('mcp:installGlobal', { name, config } as never);
  afterwards(() => program.request('mcp:removeGlobal', { name }));
  await openTab(stage, 'mcp');
  await stage.page.getByRole('button', { name: new RegExp(`^${stage.text('common.more')} \\(`) }).click();
  // Looks for the button inside the list item of this server, since other servers in the list may
  // offer the same one.
  await stage.button('halden.mcp.authorize', stage.page.getByRole('listitem').filter({ hasText: name })).click();
}

/**
 * Takes the last dialog in the document, so a dialog that opens on top of another is the one
 * meant.
 */
const dialogOf = ({ page }: Stage) => page.getByRole('dialog').last();

/** The extensions page with its three tabs and their dialogs. */
export const extensionViews: View[] = [
  {
    name: 'extensions-mcp',
    user: 'at work',
    chineseFile: true,
    async open(stage) {
      await openTab(stage, 'mcp');
      // The name may stand there in either language or several times. `first()` keeps Playwright
      // from refusing a locator that matches more than one element.
      await stage.page.getByText('Feishu').or(stage.page.getByText('飞书')).first().waitFor();
    },
  },
  {
    name: 'extensions-mcp-full',
    user: 'at work',
    chineseFile: true,
    open: openFullMcpTab,
  },
  {
    name: 'extensions-mcp-failed',
    user: 'at work',
    async open(stage) {
      // The fault must stand before the tab opens, because the alert comes from the first load of
      // the list.
      await breakHub(stage, '/mcps');
      await openTab(stage, 'mcp');
      await stage.page.getByRole('main').getByRole('alert').waitFor();
    },
  },
  {
    name: 'extensions-mcp-pending',
    user: 'at work',
    chineseFile: true,
    async open(stage) {
      await openFullMcpTab(stage);
      await stage.page.getByRole('button', { name: new RegExp(`^${stage.text('halden.mcp.pending')}`) }).click();
    },
  },
  {
    name: 'extensions-mcp-add',
    user: 'at work',
    chineseFile: true,
    async open(stage) {
      await openTab(stage, 'mcp');
      await stage.button('halden.mcp.add').click();
      await dialogOf(stage).waitFor();
    },
  },
  {
    name: 'extensions-mcp-install',
    user: 'at work',
    chineseFile: true,
    async open(stage) {
      await openTab(stage, 'mcp');
      // Either form of the button will do, the bare word or the word followed by a name. The first
      // one on the page is clicked.
      await stage
        .button('common.install')
        .or(stage.page.getByRole('button', { name: /^(安装|Install) / }))
        .first()
        .click();
      await dialogOf(stage).waitFor();
    },
  },
  {
    name: 'extensions-mcp-credentials',
    user: 'at work',
    chineseFile: true,
    async open(stage) {
      await openFullMcpTab(stage);
      await stage.button('halden.mcp.configureCredentials').click();
      await dialogOf(stage).getByLabel('FINANCE_KEY').waitFor();
    },
  },
  {
    name: 'extensions-mcp-sign-in',
    user: 'at work',
    chineseFile: true,
    async open(stage) {
      // Without an answer the dialog stays as it is while the user is in the browser.
      await signInToMcpServer(stage, () => {});
      await stage.button('halden.mcp.auth.cancel', dialogOf(stage)).waitFor();
    },
  },
  {
    name: 'extensions-mcp-sign-in-failed',
    user: 'at work',
    chineseFile: true,
    async open(stage) {
      await signInToMcpServer(stage, (_, response) => response.writeHead(500).end());
      await stage.button('common.retry', dialogOf(stage)).waitFor();
    },
  },
  {
    name: 'extensions-mcp-feishu',
    user: 'at work',
    chineseFile: true,
    async open(stage) {
      installFeishuStandIn(join(agentConfigDir(stage.home), 'mcp-cli', 'feishu-lark-cli'));
      stage.afterwards(() => stage.program.request('mcp:removeGlobal', { name: 'feishu-lark-cli' }));
      await openTab(stage, 'mcp');
      await stage.page.getByRole('button', { name: /^(安装|Install) 飞书/ }).click();
      await stage.button('halden.mcp.market.installToApp', dialogOf(stage)).click();
      await dialogOf(stage).getByLabel('App ID').waitFor();
    },
  },
  {
    name: 'extensions-skills',
    user: 'at work',
    chineseFile: true,
    async open(stage) {
      await openTab(stage, 'skills');
      await stage.button('halden.skills.download').waitFor();
    },
  },
  {
    name: 'extensions-skills-installed',
    user: 'at work',
    chineseFile: true,
    async open(stage) {
      const skills = join(stage.home.userData, 'velmor-data/velmor-dev-data/home/.zarn/skills');
      for (const [name, text] of [
        ['weekly-notes', stage.say('整理每周要点', 'Collects the notes of the week')],
        ['contract-check', stage.say('检查合同里的付款条款', 'Checks the terms of payment in a contract')],
      ]) {
        // The front matter carries the name and the description. The first round writes
        // `weekly-notes/SKILL.md`, and both files exist before the tab reads the folder.
        writeFiles(skills, { [`${name}/SKILL.md`]: `---\nname: ${name}\ndescription: ${text}\n---\n` });
      }
      await openTab(stage, 'skills');
      await stage.page.getByText('GLOBAL').first().waitFor();
    },
  },
  {
    name: 'extensions-skills-failed',
    user: 'at work',
    async open(stage) {
      await breakHub(stage, '/skills');
      await openTab(stage, 'skills');
      await stage.button('common.retry').waitFor();
    },
  },
  {
    name: 'extensions-skills-add',
    user: 'at work',
    chineseFile: true,
    async open(stage) {
      await openTab(stage, 'skills');
      await stage.button('halden.skills.add').click();
      await stage.page.getByRole('menu').waitFor();
    },
  },
  {
    name: 'extensions-skills-detail',
    user: 'at work',
    chineseFile: true,
    async open(stage) {
      await openTab(stage, 'skills');
      // The pattern minds upper and lower case, so `Weekly` does not match the installed skill
      // `weekly-notes` from the view above.
      await stage.page
        .getByRole('listitem')
        .getByRole('button', { name: /周报|Weekly/ })
        .first()
        .click();
      // Waits for the version and not just for the dialog, which may open before its content is
      // there.
      await dialogOf(stage).getByText('1.0.0').first().waitFor();
    },
  },
  {
    name: 'extensions-teams',
    user: 'at work',
    chineseFile: true,
    async open(stage) {
      await openTab(stage, 'agents');
      await stage.button('halden.agentTeams.summon').waitFor();
    },
  },
  {
    name: 'extensions-teams-failed',
    user: 'at work',
    async open(stage) {
      await breakHub(stage, '/agents');
      await openTab(stage, 'agents');
      await stage.page.getByRole('main').getByRole('alert').waitFor();
    },
  },
  {
    name: 'extensions-teams-nothing',
    user: 'at work',
    async open(stage) {
      await openTab(stage, 'agents');
      // A word that no team is expected to contain, so the list gives way to the message for no
      // results.
      await stage.page.getByRole('textbox', { name: stage.text('halden.agentTeams.search') }).fill('qwertz');
      await stage.page.getByText(stage.text('halden.agentTeams.noResults')).waitFor();
    },
  },
];
