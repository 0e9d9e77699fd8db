/*
 * Follows a provider setting from the settings window or a direct request to the program through
 * to the model request that results. userInSettings supplies the signed-in user with locators and
 * helpers, and ownEndpoint supplies scripted servers whose recorded calls show which address and
 * key were used. Key changes made in the settings run inside restarting, so that the next prompt
 * meets the new agent server and not the old one.
 */
import type { EndpointConfig } from '@velmor/shared/actions/work';
import { describe, expect, it, onTestFinished } from 'vitest';
import { startScriptedProvider } from '../../platform/agent-server/testing/scripted-provider.ts';
import { until } from '../../shared/testing/until.ts';
import { ConversationView } from '../session/testing/conversation-view.ts';
import { PHONE } from '../testing/running-program.ts';
import { SettingsWindow } from '../testing/settings-window.ts';
import { userAtWork } from '../testing/work-window.ts';
import { recordingBrowser } from './testing/recording-browser.ts';

const API_TAB = 'API开发平台';

/**
 * The options go unchanged to userAtWork. The locators are evaluated only when used, so the
 * settings need not be open yet.
 */
async function userInSettings(...options: Parameters<typeof userAtWork>) {
  const user = await userAtWork(...options);
  const { page, program, home } = user;
  const settings = new SettingsWindow(page);
  const view = new ConversationView(page);
  const picker = page.getByRole('dialog', { name: '选择模型' });
  return {
    ...user,
    settings,
    view,
    picker,
    row: (provider: string) => settings.panel.getByRole('region', { name: provider }),
    // The fallback is falsy, so until(..., selectedName) keeps polling until a model is selected.
    selectedName: async () => (await program.request('work:getSelectedModel')).data?.model?.displayName ?? '',
    confirmDeletion: () => settings.confirmation.getByRole('button', { name: '删除', exact: true }).click(),
    /** The agent gets a changed key through a restart. */
    async restarting(change: () => Promise<unknown>) {
      // Must be read before the change. If the record goes from A to undefined to B, only B ends
      // the wait; read too late, B itself would count as the old server and the wait would not
      // end.
      const before = home.recordedServer();
      await change();
      await until('a new agent server', () => ![before, undefined].includes(home.recordedServer()));
      await user.agent.ensureStarted();
    },
  };
}

async function ownEndpoint(...replies: string[]) {
  const endpoint = await startScriptedProvider(...replies);
  // Registers the cleanup with the running test, so it also happens after a failure, and
  // ownEndpoint can only be called inside a test.
  onTestFinished(() => endpoint.close());
  return endpoint;
}

