import { useEffect, useState } from 'react';
import { toAppFileUrlOfPath } from '../../shell/base/local-paths.ts';
import { SILENT } from '../../shell/host/page-bridge.ts';
import { rendererLogger } from '../../shell/host/page-logger.ts';
import type { CloudFileMeta } from '../model/attachment.ts';
import { classicChatApi } from '../model/classic-chat-api.ts';

/** The cloud's record of a file; undefined when there is none. */
export async function loadFileMeta(key: string): Promise<CloudFileMeta | undefined> {
  const reply = await classicChatApi.fetchFileMeta({ key }, SILENT).catch(logged);
  // The host does not check the cloud's answer.
  const data = reply?.code === 0 && (reply.data as Partial<CloudFileMeta> | null);
  if (!data) return undefined;
  return { fileKey: key, originalName: '', fileExtension: '', fileSize: 0, ...data };
}

/** A picture that is stored in the cloud. Renders nothing until it is loaded. */
export function ChatFileImage({ fileKey }: { fileKey: string }) {
  const [address, setAddress] = useState('');
  useEffect(() => {
    let shown = true;
    void loadFileMeta(fileKey)
      .then((file) => file && classicChatApi.cfileDownload({ ...file }, SILENT))
      .then((reply) => {
        const path = reply?.code === 0 && reply.data?.filePath;
        if (shown && path) setAddress(toAppFileUrlOfPath(path));
      })
      .catch(logged);
    return () => {
      shown = false;
    };
  }, [fileKey]);
  return address ? <img src={address} alt="" className="mt-2 max-w-full rounded-8 border border-line" /> : null;
}

const logged = (error: unknown) => rendererLogger.warn('[ChatFileImage] load failed:', error);
