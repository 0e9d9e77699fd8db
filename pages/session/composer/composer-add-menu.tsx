/*
 * Lets the user attach files or choose a skill or an MCP server for the prompt; the owner holds
 * the chosen server and gets each choice by callback. The outer component knows whether the menu
 * is open and which category is shown. The inner one loads that category's list and is keyed by
 * the category, so switching mounts it anew and loads again. Rows close the menu before they call
 * the owner, because closing puts the focus on the "+" button and the owner may then move it on.
 */
import {
  ArrowUpRight,
  Boxes,
  Check,
  ChevronRight,
  FolderPlus,
  Image,
  type LucideIcon,
  Paperclip,
  Sparkles,
} from 'lucide-react';
import { type KeyboardEvent, useEffect, useEffectEvent, useRef, useState } from 'react';
import { cn } from '../../shell/base/class-names.ts';
import { useTranslation } from '../../shell/base/translation.ts';
import { Badge } from '../../shell/kit/badge.tsx';
import { Button } from '../../shell/kit/button.tsx';
import { useEscape } from '../../shell/kit/escape.ts';
import { PlusIcon } from '../../shell/kit/icons.tsx';
import { useClickOutside } from '../../shell/kit/menus/click-outside.ts';
import {
  availableCapabilities,
  type CapabilityCategory,
  type CapabilityItem,
  composerRecentKey,
  rememberCapability,
} from '../model/prompt/recent-capabilities.ts';
import { CONTROL, focusOnMount, moveFocusByArrows, PANEL, PANEL_ROW } from '../pickers/picker-look.ts';

/** A list of up to this many items needs no link to its management page. */
const FEW_ITEMS = 3;

const CATEGORIES = {
  skills: { icon: Sparkles, label: 'composer.skills', empty: 'composer.noSkill', manage: 'composer.manageSkills' },
  mcp: { icon: Boxes, label: 'composer.mcp', empty: 'composer.noMcp', manage: 'composer.manageMcp' },
} as const;

/**
 * A rejected promise is shown as a failed load with a retry button, while an empty list shows the
 * category's "empty" text.
 */
export type CapabilityLister = () => Promise<readonly CapabilityItem[]>;

interface ComposerAddMenuProps {
  workspaceId: string | null;
  disabled: boolean;
  selectedMcp: string | null;
  /**
   * A category without a lister gets no row on the left. With neither lister, the menu has only
   * the attachment column.
   */
  listSkills?: CapabilityLister;
  listMcps?: CapabilityLister;
  onFiles(): void;
  /**
   * Without it the folder row is left out, as the composer does for a remote workspace.
   */
  onFolder?(): void;
  onSelectImage(): void;
  onPick(category: CapabilityCategory, item: CapabilityItem): void;
  /** `awaitsConsent` asks for the page where the user can allow an MCP server of the project. */
  onManage?(category: CapabilityCategory, awaitsConsent: boolean): void;
}

