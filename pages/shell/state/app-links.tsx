import { createContext, type ReactNode, useMemo, useState } from 'react';
import { useProvided } from './provided.ts';

interface LinkedApp {
  name: string;
  disabled: boolean;
}

interface AppLinks {
  /** The app services that are linked to the chat. The host reports none. */
  apps: LinkedApp[];
  changeAppStatus(name: string, disabled: boolean): void;
}

const AppLinkContext = createContext<AppLinks | null>(null);

export function AppLinkProvider({ children }: { children: ReactNode }) {
  const [apps, setApps] = useState<LinkedApp[]>([]);
  const links = useMemo<AppLinks>(
    () => ({
      apps,
      changeAppStatus(name, disabled) {
        setApps((list) => list.map((app) => (app.name === name ? { name, disabled } : app)));
        // Not among the typed actions, because the host has no handler for it.
        window.hostBridge?.sendToHost({ action: 'updateAppStatus', params: { appName: name, disabled } });
      },
    }),
    [apps],
  );
  return <AppLinkContext value={links}>{children}</AppLinkContext>;
}

export function useAppLinkContext(): AppLinks {
  return useProvided(AppLinkContext, 'useAppLinkContext must be used within a AppLinkProvider');
}
