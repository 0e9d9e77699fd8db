/*
 * Creates a board through the host and then records it as an artifact of the session. A free file
 * name is looked for first, and the artifact is stored only after the host has answered with code
 * 0. A refusal shows the host's message and stores nothing. The absolute path goes to the host,
 * while the artifact gets the one relative to the workspace if there is one.
 */
import { BOARD_MIME } from '@velmor/shared/board-document';
import { artifactStore } from '../../session/model/artifacts/artifact-store.ts';
import { showHudToast } from '../../shell/base/hud-toast.ts';
import { pathBaseName, relativeToRoot, resolveAgainstBase } from '../../shell/base/local-paths.ts';
import { i18n } from '../../shell/base/translation.ts';
import { fileOpsClient } from '../../shell/host/file-ops-client.ts';
import { callHost } from '../../shell/host/page-bridge.ts';
import type { PanelScope } from './panel-scope.ts';

const MAX_NAME_INDEX = 100;
const BOARD_ENDING = /\.vboard$/i;

/** Makes an empty board in the workspace and lists it among the session's artifacts. Resolves to its path, or null. */
export async function createBoard({ workspacePath: root, workspaceId, sessionId }: PanelScope): Promise<string | null> {
  if (!root || !sessionId) return null;
  const file = await freeBoardPath(root);
  if (!file) return null;
  const { code, msg } = await callHost('board:create', {
    path: file,
    title: pathBaseName(file).replace(BOARD_ENDING, '') || i18n.t('halden.board.untitled'),
    actor: { type: 'user' },
    context: { workspaceId: workspaceId ?? undefined, sessionId },
  });
  if (code !== 0) {
    showHudToast(msg);
    return null;
  }

  const path = relativeToRoot(file, root) ?? file;
  // One above the highest round so far: rounds 1 and 3 give 4, and a session without artifacts
  // gives 1.
  const round = 1 + Math.max(0, ...artifactStore.getBySession(sessionId).map(({ roundNumber }) => roundNumber));
  const origin = { source: 'user-created', delivery: true, primary: false } as const;
  const noContent = { size: 0, content: '', truncated: false, contentAvailable: false, additions: 0, deletions: 0 };
  artifactStore.upsert(sessionId, [{ path, kind: 'board', mime: BOARD_MIME, ...origin, ...noContent }], round);
  return path;
}

async function freeBoardPath(root: string): Promise<string | null> {
  const name = i18n.t('halden.board.defaultName');
  for (let index = 1; index <= MAX_NAME_INDEX; index += 1) {
    const candidate = resolveAgainstBase(boardFileName(name, index), root);
    const { code, data: exists } = await fileOpsClient.exists(candidate);
    // A failed check ends the search, since it does not tell whether the name is free.
    if (code !== 0) return null;
    if (!exists) return candidate;
  }
  return null;
}

function boardFileName(name: string, index: number): string {
  // "Plan.vboard" gives "Plan.vboard" for index 1 and "Plan 2.vboard" for index 2.
  const stem = name.trim().replace(BOARD_ENDING, '') || 'Board';
  return `${stem}${index > 1 ? ` ${index}` : ''}.vboard`;
}
