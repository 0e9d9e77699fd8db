import type { SearchResult } from '@velmor/shared/search-result';
import {
  memo,
  type RefObject,
  useEffect,
  useEffectEvent,
  useLayoutEffect,
  useMemo,
  useReducer,
  useRef,
  useState,
} from 'react';
import { createPortal } from 'react-dom';
import { cn } from '../../shell/base/class-names.ts';
import { useDarkMode } from '../../shell/base/dark-mode.ts';
import { useTranslation } from '../../shell/base/translation.ts';
import { useAppMode } from '../../shell/state/layout-state.tsx';
import { attachDiagramPanZoom } from '../diagrams/diagram-pan-zoom.ts';
import { renderPendingDiagrams } from '../diagrams/diagram-pass.ts';
import type { WorkspaceSkill } from '../model/workspace-skill.ts';
import { attachCitationTooltip } from './citation-tooltip.ts';
import { copyPictures } from './copied-pictures.ts';
import { copyAsSource, copyEmptyCells, copyFileLinks } from './copy-as-source.ts';
import { finishInsertion } from './gradual-insertion.ts';
import { handleMarkdownClick, handleMarkdownKey } from './markdown-clicks.ts';
import { renderMarkdownInto } from './markdown-render.ts';
import { useMessageSearch } from './message-search-context.ts';
import { useRemotePictures } from './remote-pictures-context.ts';
import type { MarkdownRenderSettings } from './rules/render-settings.ts';
import { markSearchHits } from './search-marks.ts';
import { SkillChip } from './skill-chip.tsx';
import { useWorkingDir } from './working-dir-context.ts';
import './cards.css';
import './markdown.css';

/** A streaming text that was drawn more recently than this waits for the next frame. */
const STREAMING_INTERVAL_MS = 50;

const NONE: readonly never[] = [];

interface MarkdownViewProps {
  source?: string;
  /** The text is still growing. */
  streaming?: boolean;
  className?: string;
  /** Inline markup only: no paragraphs, lists, tables or fences. */
  inline?: boolean;
  /** The message and part of the text, for the active search hit. */
  messageId?: string;
  partId?: string;
  /** The pages that citation badges refer to. Without any there are no badges. */
  refererList?: readonly SearchResult[];
  /** Turns inline code that names an existing file into a link. */
  enableLocalFileLinks?: boolean;
  /** Inline code of "/" and the name of one of these becomes a chip. */
  skills?: readonly WorkspaceSkill[];
  /** A picture from another server shows its address and loads at a click. The default comes from the conversation. */
  blockRemotePictures?: boolean;
}

/** Everything that the content depends on. The effects that work on the content run again when this is a new object. */
interface Content extends Omit<MarkdownRenderSettings, 'pendingLoads'> {
  source: string;
  loadedLibraries: number;
}

type Root = RefObject<HTMLElement | null>;

/** The one markdown component of the pages. React draws only the root and the skill chips; the rest is written as HTML. */
export const MarkdownView = memo(function MarkdownView({
  source = '',
  streaming = false,
  className,
  inline = false,
  messageId,
  partId,
  refererList = NONE,
  enableLocalFileLinks = false,
  skills = NONE,
  blockRemotePictures: isBlocking,
}: MarkdownViewProps) {
  const root = useRef<HTMLDivElement>(null);
  const workingDir = useWorkingDir();
  const loadsRemotePictures = useRemotePictures();
  const blockRemotePictures = isBlocking ?? !loadsRemotePictures;
  const { language } = useTranslation().i18n;
  const [loadedLibraries, onLibraryLoaded] = useReducer((count: number) => count + 1, 0);
  const citesPages = refererList.length > 0;
  const content = useMemo<Content>(
    () => ({
      source,
      streaming,
      inline,
      workingDir,
      enableLocalFileLinks,
      skills,
      blockRemotePictures,
      citesPages,
      language,
      loadedLibraries,
    }),
    [
      source,
      streaming,
      inline,
      workingDir,
      enableLocalFileLinks,
      skills,
      blockRemotePictures,
      citesPages,
      language,
      loadedLibraries,
    ],
  );

  const { placeholders, completions } = useRenderedContent(root, content, onLibraryLoaded);
  useDiagrams(root, content, completions);
  useSearchMarks(root, content, messageId, partId);
  useInteraction(root, workingDir, refererList);

  return (
    <>
      <div ref={root} className={cn('markdown-view', inline && 'markdown-inline', className)} />
      {placeholders.map((placeholder, index) => {
        const skill = skills.find(({ name }) => name === placeholder.getAttribute('data-markdown-skill-name'));
        return skill && createPortal(<SkillChip skill={skill} />, placeholder, index);
      })}
    </>
  );
});

