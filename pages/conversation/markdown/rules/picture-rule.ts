import type { MarkdownIt, RendererRule } from 'markdown-it';
import { fileUrlToPath, toFileUrl } from '../../../shell/base/local-paths.ts';
import { i18n } from '../../../shell/base/translation.ts';
import { escapeHtml, iconHtml } from '../../model/card-html.ts';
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
    const picture = renderDefault?.(tokens, index, options, env, renderer) ?? '';
    const isBlocked = settingsOf(env).blockRemotePictures && !isOnThisMachine(address);
    return isBlocked ? blockedPictureHtml(picture, token?.content ?? '', address) : picture;
  };
  parser.renderer.rules.image = renderImage;
}

/** The browser loads nothing inside a `template`. A click puts its content in the place of the button. */
function blockedPictureHtml(picture: string, description: string, address: string): string {
  const label = `<span class="remote-picture-label">${escapeHtml(i18n.t('markdown.loadPicture'))}</span>`;
  const text = `${label} ${escapeHtml(description)} <span class="remote-picture-address">${escapeHtml(address)}</span>`;
  return `<button type="button" class="remote-picture">${iconHtml('picture')}<span>${text}</span><template>${picture}</template></button>`;
}

/** A path that begins with two slashes names a network share. ".." segments can produce one, so the parsed path counts. */
function isOnThisMachine(address: string): boolean {
  const path = fileUrlToPath(address);
  return /^data:/i.test(address) || (path !== '' && !/^[\\/]{2}/.test(path));
}
