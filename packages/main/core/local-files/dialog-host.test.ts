/*
 * Checks two things: which cloud drive a folder path is attributed to, and how the folder picker
 * goes on after it has refused a folder. The dialogs are scripted, so the whole exchange runs
 * without a desktop.
 */
import { expect, it, vi } from 'vitest';
import { detectCloudSyncFolder } from './cloud-sync-folder.ts';
import { dialogHost } from './dialog-host.ts';

it.each([
  ['C:\\Users\\me\\onedrive\\work', { kind: 'onedrive' }],
  ['/Users/me/Library/Mobile Documents/com~apple~CloudDocs/work', { kind: 'icloud' }],
  ['d:/SYNC', { kind: 'onedrive', envSource: 'OneDriveConsumer' }],
  ['d:/synchronous/work', null],
  ['/home/me/Google Drive', null],
])('recognises the cloud drive of %s', (path, found) => {
  // The empty variable must be skipped. With a slash added it would be a prefix of every Unix
  // path, and the last row would become OneDrive.
  expect(detectCloudSyncFolder(path, { OneDrive: '', OneDriveConsumer: 'D:\\Sync' })).toEqual(found);
});

it.each([
  ['again', 0, { folder: '/me/Dropbox/work', cloudWarning: { kind: 'dropbox' } }],
  ['no more', 1, { folder: null, cloudWarning: null }],
])('warns of a drive with placeholders, and the user chooses %s', async (_, button, answer) => {
  const choices = ['/me/Google Drive/work', '/me/Dropbox/work'];
  const showMessage = vi.fn(async () => button);
  const host = dialogHost({
    // Each call removes the path it returns, so a second round gets the Dropbox folder.
    openFolder: async () => ({ canceled: false, filePaths: choices.splice(0, 1) }),
    showMessage,
  });

  const reply = await host({
    method: 'GET',
    host: 'dialog',
    path: '/pick-folder',
    query: new URLSearchParams(),
    body: '',
  });

  expect(JSON.parse(reply.body)).toEqual(answer);
  expect(showMessage.mock.calls).toMatchObject([[{ message: '/me/Google Drive/work 位于 Google Drive 同步盘下' }]]);
});
