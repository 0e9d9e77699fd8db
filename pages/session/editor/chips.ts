/*
 * Builds the inline elements that stand for mentions and attachments inside the editable field.
 * What a chip means lies in its `data-mention-*` attributes, which `createChip` and
 * `AttachmentChips` write, `isChip` tests and `restoreChip` reads to build the chip again. An
 * attachment starts as a pill or a thumbnail, and a pill may turn into a thumbnail later. Object
 * URLs of previews stay alive until `releaseChipPreviews` is called for the element around the
 * chips.
 */
import { DIRECTORY_MIME } from '@velmor/shared/attachment-marker';
import { isLargeSvg, isSvg } from '../../conversation/model/large-svg.ts';
import { CHIP } from '../../conversation/parts/chip-look.ts';
import { cn } from '../../shell/base/class-names.ts';
import { i18n } from '../../shell/base/translation.ts';

/* Chips are plain elements: the browser, not React, owns the content of the editable field. */

type MentionKind = 'file' | 'directory' | 'agent' | 'slash';

/** A file or folder that is attached to the prompt. */
export interface FileBlock {
  name: string;
  url: string;
  mime: string;
  filePath?: string;
  /** An object URL of an image's bytes. */
  previewUrl?: string;
  /** The file is a copy that the host wrote for this prompt. */
  isTemp?: boolean;
}

const PILL = 'inline-block max-w-55 truncate rounded-4 px-1.5 align-middle text-cap leading-5';
const IN_FIELD = 'mx-px cursor-default';

const MENTIONS: Record<MentionKind, { prefix: string; look: string }> = {
  file: { prefix: '@', look: cn(PILL, 'bg-surface-3 text-accent-ink [text-autospace:no-autospace]') },
  agent: { prefix: '@', look: cn(PILL, 'bg-think-soft font-medium text-think') },
  slash: { prefix: '/', look: cn(PILL, 'bg-accent-soft font-medium text-accent-ink') },
  directory: { prefix: '', look: 'rounded-4 bg-surface-3 px-1.5 py-0.5 text-cap wrap-anywhere' },
};

const ICONS = {
  folder:
    'M20 20a2 2 0 0 0 2-2V8a2 2 0 0 0-2-2h-7.9a2 2 0 0 1-1.7-.9L9.6 3.9A2 2 0 0 0 7.9 3H4a2 2 0 0 0-2 2v13a2 2 0 0 0 2 2Z',
  document: 'M15 2H6a2 2 0 0 0-2 2v16a2 2 0 0 0 2 2h12a2 2 0 0 0 2-2V7ZM14 2v4a2 2 0 0 0 2 2h4M10 9H8M16 13H8M16 17H8',
  cross: 'M18 6 6 18M6 6l12 12',
};

/**
 * The kind alone marks a chip, so each element that should count as one needs it. Text nodes, null
 * and a missing sibling give false.
 */
export function isChip(node: Node | null | undefined): node is HTMLElement {
  return node instanceof HTMLElement && node.dataset.mentionKind !== undefined;
}

export function createMentionChip(kind: MentionKind, value: string, label: string): HTMLElement {
  const { prefix, look } = MENTIONS[kind];
  const chip = createChip(kind, value, label, look);
  chip.textContent = prefix + label;
  // A slash chip with the value `plan` has the title `/plan`, while a file shows its bare value
  // without the `@` of its text.
  chip.title = kind === 'file' || kind === 'directory' ? value : prefix + value;
  return chip;
}

