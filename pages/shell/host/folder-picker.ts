import type { CloudSyncFolder } from '@velmor/shared/actions/workspace';

interface PickedFolder {
  /** Null when the user cancelled, or the dialog failed. */
  folder: string | null;
  cloudWarning?: CloudSyncFolder | null;
  error?: string;
}

/** Lets the user choose a folder for a workspace. The host itself turns down those in a cloud drive. */
export async function pickFolder(): Promise<PickedFolder> {
  const response = await fetch('app://dialog/pick-folder');
  return response.json();
}
