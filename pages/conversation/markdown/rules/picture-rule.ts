import type { MarkdownIt, RendererRule } from 'markdown-it';
import { toFileUrl } from '../../../shell/base/local-paths.ts';
import { localPathOf } from '../local-address.ts';
import { settingsOf } from './render-settings.ts';

/** A second slash or a backslash at the start of the path would name a network share. */
const ON_THIS_MACHINE = /^(?:data:|file:\/\/\/(?![\\/]|%2f|%5c))/i;

/** Gives pictures of this machine a "file://" address, which the view then loads through the host. */
export function pictures(parser: MarkdownIt): void {
  const renderDefault = parser.renderer.rules.image;
  const renderImage: RendererRule = (tokens, index, options, env, renderer) => {
    const token = tokens[index];
    const path = localPathOf(String(token?.attrGet('src') ?? ''), settingsOf(env).workingDir);
    if (path) token?.attrSet('src', toFileUrl(path));
    const address = String(token?.attrGet('src') ?? '');
    if (settingsOf(env).blockRemotePictures && !ON_THIS_MACHINE.test(address)) {
      return parser.utils.escapeHtml(`[${token?.content || address}]`);
    }
    return renderDefault?.(tokens, index, options, env, renderer) ?? '';
  };
  parser.renderer.rules.image = renderImage;
}
