import type { ChatModel } from '@velmor/shared/actions/account';
import { createContext, type ReactNode, use, useCallback, useEffect, useMemo, useState } from 'react';
import { accountClient } from '../host/account-client.ts';
import { useHubEvent } from '../host/hub-event.ts';
import { Spinner } from '../kit/spinner.tsx';
import { useProvided } from './provided.ts';

const SMALL_SCREEN_BELOW = 800;
export const SIDEBAR_MIN_WIDTH = 200;
const SIDEBAR_MAX_WIDTH = 400;

export type AppMode = 'work' | 'chat';

interface LayoutState {
  /** Which surface the main frame shows. */
  appMode: AppMode;
  setAppMode(mode: AppMode): void;
  smallScreen: boolean;
  sideOpen: boolean;
  setSideOpen(open: boolean): void;
  sidebarWidth: number;
  setSidebarWidth(width: number): void;
  /** The models of the cloud chat, and the selected one. */
  modelList: ChatModel[];
  model: ChatModel | undefined;
  setModel(model: ChatModel): void;
  /** Set by views that want a signed-in user. The login view itself is shown by the gate alone. */
  loginOpen: boolean;
  setLoginOpen(open: boolean): void;
  /** Covers the whole page with a spinner. */
  setIsLoading(loading: boolean): void;
}

const LayoutContext = createContext<LayoutState | null>(null);
const AppModeContext = createContext<AppMode>('work');

/** How this window is laid out, for as long as its page lives. */
export function LoginOpenProvider({ children }: { children: ReactNode }) {
  const [appMode, setAppMode] = useState<AppMode>('work');
  const [sidebarWidth, setWidth] = useState(250);
  const [loginOpen, setLoginOpen] = useState(false);
  const screen = useScreen();
  const models = useChatModels();
  const [loadingTip, setLoadingTip] = useState<string | null>(null);

  useHubEvent('showLoading', ({ msg }) => setLoadingTip(msg));
  useHubEvent('hideLoading', () => setLoadingTip(null));

  const state = useMemo<LayoutState>(
    () => ({
      appMode,
      setAppMode,
      loginOpen,
      setLoginOpen,
      sidebarWidth,
      setSidebarWidth: (width) => setWidth(Math.max(SIDEBAR_MIN_WIDTH, Math.min(SIDEBAR_MAX_WIDTH, Math.round(width)))),
      setIsLoading: (loading) => setLoadingTip(loading ? '' : null),
      ...screen,
      ...models,
    }),
    [appMode, loginOpen, sidebarWidth, screen, models],
  );

  return (
    <LayoutContext value={state}>
      <AppModeContext value={appMode}>{children}</AppModeContext>
      {loadingTip !== null && (
        <div className="fixed inset-0 z-1000 grid place-content-center justify-items-center gap-3 bg-surface/80 text-row text-ink-2">
          <Spinner size={32} />
          {loadingTip}
        </div>
      )}
    </LayoutContext>
  );
}

export function useLayout(): LayoutState {
  return useProvided(LayoutContext, 'useLayout must be used within a LoginOpenProvider');
}

/** The mode alone, for views that are too many to redraw with every other change of the layout. */
export function useAppMode(): AppMode {
  return use(AppModeContext);
}

/** A window that becomes narrow closes its sidebar, one that becomes wide opens it; in between the user decides. */
function useScreen() {
  const [smallScreen, setSmallScreen] = useState(isSmallScreen);
  const [sideOpen, setSideOpen] = useState(!smallScreen);

  useEffect(() => {
    const follow = () => {
      const small = isSmallScreen();
      if (small === smallScreen) return;
      setSmallScreen(small);
      setSideOpen(!small);
    };
    window.addEventListener('resize', follow);
    return () => window.removeEventListener('resize', follow);
  }, [smallScreen]);

  return useMemo(() => ({ smallScreen, sideOpen, setSideOpen }), [smallScreen, sideOpen]);
}

const isSmallScreen = () => window.innerWidth < SMALL_SCREEN_BELOW;

function useChatModels() {
  const [modelList, setModelList] = useState<ChatModel[]>([]);
  const [model, setModel] = useState<ChatModel>();

  const replace = useCallback((list: ChatModel[]) => {
    setModelList(list);
    setModel((selected) => list.find((entry) => entry.model === selected?.model) ?? list[0]);
  }, []);

  useHubEvent('chatModelListUpdated', (pushed) => {
    // The list is the cloud's, and the host passes it on unread.
    const named = (pushed.modelList ?? []).filter((entry) => entry.model?.trim());
    if (named.length > 0) replace(named);
  });

  useEffect(() => {
    void accountClient.getModelList().then(({ code, data }) => {
      if (code === 0) replace(data ?? []);
    });
  }, [replace]);

  return useMemo(() => ({ modelList, model, setModel }), [modelList, model]);
}