describe('the providers in the settings', () => {
  it('saves a key, gets an answer with it, and deletes it', async () => {
    const key = 'sk-typed-0123456789wxyz';
    // The replies are used in order, so calls[0] belongs to the prompt with the key and calls[1]
    // to the one after its deletion.
    const endpoint = await ownEndpoint('With the key.', 'Without it.');
    const { home, page, program, settings, view, row, restarting, confirmDeletion } = await userInSettings();
    const config = { baseUrl: endpoint.url, enabled: true, models: ['mine'] };
    await program.request('work:setOpenAICompatibleConfig', { config });
    await settings.open(API_TAB);
    const own = row('OpenAI Compatible');
    await own.getByRole('combobox', { name: '选择模型' }).waitFor();
    // The configuration was stored without a key, so the row offers its models but shows neither
    // the configured label nor a masked key.
    expect(await own.innerText()).not.toMatch(/已配置|\*|\.\.\./);

    await own.getByRole('button', { name: '配置' }).click();
    const dialog = page.getByRole('dialog', { name: '配置 OpenAI Compatible' });
    // Typing without a click relies on the dialog focusing its field. The two blanks stay in front
    // of the key typed later, so the masked form and the header below also show that they are
    // trimmed.
    await page.keyboard.type('  ');
    await page.keyboard.press('Enter');
    expect(await dialog.getByRole('button', { name: '保存' }).isDisabled()).toBe(true);
    await page.keyboard.type(key);
    await restarting(() => page.keyboard.press('Enter'));
    await own.getByText('sk-t...wxyz').waitFor();
    // The provider in use has to be the first region, not merely carry the label.
    await settings.panel
      .getByRole('region')
      .first()
      .filter({ hasText: /OpenAI Compatible.*使用中/ })
      .waitFor();
    await settings.close();
    await view.button('mine').waitFor();
    await view.start('Hello');
    await view.says('With the key.');
    await view.idle();
    // Searching the serialised headers avoids depending on how the header name is written.
    expect(JSON.stringify(endpoint.calls[0]?.headers)).toContain(`Bearer ${key}`);
    expect(home.filesHolding(key)).toEqual([]);

    await settings.open(API_TAB);
    await own.getByRole('button', { name: '删除' }).click();
    // Only the key goes: the address and the model stay, so "mine" can be chosen again and answers
    // without a key.
    await restarting(confirmDeletion);
    await own.getByRole('button', { name: '配置' }).waitFor();
    await settings.choose('选择模型', 'mine', own);
    await own.getByText('使用中').waitFor();
    await settings.close();
    await view.send('Again');
    await view.says('Without it.');
    expect(JSON.stringify(endpoint.calls[1]?.headers)).not.toContain(key);
  });

  it("updates picker and agent when the user's own endpoint is stored, changed and switched off", async () => {
    const [first, second] = [await ownEndpoint('From the first.'), await ownEndpoint('From the second.')];
    const { cloud, program, view, picker, selectedName } = await userInSettings();
    // Stores directly through the program, so the open window has to notice a change that it did
    // not make itself.
    const store = (config: EndpointConfig) => program.request('work:setOllamaConfig', { config });
    const routerModel = await until('a model of the router', selectedName);
    const pick = async (shown: string, id: string) => {
      await view.button(shown).click();
      await picker.getByRole('button', { name: id }).click();
    };

    await store({ enabled: true, baseUrl: first.url, models: ['small'] });
    await pick(routerModel, 'ollama/small');
    await view.start('One');
    await view.says('From the first.');
    await view.idle();

    await store({ enabled: true, baseUrl: second.url, models: ['large'] });
    // Replacing "small" by "large" removes the selected model. The pick starts from the router's
    // model again, which proves the fallback before the new choice.
    await pick(routerModel, 'ollama/large');
    await view.send('Two');
    await view.says('From the second.');
    await view.idle();
    // One call each: the second prompt did not go to the old address.
    expect([first.calls.length, second.calls.length]).toEqual([1, 1]);

    // Only enabled differs from the last configuration, so the switch alone must take the models
    // away.
    await store({ enabled: false, baseUrl: second.url, models: ['large'] });
    await view.button(routerModel).waitFor();
    await cloud.control('POST', 'replies', { text: 'From the router.' });
    await view.send('Three');
    await view.says('From the router.');
    await view.button(routerModel).click();
    // Wait for a region that must be there first, because count() does not wait and would also
    // give 0 for a picker still being filled.
    await picker.getByRole('region', { name: 'Plexa' }).waitFor();
    expect(await picker.getByRole('region', { name: 'Ollama' }).count()).toBe(0);
  });

  it('leads from a model without a key to the settings, where a new key makes answers possible again', async () => {
    const user = await userInSettings();
    const { cloud, page, settings, view, picker, row, restarting, confirmDeletion } = user;
    await until('a model of the router', user.selectedName);
    await settings.open(API_TAB);
    await row('Plexa').getByRole('button', { name: '删除', exact: true }).click();
    await restarting(confirmDeletion);
    await row('Plexa').getByRole('button', { name: '配置' }).waitFor();
    // Leaves the API tab, so that finding it open later proves that the picker led there.
    await settings.show('系统设置');
    await settings.close();

    await view.main.getByRole('button', { name: /模型/ }).first().click();
    await picker.getByRole('button', { name: 'plexa-cn/' }).first().click();
    await settings.isOn(API_TAB);
    await row('Plexa').getByRole('button', { name: '创建 API key' }).click();
    const dialog = page.getByRole('dialog', { name: '创建 API key' });
    await page.keyboard.type('laptop');
    await page.keyboard.press('Enter');
    // Read before saving, as the later checks need the full text: on the page it must vanish with
    // the dialog, and in the list only its first and last four characters remain.
    const key = await dialog.locator('code').innerText();
    await restarting(() => dialog.getByRole('button', { name: '保存为配置' }).click());
    await row('Plexa').getByText('已配置').waitFor();
    // The key is shown only once, so the reload behind the dialog must not close it.
    expect(await dialog.locator('code').innerText()).toBe(key);
    await page.keyboard.press('Escape');
    await dialog.waitFor({ state: 'detached' });
    expect(await page.content()).not.toContain(key);
    await settings.close();
    await cloud.control('POST', 'replies', { text: 'Back again.' });
    await view.start('Hello');
    await view.says('Back again.');

    await page.evaluate('location.hash = "/open"');
    await page.getByText(`${key.slice(0, 4)}...${key.slice(-4)}`).waitFor();
    const listed = page.getByRole('row', { name: 'laptop' });
    await listed.getByRole('button').click();
    await confirmDeletion();
    await listed.waitFor({ state: 'detached' });
    await page.getByRole('button', { name: '返回' }).click();
    await view.editor.waitFor();
  });

  it('opens the credits page, signed in, for an empty balance', async () => {
    const browser = recordingBrowser();
    const { cloud, page, settings, view, picker, selectedName } = await userInSettings(browser.options);
    const model = await until('a model of the router', selectedName);
    await view.button(model).waitFor();
    await cloud.control('POST', 'balance', { phone: PHONE, balance: 0 });
    await view.start('Hello');
    await view.says('API 余额不足，请先充值');
    await view.button(model).click();
    await picker.getByRole('button', { name: '管理' }).click();
    await settings.isOn(API_TAB);
    await settings.panel.getByRole('button', { name: '立即充值' }).click();
    // The query stands behind the "#", where URL.search would not find it, so the address is split
    // by hand.
    const [site, query] = (await browser.opened()).split('?');
    expect(site).toBe(`${cloud.origin}/#/sso`);
    expect(query).toMatch(new RegExp(`^token=[^&]+&name=${encodeURIComponent('用户8000')}&redirect=/credits$`));
    await settings.close();

    await cloud.control('POST', 'balance', { phone: PHONE, balance: 12.341 });
    // With the token request failing, the button must still open the site, only without the
    // sign-in part.
    await cloud.control('POST', 'fault', { path: '/api/v1/account/plexa/sso-token', status: 500 });
    await settings.entry.click();
    const popover = page.getByRole('dialog', { name: '用户8000' });
    // 12.341 is shown rounded up to the next hundredth; rounding to the nearest would give 12.34.
    await popover.getByText('12.35').waitFor();
    await popover.getByRole('button', { name: '立即充值' }).click();
    expect((await browser.opened()).replace(/\/$/, '')).toBe(cloud.origin);
    await popover.waitFor({ state: 'hidden' });
  });
});