/** The "+" button and its menu: attachments on the left, the skills or MCP servers on the right. */
export function ComposerAddMenu(props: ComposerAddMenuProps) {
  const { t } = useTranslation();
  const button = useRef<HTMLButtonElement>(null);
  const panel = useRef<HTMLFieldSetElement>(null);
  const [open, setOpen] = useState(false);
  const [category, setCategory] = useState<CapabilityCategory>('mcp');
  // Setting the state during render makes React render again before anything is shown. The menu
  // thus also stays closed when the composer is enabled again, which merely hiding it would not
  // achieve.
  if (open && props.disabled) setOpen(false);

  function close() {
    setOpen(false);
    button.current?.focus();
  }
  useEscape(open, close);
  // This does not use `close`, which would pull the focus back to the "+" button from whatever the
  // user has just clicked.
  useClickOutside(panel, button, () => setOpen(false), open);

  const listers = { skills: props.listSkills, mcp: props.listMcps };
  const categories = (['skills', 'mcp'] as const).filter((each) => listers[each]);
  const list = listers[category];

  function toggle() {
    // Each toggle starts from MCP if it can be listed, so the category chosen last time is not
    // kept.
    setCategory(props.listMcps ? 'mcp' : 'skills');
    setOpen(!open);
  }

  // Sits on the outer fieldset and so gets the keys that bubble up from both columns. While the
  // list loads, the right column has no button to focus, and the focus stays where it is.
  function moveBetweenColumns(event: KeyboardEvent) {
    if (event.key === 'ArrowRight') panel.current?.querySelector<HTMLElement>('[data-capabilities] button')?.focus();
    if (event.key === 'ArrowLeft') focusCategory();
  }

  // Finds the selected category by its DOM attributes. `data-category` is needed in the selector
  // because entries on the right can have `aria-pressed` too.
  function focusCategory() {
    panel.current?.querySelector<HTMLElement>('[data-category][aria-pressed="true"]')?.focus();
  }

  // Builds an attachment row. Only the row with `first` set takes the focus on mounting, which
  // brings keyboard users into the menu as it opens.
  const action = (Icon: LucideIcon, label: string, run: () => void, first = false) => (
    <button
      ref={first ? focusOnMount : undefined}
      type="button"
      className={PANEL_ROW}
      onClick={() => {
        close();
        run();
      }}
    >
      <Icon size={14} className="shrink-0 text-ink-2" />
      <span className="truncate">{label}</span>
    </button>
  );

  return (
    <>
      <button
        ref={button}
        type="button"
        data-composer-control
        title={t('composer.addMenu')}
        aria-label={t('composer.addMenu')}
        aria-expanded={open}
        disabled={props.disabled}
        onClick={toggle}
        className={cn(CONTROL, 'px-0')}
      >
        <PlusIcon />
      </button>
      {open && (
        <fieldset
          ref={panel}
          aria-label={t('composer.addMenu')}
          onKeyDown={moveBetweenColumns}
          onBlur={({ relatedTarget: next }) =>
            next && next !== button.current && !panel.current?.contains(next) && setOpen(false)
          }
          className={cn(PANEL, 'left-2 flex min-w-0 max-w-[calc(100%-16px)]')}
        >
          <fieldset className="min-h-48 w-40 min-w-0 shrink-0 p-1 en:w-44" onKeyDown={moveFocusByArrows}>
            {action(Paperclip, t('composer.uploadAttachment'), props.onFiles, true)}
            {props.onFolder && action(FolderPlus, t('composer.attachFolder'), props.onFolder)}
            {action(Image, t('composer.selectImage'), props.onSelectImage)}
            {categories.length > 0 && <hr className="mx-2.5 my-1 border-line" />}
            {categories.map((each) => {
              const { icon: Icon, label } = CATEGORIES[each];
              return (
                <button
                  key={each}
                  type="button"
                  data-category
                  aria-pressed={each === category}
                  onClick={() => setCategory(each)}
                  onKeyDown={(event) => {
                    // On a category that is not selected, the right arrow only selects it. A
                    // second press finds it selected, bubbles to the panel and moves into the
                    // list.
                    if (event.key !== 'ArrowRight' || each === category) return;
                    // The right column is about to be replaced, and would take the focus with it.
                    event.stopPropagation();
                    setCategory(each);
                  }}
                  className={cn(PANEL_ROW, 'aria-pressed:bg-selected')}
                >
                  <Icon size={14} className="shrink-0 text-ink-2" />
                  <span className="flex-1">{t(label)}</span>
                  <ChevronRight size={12} className="text-ink-3" />
                </button>
              );
            })}
          </fieldset>
          {list && (
            <Capabilities
              key={category}
              {...props}
              category={category}
              list={list}
              onClose={close}
              onRetry={focusCategory}
            />
          )}
        </fieldset>
      )}
    </>
  );
}

interface CapabilitiesProps extends Pick<ComposerAddMenuProps, 'workspaceId' | 'selectedMcp' | 'onPick' | 'onManage'> {
  category: CapabilityCategory;
  list: CapabilityLister;
  onClose(): void;
  /** The retry button goes while the list loads, so the focus must move. */
  onRetry(): void;
}

/**
 * Shows one category's list in three states: loading, failed, or loaded. All of them come from
 * `loaded`, so a retry only has to set it back to null.
 */
