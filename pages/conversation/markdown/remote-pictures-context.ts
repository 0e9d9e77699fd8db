import { createContext, use } from 'react';

/**
 * Whether pictures from other servers load without a click. A web page can tell the agent to write a picture whose address
 * carries data out of the conversation.
 */
export const RemotePicturesContext = createContext(true);

export function useRemotePictures(): boolean {
  return use(RemotePicturesContext);
}
