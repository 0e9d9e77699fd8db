import type { Locator, Page } from 'playwright-core';

/** Drives the side panel in Chinese. */
export class PanelView {
  readonly region: Locator;
  readonly floating: Locator;
  readonly address: Locator;
  /** The view of the visible tab. */
  readonly tabView: Locator;

  constructor(private readonly page: Page) {
    this.region = page.getByRole('region', { name: '侧边面板' });
    this.floating = page.getByRole('region', { name: '浏览器', exact: true });
    this.address = this.region.getByRole('textbox', { name: '搜索或输入网址' });
    this.tabView = page.locator('page-view:visible');
  }

  button(name: string): Locator {
    return this.region.getByRole('button', { name, exact: true });
  }

  file(name: string): Locator {
    return this.region.getByRole('treeitem', { name, exact: true });
  }

  /** Waits until the page with this title is shown. */
  shows(title: string): Promise<void> {
    return this.region.locator('[aria-current="page"]').getByText(title, { exact: true }).waitFor();
  }

  pageTitles(): Promise<string[]> {
    return this.region.getByRole('navigation').locator('button:has(span)').allInnerTexts();
  }

  async open(): Promise<void> {
    await this.page.getByRole('button', { name: '打开文件面板' }).click();
    await this.region.waitFor();
  }

  /** Chooses an item of the "+" menu. */
  async add(item: string): Promise<void> {
    await this.button('打开页面').click();
    await this.page.getByRole('menuitem', { name: item, exact: true }).click();
  }

  /** Opens the panel with a browser tab for this address, and waits for its page. */
  async browse(url: string, title: string): Promise<void> {
    await this.open();
    await this.add('浏览器');
    await this.address.fill(url);
    await this.address.press('Enter');
    await this.shows(title);
  }
}