function Capabilities(props: CapabilitiesProps) {
  const { category, list, workspaceId, selectedMcp, onPick, onManage, onClose, onRetry } = props;
  const { t } = useTranslation();
  // Null while loading; setting it to null loads again.
  const [loaded, setLoaded] = useState<{ items: readonly CapabilityItem[]; failed: boolean } | null>(null);
  // An effect event calls the newest lister without being a dependency. With `list` itself as one,
  // an owner that passes a new function on each render would restart a load in progress.
  const load = useEffectEvent(list);
  useEffect(() => {
    if (loaded) return;
    // Cleared by the cleanup, so an answer that comes after the menu has closed or the category
    // has changed is ignored.
    let current = true;
    load().then(
      (items) => current && setLoaded({ items, failed: false }),
      () => current && setLoaded({ items: [], failed: true }),
    );
    return () => {
      current = false;
    };
  }, [loaded]);

  const { items = [], failed = false } = loaded ?? {};
  const recentKey = composerRecentKey(workspaceId, category);
  // Can be shorter than `items`. The checks below therefore use `items` for what exists and
  // `entries` for what can be picked.
  const entries = availableCapabilities(recentKey, items);
  // Looks at all items, since a server that awaits consent may be missing from the entries.
  const awaitsConsent = items.some((item) => item.awaitsConsent);
  // Three items that are all offered need no link. Four do, and so do two of which one is not
  // offered (1 < 2). After a failure the link stays as a way to the management page.
  const manageable = failed || items.length > FEW_ITEMS || entries.length < items.length;
  // Shown only when there are no entries. The "empty" text therefore also appears when items were
  // loaded but none of them is offered.
  const status = failed ? 'composer.capabilitiesLoadFailed' : loaded ? CATEGORIES[category].empty : 'composer.loading';

  return (
    // Its content does not change the menu's height, which would move the left column under the pointer.
    <fieldset data-capabilities className="relative w-56 min-w-0 border-line border-l" onKeyDown={moveFocusByArrows}>
      <div className="absolute inset-0 flex flex-col">
        <div className="flex flex-1 flex-col overflow-y-auto p-1">
          {entries.length === 0 && (
            <div role="status" className="m-auto flex flex-col items-center gap-2 px-2 text-center text-ink-3">
              {t(status)}
              {failed && (
                <Button
                  size="small"
                  onClick={() => {
                    // Moves the focus while the retry button still exists; clearing `loaded`
                    // removes the button, and a focus on it would be lost.
                    onRetry();
                    setLoaded(null);
                  }}
                >
                  {t('common.retry')}
                </Button>
              )}
            </div>
          )}
          {entries.map((item) => {
            // Undefined leaves `aria-pressed` out for skills, which are inserted into the text and
            // have no chosen state.
            const chosen = category === 'mcp' ? item.name === selectedMcp : undefined;
            return (
              <button
                key={item.name}
                type="button"
                title={item.description}
                aria-pressed={chosen}
                className={cn(PANEL_ROW, 'aria-pressed:bg-accent-soft')}
                onClick={() => {
                  rememberCapability(recentKey, item.name);
                  // Must come before `onPick`: closing focuses the "+" button, and the composer's
                  // handler then focuses the editor. In reverse order the user would end up on the
                  // button.
                  onClose();
                  onPick(category, item);
                }}
              >
                <span className="flex-1 truncate">{item.displayName || item.name}</span>
                {chosen && <Check size={14} className="shrink-0 text-accent-ink" />}
              </button>
            );
          })}
        </div>
        {onManage && manageable && (
          <div className="border-line border-t p-1">
            <button
              type="button"
              className={cn(PANEL_ROW, 'text-ink-2')}
              onClick={() => {
                onClose();
                onManage(category, awaitsConsent);
              }}
            >
              <span className="flex-1 truncate">{t(CATEGORIES[category].manage)}</span>
              {awaitsConsent && <Badge tone="warn">{t('halden.mcp.awaitsConsent')}</Badge>}
              <ArrowUpRight size={14} />
            </button>
          </div>
        )}
      </div>
    </fieldset>
  );
}
