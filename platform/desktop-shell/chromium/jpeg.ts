import jpegScript from '../in-page/jpeg.ts?page-script';
import { scriptValue } from './page-target.ts';
import type { ProtocolClient } from './protocol-client.ts';
import { withUnseenPage } from './unseen-page.ts';

/** Turns an image of any type that the browser reads into a JPEG. */
export function toJpeg(client: ProtocolClient, image: Buffer, quality: number): Promise<Buffer> {
  const expression = `${jpegScript}\npageScript.toJpeg("${image.toString('base64')}", ${quality})`;
  return withUnseenPage(client, async (session) => {
    const jpeg = scriptValue(await session.send('Runtime.evaluate', { expression, awaitPromise: true }));
    return Buffer.from(String(jpeg), 'base64');
  });
}
