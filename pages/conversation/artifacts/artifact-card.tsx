/*
 * Draws the card of one artifact and the link to the whole list. Neither opens anything itself: a
 * click dispatches a window event, artifact:focus with the path or artifact:list without details,
 * and the listener does the rest.
 */
import { ChevronRight, Files, FileText, Globe } from 'lucide-react';
import type { ComponentProps } from 'react';
import type { SessionArtifact } from '../../session/model/artifacts/session-artifact.ts';
import { cn } from '../../shell/base/class-names.ts';
import { pathBaseName } from '../../shell/base/local-paths.ts';
import { useTranslation } from '../../shell/base/translation.ts';
import { dispatchWindowEvent } from '../../shell/base/window-events.ts';

/** A delivered file. A click shows it in the side panel; the children stand at the right. */
export function ArtifactCard({ artifact, children, ...props }: ComponentProps<'div'> & { artifact: SessionArtifact }) {
  // The main button's before layer stretches over the whole card, which is its nearest positioned
  // ancestor, so a click on the padding counts too. A child with clicks of its own must be
  // positioned to lie above that layer.
  const { t } = useTranslation();
  const { path, kind } = artifact;
  const isWebsite = kind === 'website';
  const Icon = isWebsite ? Globe : FileText;
  // A website loses its last extension below, but only if something stands before it: index.html
  // shows as index, a.b.html as a.b, and .html stays whole.
  const fileName = pathBaseName(path);
  // The kind is part of the translation key, so a new kind needs its own text.
  const kindLabel = t(`halden.filesPanel.artifactKind.${kind}`);
  return (
    <div
      {...props}
      className="@container relative flex h-17.5 items-center gap-3 rounded-12 border border-line px-3 transition-colors has-[>button:first-child:hover]:bg-surface-2"
    >
      <button
        type="button"
        onClick={() => dispatchWindowEvent('artifact:focus', { path })}
        className="flex min-w-0 flex-1 cursor-pointer items-center gap-3 rounded-8 text-left before:absolute before:inset-0"
      >
        <span className="grid size-11 shrink-0 place-items-center rounded-8 bg-surface-3 text-ink-2">
          <Icon size={20} />
        </span>
        <span className="relative min-w-0">
          <span title={path} className="block truncate font-medium [text-autospace:no-autospace]">
            {isWebsite ? fileName.replace(/(?<=.)\.[^.]+$/, '') : fileName}
          </span>
          <span title={kindLabel} className="block truncate text-cap text-ink-3">
            {kindLabel}
          </span>
        </span>
      </button>
      {children}
    </div>
  );
}

/** Opens the side panel's list of artifacts. */
export function ViewAllArtifacts({ count, className, ...props }: ComponentProps<'button'> & { count: number }) {
  // The caller's props are spread before onClick, so they can't replace the click, while className
  // is merged with the link's own classes.
  const { t } = useTranslation();
  return (
    <button
      type="button"
      {...props}
      onClick={() => dispatchWindowEvent('artifact:list')}
      className={cn(
        'flex h-6 w-fit cursor-pointer items-center gap-1.5 rounded-6 text-ink-2 text-row transition-colors hover:text-ink-1',
        className,
      )}
    >
      <Files size={14} className="shrink-0 text-ink-2" />
      <span className="flex-1 truncate text-left">{t('assistantThinking.viewAllArtifacts', { count })}</span>
      <ChevronRight size={14} className="shrink-0 text-ink-3" />
    </button>
  );
}