/** The chip of an attached file or folder, with a button that removes it. An image is a tile with its thumbnail. */
export function AttachmentChips({ name, url, mime, filePath, previewUrl, isTemp }: FileBlock): HTMLElement {
  const isFolder = mime === DIRECTORY_MIME;
  // An empty path falls back to the URL too, which `??` would not do.
  const chip = createChip(isFolder ? 'directory' : 'file', filePath || url, name, CHIP);
  chip.dataset.mentionUrl = url;
  chip.dataset.mentionMime = mime;
  // Set only when present, because a `dataset` keeps strings and would turn undefined into the
  // text "undefined".
  if (previewUrl) chip.dataset.mentionPreviewUrl = previewUrl;
  if (filePath) chip.dataset.mentionFilePath = filePath;
  if (isTemp) chip.dataset.mentionTemp = '1';

  // Changes the look and the children but not the `dataset`, so it can also run on a finished pill
  // that is already in the field.
  const showThumbnail = () => {
    const image = element('img', 'size-full rounded-8 border border-line bg-surface-2 object-cover text-cap');
    Object.assign(image, { src: previewUrl ?? url, alt: name, draggable: false });
    chip.className = cn('group/tile relative my-1 inline-block size-20 align-bottom', IN_FIELD);
    chip.title = name;
    chip.replaceChildren(
      image,
      removeButton(
        name,
        'absolute top-1 right-1 size-5 rounded-full bg-raised text-ink-1 opacity-0 shadow-floating transition-opacity group-hover/tile:opacity-100',
      ),
    );
  };
  const isImage = mime.startsWith('image/');
  // Other images become a tile at once. An SVG gets the pill below first, since its size must be
  // known before it is drawn.
  if (isImage && !isSvg(url, mime)) {
    showThumbnail();
    return chip;
  }
  const label = element('span', 'truncate');
  label.textContent = name;
  chip.title = filePath || name;
  chip.append(
    icon(isFolder ? ICONS.folder : ICONS.document, 'size-3.5 shrink-0 text-ink-2'),
    label,
    removeButton(name, '-mr-1 size-4 rounded-4 text-ink-3 hover:bg-hover hover:text-ink-1'),
  );
  // The chip has been returned by the time this resolves, so the same element is changed in place.
  // A large SVG keeps its pill.
  if (isImage) void isLargeSvg(url, mime).then((isLarge) => isLarge || showThumbnail());
  return chip;
}

/** Makes a chip anew from the `dataset` of an earlier one. The object URL of its preview has ended with its page. */
export function restoreChip(data: DOMStringMap): HTMLElement {
  const { mentionKind: kind, mentionValue: value = '', mentionLabel: label = value } = data;
  const { mentionUrl: url, mentionMime: mime, mentionFilePath: filePath, mentionTemp } = data;
  // Without both a URL and a type, the data describes a mention and not an attachment.
  if (url && mime) return AttachmentChips({ name: label, url, mime, filePath, isTemp: mentionTemp === '1' });
  // An unknown or missing kind becomes a file mention.
  return createMentionChip(kind === 'directory' || kind === 'agent' || kind === 'slash' ? kind : 'file', value, label);
}

/**
 * Finds chips below `root`, not `root` itself. A revoked URL cannot be loaded again, so call this
 * only when the chips are no longer needed.
 */
export function releaseChipPreviews(root: ParentNode): void {
  for (const chip of root.querySelectorAll<HTMLElement>('[data-mention-preview-url]')) {
    URL.revokeObjectURL(chip.dataset.mentionPreviewUrl ?? '');
  }
}

function createChip(kind: MentionKind, value: string, label: string, look: string): HTMLElement {
  const chip = element('span', cn(look, IN_FIELD));
  // Keeps the caret out of the chip's text, so that the field treats the chip as one unit.
  chip.setAttribute('contenteditable', 'false');
  Object.assign(chip.dataset, { mentionKind: kind, mentionValue: value, mentionLabel: label });
  return chip;
}

function removeButton(name: string, look: string): HTMLElement {
  const button = element('button', cn('grid shrink-0 place-items-center', look));
  // Backspace removes a chip, so the button is no tab stop.
  Object.assign(button, { type: 'button', tabIndex: -1, title: i18n.t('common.remove') });
  button.setAttribute('aria-label', `${i18n.t('common.remove')} ${name}`);
  // No listener is attached here. The mark lets a handler further up recognise a click on this
  // button.
  button.dataset.chipRemove = 'true';
  button.append(icon(ICONS.cross, 'size-3'));
  return button;
}

function element<Tag extends keyof HTMLElementTagNameMap>(tag: Tag, className: string): HTMLElementTagNameMap[Tag] {
  return Object.assign(document.createElement(tag), { className });
}

function icon(outline: string, className: string): SVGElement {
  // An element made without this namespace would be an unknown HTML element and draw nothing.
  const namespace = 'http://www.w3.org/2000/svg';
  const svg = document.createElementNS(namespace, 'svg');
  svg.setAttribute('viewBox', '0 0 24 24');
  svg.setAttribute('aria-hidden', 'true');
  // `className` of an SVG element is no plain string, so the `element` helper would not work here.
  svg.setAttribute(
    'class',
    cn('fill-none stroke-[1.75] stroke-current [stroke-linecap:round] [stroke-linejoin:round]', className),
  );
  // `appendChild` returns the new path, so the outline is set on that and not on the `svg`.
  svg.appendChild(document.createElementNS(namespace, 'path')).setAttribute('d', outline);
  return svg;
}
