import jpegScript from '../in-page/jpeg.ts?page-script';
import { PageTarget, scriptValue } from './page-target.ts';
import type { ProtocolClient } from './protocol-client.ts';

/**
 * Turns an image of any type that the browser reads into a JPEG, in an unseen page that lives just for that. The
 * browser makes such a page only while it has another.
 */
export async function toJpeg(client: ProtocolClient, image: Buffer, quality: number): Promise<Buffer> {
  const { targetId } = await client.browser.send('Target.createTarget', {
    url: 'about:blank',
    hidden: true,
    background: true,
  });
  const page = new PageTarget(client, targetId, await client.attach(targetId));
  try {
    const expression = `${jpegScript}\npageScript.toJpeg("${image.toString('base64')}", ${quality})`;
    const jpeg = scriptValue(await page.session.send('Runtime.evaluate', { expression, awaitPromise: true }));
    return Buffer.from(String(jpeg), 'base64');
  } finally {
    page.close();
  }
}
