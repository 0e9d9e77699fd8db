import { callHost } from '../../shell/host/page-bridge.ts';

export const getAppVersion = () => callHost('getAppVersion');

/** The outcome arrives as an "updater:" message. The host shows no error of a check that is not `manual`. */
export const requestUpdateCheck = (params: { manual: boolean }) => callHost('checkForUpdate', params);

export const downloadUpdate = () => callHost('downloadUpdate');

/** The host cancels a running download first, and joins calls that overlap. */
export const restartUpdate = () => callHost('restartUpdate');

export const installUpdate = () => callHost('installUpdate');
