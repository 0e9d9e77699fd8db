import type { MarkdownIt, RendererRule } from 'markdown-it';
import { fileUrlToPath, toFileUrl } from '../../../shell/base/local-paths.ts';
import { localPathOf } from '../local-address.ts';
import { settingsOf } from './render-settings.ts';

/** Gives pictures of this machine a "file://" address, which the view then loads through the host. */
export function pictures(parser: MarkdownIt): void {
  const renderDefault = parser.renderer.rules.image;
  const renderImage: RendererRule = (tokens, index, options, env, renderer) => {
    const token = tokens[index];
    const path = localPathOf(String(token?.attrGet('src') ?? ''), settingsOf(env).workingDir);
    if (path) token?.attrSet('src', toFileUrl(path));
    const address = String(token?.attrGet('src') ?? '');
    if (settingsOf(env).blockRemotePictures && !isOnThisMachine(address)) {
      return parser.utils.escapeHtml(`[${token?.content || address}]`);
    }
    return renderDefault?.(tokens, index, options, env, renderer) ?? '';
  };
  parser.renderer.rules.image = renderImage;
}

/** A path that begins with two slashes names a network share. ".." segments can produce one, so the parsed path counts. */
function isOnThisMachine(address: string): boolean {
  const path = fileUrlToPath(address);
  return /^data:/i.test(address) || (path !== '' && !/^[\\/]{2}/.test(path));
}
