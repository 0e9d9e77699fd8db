/*
 * Shows the artifacts of the selected session as one list that can be narrowed to a single kind.
 * The session id comes from the shared Halden state, its artifacts are split into delivered and
 * other changed files, and both groups are joined in that order before the filter applies. The
 * chosen kind lives in the panel, while the filter bar, the empty state and the rows get values
 * and callbacks. Opening a row either sends a website to the built-in browser or hands the path to
 * the caller for a preview.
 */
import {
  File,
  FileCode,
  FileImage,
  FilePlay,
  FileSpreadsheet,
  FileText,
  FolderOpen,
  Globe,
  type LucideIcon,
  Package,
  PenTool,
} from 'lucide-react';
import { type ComponentProps, Fragment, useMemo, useState } from 'react';
import { deliveredArtifacts, fallbackArtifacts } from '../../conversation/artifacts/artifact-order.ts';
import { useSessionArtifacts } from '../../conversation/artifacts/use-session-artifacts.ts';
import type { ArtifactKind, SessionArtifact } from '../../session/model/artifacts/session-artifact.ts';
import { cn } from '../../shell/base/class-names.ts';
import { pathBaseName, resolveAgainstBase } from '../../shell/base/local-paths.ts';
import { revealText } from '../../shell/base/platform.ts';
import { useTranslation } from '../../shell/base/translation.ts';
import { accountClient } from '../../shell/host/account-client.ts';
import { Button } from '../../shell/kit/button.tsx';
import { EmptyState } from '../../shell/kit/empty-state.tsx';
import { IconButton } from '../../shell/kit/icon-button.tsx';
import { ListRow, RowButton, RowControls, RowGutter, RowTitle } from '../../shell/kit/rows/list-row.tsx';
import { useHalden } from '../../shell/state/halden-context.ts';

/**
 * The `Record` type demands an entry for each kind, so a new `ArtifactKind` does not compile until
 * it has an icon here.
 */
const KIND_ICONS: Record<ArtifactKind, LucideIcon> = {
  board: PenTool,
  website: Globe,
  image: FileImage,
  code: FileCode,
  data: FileSpreadsheet,
  document: FileText,
  media: FilePlay,
  other: File,
};

interface ArtifactsPanelProps {
  /** The folder that the session works in. */
  workspaceRoot: string;
  /**
   * Gets the path as the artifact records it, which can be relative to the workspace. The caller
   * has to resolve it.
   */
  onReveal(path: string): void;
  /**
   * Called for kinds other than `website`, with the path unresolved as well.
   */
  onPreview(path: string): void;
}

/**
 * Lists the files that the selected session delivered, and below them the others that it changed. A turn that delivers
 * nothing leads here too.
 */
export function ArtifactsPanel({ workspaceRoot, onReveal, onPreview }: ArtifactsPanelProps) {
  const { t } = useTranslation();
  const sessionId = useHalden((halden) => halden.selectedSessionId);
  const { artifacts } = useSessionArtifacts(sessionId);
  const delivered = useMemo(() => deliveredArtifacts(artifacts), [artifacts]);
  // The spread keeps the same artifact objects that `delivered` holds. The search for
  // `firstChanged` compares by identity and relies on this.
  const listed = useMemo(() => [...delivered, ...fallbackArtifacts(artifacts)], [delivered, artifacts]);
  // The initializer runs once per mount and no setter is kept, so the set stays as it was when the
  // panel appeared. Rows whose key is missing from it fade in, while those of the first render
  // appear at once.
  const [firstKeys] = useState(() => new Set(listed.map(keyOf)));
  const [chosen, setChosen] = useState<ArtifactKind | null>(null);
  // A chosen kind is kept even when the last artifact of that kind goes away. The list is then
  // empty although `listed` is not, and the empty state offers to clear the filter.
  const visible = chosen ? listed.filter(({ kind }) => kind === chosen) : listed;
  // The first visible row of the second group, which gets the heading above it. With `report.md`
  // delivered and `a.py` and `b.md` changed, this is `a.py`, or `b.md` if a filter hides `a.py`.
  // When nothing was delivered there is no first group to set apart, so the heading is left out.
  const firstChanged = delivered.length > 0 ? visible.find((each) => !delivered.includes(each)) : undefined;

  // The browser has no notion of the workspace, so a website's path is resolved here:
  // `out/index.html` in `/work` becomes `/work/out/index.html`.
  function open({ kind, path }: SessionArtifact): void {
    if (kind === 'website') accountClient.openInBuiltInBrowser({ path: resolveAgainstBase(path, workspaceRoot) });
    else onPreview(path);
  }

  return (
    <div className="flex h-full min-h-0 flex-col">
      <ArtifactKindFilter listed={listed} visibleCount={visible.length} chosen={chosen} onChoose={setChosen} />
      {visible.length === 0 ? (
        <ArtifactsEmptyState hasSession={!!sessionId} total={listed.length} onClearFilter={() => setChosen(null)} />
      ) : (
        <ul className="min-h-0 flex-1 overflow-y-auto p-1.5">
          {visible.map((artifact) => (
            <Fragment key={keyOf(artifact)}>
              {artifact === firstChanged && (
                <li className="px-2.5 pt-3 pb-1 text-cap text-ink-3">{t('artifact.otherChanges')}</li>
              )}
              <ArtifactRow
                artifact={artifact}
                added={!firstKeys.has(keyOf(artifact))}
                onOpen={() => open(artifact)}
                onReveal={() => onReveal(artifact.path)}
              />
            </Fragment>
          ))}
        </ul>
      )}
    </div>
  );
}