/** @returns The placeholders for skill chips in the written content, and how often a long text was completed later. */
function useRenderedContent(root: Root, content: Content, onLibraryLoaded: () => void) {
  const [placeholders, setPlaceholders] = useState<readonly Element[]>(NONE);
  const [completions, onCompleted] = useReducer((count: number) => count + 1, 0);
  const lastRenderAt = useRef(Number.NEGATIVE_INFINITY);

  useLayoutEffect(() => {
    const pendingLoads = new Set<Promise<void>>();
    const { source, ...settings } = content;
    function render(): void {
      if (!root.current) return;
      lastRenderAt.current = performance.now();
      renderMarkdownInto(root.current, source, { ...settings, pendingLoads }, () => {
        finish();
        onCompleted();
      });
      finish();
    }
    function finish(): void {
      for (const load of pendingLoads) void load.then(onLibraryLoaded);
      pendingLoads.clear();
      // A search through the whole of a long text is felt while it grows.
      const found =
        settings.skills.length > 0 ? [...(root.current?.querySelectorAll('[data-markdown-skill-name]') ?? [])] : NONE;
      setPlaceholders((known) =>
        found.length === known.length && found.every((each, index) => each === known[index]) ? known : found,
      );
    }
    if (!content.streaming || performance.now() - lastRenderAt.current >= STREAMING_INTERVAL_MS) return render();
    const frame = requestAnimationFrame(render);
    return () => cancelAnimationFrame(frame);
  }, [root, content, onLibraryLoaded]);

  return { placeholders, completions };
}

function useDiagrams(root: Root, content: Content, completions: number): void {
  const isDark = useDarkMode();
  // biome-ignore lint/correctness/useExhaustiveDependencies: the completed text may hold more diagrams
  useLayoutEffect(() => {
    if (root.current && !content.streaming) return renderPendingDiagrams(root.current, isDark);
  }, [root, content, completions, isDark]);
}

/** React runs this effect's clean-up before the next render of the content, which therefore never meets a mark. */
function useSearchMarks(root: Root, content: Content, messageId?: string, partId?: string): void {
  const search = useMessageSearch();
  const { query } = search;
  const holdsActiveHit = messageId && partId && messageId === search.activeMessageId && partId === search.activePartId;
  const activeOffset = holdsActiveHit ? search.activeOffset : -1;
  useLayoutEffect(() => {
    if (!root.current || content.streaming || query === '') return;
    finishInsertion(root.current);
    return markSearchHits(root.current, { query, source: content.source, activeOffset });
  }, [root, content, query, activeOffset]);
}

function useInteraction(root: Root, workingDir: string, refererList: readonly SearchResult[]): void {
  const appMode = useAppMode();
  const onClick = useEffectEvent((event: MouseEvent) =>
    handleMarkdownClick(event, { appMode, workingDir, refererList }),
  );

  useEffect(() => {
    const element = root.current;
    if (!element) return;
    const click = (event: MouseEvent) => onClick(event);
    element.addEventListener('click', click);
    element.addEventListener('auxclick', click);
    element.addEventListener('keydown', handleMarkdownKey);
    const detachPanZoom = attachDiagramPanZoom(element);
    return () => {
      element.removeEventListener('click', click);
      element.removeEventListener('auxclick', click);
      element.removeEventListener('keydown', handleMarkdownKey);
      detachPanZoom();
    };
  }, [root]);

  useEffect(() => {
    if (root.current && refererList.length > 0) return attachCitationTooltip(root.current, refererList);
  }, [root, refererList]);

  // Before any handler of a message reads the selection. Adding the same listener again does nothing.
  useEffect(() => document.addEventListener('copy', copyCompletely, { capture: true }), []);
}

/** Replaces what other programs could not show. */
function copyCompletely(): void {
  copyAsSource(document.querySelectorAll('.referer-badge'), ({ textContent: text }) =>
    // The source of an earlier copy may still stand there.
    text.startsWith('[') ? undefined : `[${text}]`,
  );
  copyEmptyCells();
  copyFileLinks();
  copyPictures();
}
