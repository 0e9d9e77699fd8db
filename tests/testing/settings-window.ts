import type { Locator, Page } from 'playwright-core';

/** Drives the two settings dialogs, in either language. */
export class SettingsWindow {
  readonly dialog: Locator;
  readonly panel: Locator;
  /** The account entry at the foot of the sidebar. */
  readonly entry: Locator;
  /** The option list of the open select. */
  readonly options: Locator;
  /** The question before a deletion. Until it opens, the last dialog is the settings dialog itself. */
  readonly confirmation: Locator;

  constructor(private readonly page: Page) {
    this.dialog = page.getByRole('dialog', { name: /^(设置|Settings)$/ });
    this.panel = this.dialog.getByRole('tabpanel');
    this.options = page.locator('.ant-select-dropdown:visible');
    this.confirmation = page.locator('.ant-modal-confirm');
    this.entry = page.getByRole('complementary').first().locator('button[aria-haspopup="dialog"]').last();
  }

  /** Opens the account settings through the sidebar's entry. */
  async open(tab: string): Promise<void> {
    await this.entry.click();
    await this.page
      .getByRole('dialog')
      .getByRole('button', { name: /^(设置|Settings)$/ })
      .click();
    await this.show(tab);
  }

  show(tab: string): Promise<void> {
    return this.dialog.getByRole('tab', { name: tab, exact: true }).click();
  }

  isOn(tab: string): Promise<void> {
    return this.dialog.getByRole('tab', { name: tab, exact: true, selected: true }).waitFor();
  }

  async close(): Promise<void> {
    await this.dialog.getByRole('button', { name: /^(关闭|Close)$/ }).click();
    await this.dialog.waitFor({ state: 'detached' });
  }

  async choose(select: string | RegExp, option: string, within = this.panel): Promise<void> {
    await within.getByRole('combobox', { name: select }).click();
    await this.options.getByTitle(option, { exact: true }).click();
    await this.options.waitFor({ state: 'detached' });
  }
}