/**
 * Identifies a row for React and for `firstKeys`. Because the round is part of it, `a.md` from
 * round 1 and `a.md` from round 2 give `1:a.md` and `2:a.md`, and the later one counts as new.
 */
function keyOf({ path, roundNumber }: SessionArtifact): string {
  return `${roundNumber}:${path}`;
}

interface ArtifactKindFilterProps {
  /**
   * The unfiltered list. The kinds and the total are taken from it, so choosing one kind does not
   * remove the buttons of the others.
   */
  listed: SessionArtifact[];
  visibleCount: number;
  /**
   * Null stands for all kinds, here and in `onChoose`.
   */
  chosen: ArtifactKind | null;
  onChoose(kind: ArtifactKind | null): void;
}

function ArtifactKindFilter({ listed, visibleCount, chosen, onChoose }: ArtifactKindFilterProps) {
  const { t } = useTranslation();
  // A `Set` keeps the order of insertion, so the buttons follow the first appearance of their kind
  // in the list, with the delivered files' kinds in front.
  const kinds = [...new Set(listed.map(({ kind }) => kind))];
  // With one kind left the buttons disappear even if a filter is still set. The count then shows
  // the plain total instead of a fraction such as `1 / 2`.
  const hasChoice = kinds.length > 1;
  return (
    <div className="flex min-h-10 shrink-0 items-start gap-3 border-line border-b px-4 pt-2 pb-1.75">
      {hasChoice && (
        <div className="-ml-2 flex flex-1 flex-wrap gap-1">
          <FilterButton aria-pressed={chosen === null} onClick={() => onChoose(null)}>
            {t('common.all')}
          </FilterButton>
          {kinds.map((kind) => (
            <FilterButton
              key={kind}
              aria-pressed={chosen === kind}
              onClick={() => onChoose(chosen === kind ? null : kind)}
            >
              {t(`halden.filesPanel.artifactKind.${kind}`)}
            </FilterButton>
          ))}
        </div>
      )}
      <span className="shrink-0 text-cap text-ink-3 tabular-nums leading-6">
        {hasChoice && chosen ? `${visibleCount} / ${listed.length}` : t('artifact.count', { count: listed.length })}
      </span>
    </div>
  );
}

/**
 * `type` stands before the spread and `className` after it, so a caller can replace the first but
 * not the look. The pressed look follows from `aria-pressed`, which callers must therefore pass.
 */
function FilterButton(props: ComponentProps<'button'>) {
  return (
    <button
      type="button"
      {...props}
      className="h-6 rounded-6 px-2 text-ink-2 text-row transition-colors hover:bg-hover aria-pressed:bg-accent-soft aria-pressed:text-accent-ink"
    />
  );
}

/**
 * Rendered when no row is visible. The order of the checks matters: without a session the total
 * may be zero too, and the request to select one has to win over the message that the session has
 * no artifacts.
 */
function ArtifactsEmptyState(props: { hasSession: boolean; total: number; onClearFilter(): void }) {
  const { t } = useTranslation();
  if (!props.hasSession) {
    return <EmptyState icon={Package} title={t('artifact.selectSession')} description={t('artifact.autoAppearHint')} />;
  }
  if (props.total === 0) {
    return <EmptyState icon={Package} title={t('artifact.empty')} description={t('artifact.autoShowHint')} />;
  }
  // A session with artifacts but no visible row can only mean that the filter hides them, so the
  // way out is offered here.
  return (
    <EmptyState icon={Package} title={t('artifact.noMatch')}>
      <Button look="text" size="small" className="text-accent-ink" onClick={props.onClearFilter}>
        {t('artifact.clearFilter')}
      </Button>
    </EmptyState>
  );
}

interface ArtifactRowProps {
  artifact: SessionArtifact;
  /** Whether the artifact arrived while the list was shown. */
  added: boolean;
  onOpen(): void;
  onReveal(): void;
}

/**
 * The line count ignores one final line break: `a\nb\n` becomes `a\nb` and counts as 2, where a
 * plain split would give 3. Code without content, or with empty content, gets no count. The
 * `starting:` classes describe the state from which a newly inserted row moves to its normal look.
 */
function ArtifactRow({ artifact: { path, kind, content }, added, onOpen, onReveal }: ArtifactRowProps) {
  const { t } = useTranslation();
  // Capitalized because JSX would take a lower-case name for an HTML tag.
  const Icon = KIND_ICONS[kind];
  return (
    <li className={cn(added && 'transition duration-180 starting:opacity-0 motion-safe:starting:translate-y-2')}>
      <ListRow className="h-8 text-ink-1">
        <RowButton title={path} onClick={onOpen}>
          <RowGutter className="text-ink-2">
            <Icon size={14} />
          </RowGutter>
          <RowTitle className="[text-autospace:no-autospace]">{pathBaseName(path)}</RowTitle>
          {kind === 'code' && content && (
            <span className="ml-2 shrink-0 text-cap text-ink-3">
              {t('artifact.lineCount', { count: content.replace(/\n$/, '').split('\n').length })}
            </span>
          )}
        </RowButton>
        <RowControls>
          <IconButton size={24} title={t(revealText('artifact.showInFinder'))} onClick={onReveal}>
            <FolderOpen size={14} />
          </IconButton>
        </RowControls>
      </ListRow>
    </li>
  );
}
