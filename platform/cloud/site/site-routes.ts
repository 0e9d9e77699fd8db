import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { Hono } from 'hono';
import type { Accounts } from '../accounts/accounts.ts';
import type { SignedTokens } from '../accounts/signed-tokens.ts';
import { balancePage, codesPage, homePage, privacyPage, termsPage } from './site-pages.ts';

/** Address, file and type of everything that is served as it lies. */
const FILES = [
  ['/site/style.css', 'style.css', 'text/css; charset=utf-8'],
  ['/site/page.js', 'page.js', 'text/javascript; charset=utf-8'],
  ['/site/mark.svg', 'mark.svg', 'image/svg+xml'],
  ['/script.js', 'tracker.js', 'text/javascript; charset=utf-8'],
  // The program deletes from workspace configurations every key that this does not name.
  ['/schema/zarn.schema.json', 'zarn.schema.json', 'application/json'],
] as const;

interface SiteNeeds {
  accounts: Accounts;
  tokens: SignedTokens;
  /** The folder of the files above. */
  files: string;
  modelServerUrl: string | undefined;
  /** Whether the pages show the valid sign-in codes. */
  listsCodes: boolean;
}

/** The pages for a browser, and small routes that belong to no service. */
export function siteRoutes({ accounts, tokens, files, modelServerUrl, listsCodes }: SiteNeeds): Hono {
  const routes = new Hono();

  routes.get('/health', (c) => c.json({ ok: true }));

  routes.get('/', (c) => homePage(c, listsCodes ? accounts.validCodes() : null, modelServerUrl));
  if (listsCodes) routes.get('/sms', (c) => codesPage(c, accounts.validCodes()));
  routes.get('/legal/terms', termsPage);
  routes.get('/legal/privacy', privacyPage);
  routes.get('/credits', async (c) => {
    const phone = await tokens.holderOf('balance page', c.req.query('token'));
    return balancePage(c, accounts.ofPhone(phone ?? ''));
  });

  for (const [address, file, type] of FILES) {
    routes.get(address, async (c) => c.body(await readFile(join(files, file), 'utf8'), 200, { 'Content-Type': type }));
  }
  // What the tracker sends is kept nowhere but in the log of requests, where a test finds it.
  routes.post('/api/send', (c) => c.body(null, 204));

  return routes;
}
