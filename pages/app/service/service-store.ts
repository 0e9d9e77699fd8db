import type { SetStateAction } from 'react';
import type { StoreApi } from 'zustand';
import type { HaldenState, HaldenValue } from '../../shell/state/halden-context.ts';

export type ServiceStore = StoreApi<HaldenValue>;

/** The state before the first start, and after every sign-out. */
export const IDLE_STATE: HaldenState = {
  status: 'idle',
  errorMsg: '',
  client: null,
  baseUrl: null,
  token: null,
  hostToken: null,
  workspaces: [],
  selectedWsId: '',
  selectedSessionId: null,
  connectionStateById: {},
  workspaceGroups: [],
  phaseByWorkspaceId: {},
  initialSessionsLoaded: false,
  questionBySessionId: {},
  permissionBySessionId: {},
  presetUpgradeRequest: null,
  presetUpgradeResult: null,
};

/** A setter like that of `useState`. Setting the current value again notifies no listener. */
export function setterOf<Key extends keyof HaldenState>(store: ServiceStore, key: Key) {
  return (update: SetStateAction<HaldenState[Key]>): void => {
    const current: HaldenState[Key] = store.getState()[key];
    const next = typeof update === 'function' ? update(current) : update;
    if (next !== current) store.setState({ [key]: next });
  };
}
