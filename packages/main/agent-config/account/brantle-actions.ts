/*
 * Answers the page's requests about the console: its address, its published apps and the web
 * address of one app. Each handler that needs the network goes through `brantleGet`, which takes
 * care of tokens, and turns whatever it throws into a result with code 500. An app without a
 * usable site is no error: it gives code 0 with null data and a message.
 */
import type { PublishedApp } from '@velmor/shared/actions/brantle';
import { fieldsOf } from '@velmor/shared/is-record';
import { messageOf } from '../../core/base/error-message.ts';
import type { Logger } from '../../core/base/host-logger.ts';
import { firstText } from '../../core/base/json-texts.ts';
import type { ActionDispatcher } from '../../core/channel/action-dispatcher.ts';
import { success } from '../../core/channel/action-results.ts';
import type { BrantleConsole } from './brantle-console.ts';

/**
 * Both modes share the `/workflow/` address. Any other mode, also a missing one, leads to
 * `/chat/`.
 */
const WORKFLOW_MODES = ['workflow', 'completion'];

export function registerBrantleActions(actions: ActionDispatcher, brantle: BrantleConsole, log: Logger): void {
  // Logs the error and returns it as a result, so the page gets an answer and the handler does not
  // reject.
  const failure = (operation: string, error: unknown) => {
    log.error(`[BrantleBridge] ${operation} error:`, error);
    return { code: 500, data: null, msg: messageOf(error) };
  };

  actions.on('brantle:getConsoleOrigin', () => success(brantle.baseUrl));

  actions.on('brantle:listPublishedApps', async ({ page = 1, limit = 100, ssoToken }) => {
    try {
      const path = `/console/api/apps?page=${encodeURIComponent(page)}&limit=${encodeURIComponent(limit)}`;
      // Passed on unchecked. The page reads it.
      return success((await brantle.brantleGet(path, ssoToken)) as { data?: PublishedApp[] });
    } catch (error) {
      return failure('listPublishedApps', error);
    }
  });

  actions.on('brantle:getWebAppUrl', async ({ appId, mode, ssoToken }) => {
    try {
      const app = fieldsOf(await brantle.brantleGet(`/console/api/apps/${encodeURIComponent(appId)}`, ssoToken));
      const site = fieldsOf(app.site);
      // The flag may stand on the app or on its site, and one `true` is enough. Other truthy
      // values, such as 1 or "true", do not count.
      if (app.enable_site !== true && site.enable_site !== true) {
        log.warn('[BrantleBridge] site not enabled,', app.enable_site, site.enable_site);
        return { code: 0, data: null, msg: 'site disabled' };
      }
      // The order decides which token wins if several are present: the site's own come before the
      // app's.
      const code = firstText(site.access_token, site.code, app.access_token);
      if (!code) {
        log.warn('[BrantleBridge] no access_token in site:', Object.keys(site));
        return { code: 0, data: null, msg: 'no token' };
      }
      // The mode given by the page goes before the app's own. With mode `completion` and code
      // `abc` the address ends in `/workflow/abc`, with `chat` in `/chat/abc`.
      const kind = WORKFLOW_MODES.includes(firstText(mode, app.mode)) ? 'workflow' : 'chat';
      return success(`${brantle.baseUrl}/${kind}/${code}`);
    } catch (error) {
      return failure('getWebAppUrl', error);
    }
  });
}
