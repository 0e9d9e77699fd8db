/*
 * Constructs the account, provider, preset and configuration objects once, hands them to each
 * other through their constructors and returns them together. The order follows the dependencies:
 * origins and secrets come first, then the catalog, the providers that use it, the router key, the
 * user manager and finally the injector. The router key and the user manager need each other, so
 * the link back to the user manager is a function that looks it up when called.
 */
import type { WindowSystem } from '@velmor/desktop-shell';
import { type Installation, resolveResourcesDir } from '../core/base/resource-folders.ts';
import { configSchemaUrl, serviceOrigins } from '../core/base/service-origins.ts';
import type { CoreServices } from '../core/register.ts';
import { KeyValueStore } from '../core/storage/key-value-store.ts';
import { openSecureStorage } from '../core/storage/secure-storage.ts';
import type { MainWindow } from '../core/windows/main-window.ts';
import { UserManager } from './account/user-manager.ts';
import { CloudApi } from './cloud/cloud-api.ts';
import { PlexaAccountApi } from './cloud/plexa-account-api.ts';
import { ModelProviders } from './models/model-providers.ts';
import { PlexaAutoConfig, provisionStoreName } from './models/plexa-auto-config.ts';
import { PlexaCatalog } from './models/plexa-catalog.ts';
import { PresetInjector } from './presets/preset-injector.ts';
import { PresetRegistry } from './presets/preset-registry.ts';
import { ConfigInjector } from './writer/config-injector.ts';

interface AccountNeeds extends Pick<CoreServices, 'actions' | 'settings' | 'log'> {
  shell: Installation & { windows: Pick<WindowSystem, 'all'> };
  mainWindow: Pick<MainWindow, 'current'>;
}

/** Builds the account, the model providers and the configuration writer, which depend on each other. */
export function createAccount({ shell, mainWindow, actions, settings, log }: AccountNeeds, env = process.env) {
  const userDataFolder = shell.paths.userData;
  const origins = serviceOrigins(env);
  const secrets = openSecureStorage(userDataFolder, log, env);
  const cloudApi = new CloudApi(origins.account, log);
  // `userManager` is declared further down, so a call before that declaration has run throws a
  // ReferenceError. Constructors in between may store this function but must not call it.
  const getCurrentUserToken = () => userManager.getCurrentUserToken();

  const catalog = new PlexaCatalog({ routerOrigin: origins.router, userDataFolder, appVersion: shell.version, log });
  const providers = new ModelProviders({ settings, secrets, catalog, origins });
  const plexaAccount = new PlexaAccountApi(cloudApi);
  const routerKey = new PlexaAutoConfig({
    flags: new KeyValueStore(userDataFolder, provisionStoreName(shell.packaged), log),
    account: plexaAccount,
    // Read at each call, so a change of account is seen without rebuilding `routerKey`. Null
    // stands both for nobody signed in and for a user without a phone.
    currentPhone: () => userManager.getCurrentUser().data?.userInfo?.phone ?? null,
    secrets,
    settings,
    providers,
    log,
  });
  const { windows } = shell;
  // The written type keeps the compiler from inferring this constant from an initializer that
  // refers back to it through `routerKey`.
  const userManager: UserManager = new UserManager({
    userDataFolder,
    cloudApi,
    secrets,
    routerKey,
    actions,
    windows,
    mainWindow,
    log,
  });
  const presetRegistry = new PresetRegistry(resolveResourcesDir(shell), log);
  const presetInjector = new PresetInjector(presetRegistry, log);
  // Gets the token as a function and not as a value, because the user can change after this point.
  // `catalog` and `providers` are the instances used above, so their state is shared.
  const injector = new ConfigInjector({
    installation: shell,
    schemaUrl: configSchemaUrl(env),
    getCurrentUserToken,
    origins,
    settings,
    catalog,
    providers,
    presetRegistry,
    presetInjector,
    log,
  });

  return {
    origins,
    cloudApi,
    userManager,
    getCurrentUserToken,
    secrets,
    catalog,
    providers,
    plexaAccount,
    routerKey,
    injector,
    presetRegistry,
    presetInjector,
  };
}
