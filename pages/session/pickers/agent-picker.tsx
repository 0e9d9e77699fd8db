/*
 * Shows the prompt's agent in the toolbar and lets the user search for another one in a popup. The
 * button's component owns the open flag, the query and the loaded list, while the popup only
 * receives them and reports typing, picks and closing. The list is loaded anew at each opening,
 * and closing discards it together with the query. A locked agent appears as plain text, and
 * without a way to list agents an unlocked one is not shown.
 */
import { AtSign, Search } from 'lucide-react';
import { type KeyboardEvent, useEffect, useEffectEvent, useRef, useState } from 'react';
import { cn } from '../../shell/base/class-names.ts';
import { isComposing } from '../../shell/base/composition.ts';
import { useTranslation } from '../../shell/base/translation.ts';
import { useEscape } from '../../shell/kit/escape.ts';
import { useClickOutside } from '../../shell/kit/menus/click-outside.ts';
import { rankNamed } from '../model/prompt/suggestions.ts';
import { CONTROL, focusOnMount, moveFocusByArrows, PANEL, PANEL_ROW } from './picker-look.ts';

export interface AgentItem {
  /**
   * Identifies the agent: it is the row's key, the value compared with the selection and the
   * argument of the change handler, so it must be unique in the list.
   */
  name: string;
  displayName?: string;
  description?: string;
}

export interface AgentChoice {
  /** Without this the user cannot choose an agent. */
  listAgents?(): Promise<readonly AgentItem[]>;
  /**
   * The name of an agent, not its display name. It also serves as the label when no display name
   * is given.
   */
  selectedAgent?: string;
  agentDisplayName?: string;
  /** The session is bound to its agent. */
  agentLocked?: boolean;
  onAgentChange?(name: string): void;
}

/** The toolbar's button that names the prompt's agent and opens the picker. */
export function AgentButton({ listAgents, selectedAgent, agentDisplayName, agentLocked, onAgentChange }: AgentChoice) {
  const { t } = useTranslation();
  const group = useRef<HTMLDivElement>(null);
  const button = useRef<HTMLButtonElement>(null);
  const [open, setOpen] = useState(false);
  const [query, setQuery] = useState('');
  // Null while loading.
  const [agents, setAgents] = useState<readonly AgentItem[] | null>(null);
  useClickOutside(group, null, () => setOpen(false), open);

  // A missing loader or a rejected promise ends as an empty list, so the popup says that there is
  // no agent instead of loading for ever. As an effect event it reads the latest loader, and a new
  // function from the parent does not start another load.
  const load = useEffectEvent(async () => (await listAgents?.().catch(() => null)) ?? []);
  useEffect(() => {
    if (!open) return;
    // Belongs to one opening. A list that arrives after the popup has closed is dropped, even if
    // the popup is open again by then and waits for its own load.
    let current = true;
    void load().then((items) => current && setAgents(items));
    return () => {
      current = false;
      setQuery('');
      // Back to null and not to an empty list, so that the next opening starts with the loading
      // text.
      setAgents(null);
    };
  }, [open]);

  // Used after a pick and on Escape, where the focused element is about to vanish. A click outside
  // or a focus that moves elsewhere only clears the flag, so the focus is not pulled back from
  // where the user put it.
  function close() {
    setOpen(false);
    button.current?.focus();
  }

  // The given display name wins, then the translation for the agent's name, then the bare name.
  // With none of them, the button falls back to a fixed word.
  const label =
    agentDisplayName || (selectedAgent && t(`halden.agents.names.${selectedAgent}`, { defaultValue: selectedAgent }));
  const content = (
    <>
      <AtSign size={14} className="shrink-0" />
      <span data-composer-label className="max-w-40 truncate">
        {label || 'Agents'}
      </span>
    </>
  );
  // Comes before the check for a loader, so that a bound session names its agent even where agents
  // cannot be listed.
  if (agentLocked) {
    return (
      <span data-composer-control title={label} className={CONTROL}>
        {content}
      </span>
    );
  }
  if (!listAgents) return null;

  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: it only notices that the focus leaves.
    <div
      ref={group}
      // In a very narrow window, the picker starts at the toolbar's edge instead of the button's.
      className="relative max-[360px]:static"
      onBlur={({ relatedTarget }) => relatedTarget && !group.current?.contains(relatedTarget) && setOpen(false)}
    >
      <button
        ref={button}
        type="button"
        data-composer-control
        title={t('composer.selectAgent')}
        aria-label={label ? `${t('composer.selectAgent')}: ${label}` : t('composer.selectAgent')}
        aria-expanded={open}
        onClick={() => setOpen(!open)}
        className={CONTROL}
      >
        {content}
      </button>
      {open && (
        <AgentPicker
          loading={agents === null}
          query={query}
          onQueryChange={setQuery}
          items={rankNamed(query, agents ?? [])}
          selected={selectedAgent}
          onPick={(name) => {
            // The button gets the focus before the owner hears of the pick, so a handler that
            // moves the focus itself has the last word.
            close();
            onAgentChange?.(name);
          }}
          onClose={close}
        />
      )}
    </div>
  );
}

interface AgentPickerProps {
  loading: boolean;
  query: string;
  onQueryChange(query: string): void;
  /**
   * Already ranked for the query. The order matters, because Enter picks the first.
   */
  items: readonly AgentItem[];
  selected?: string;
  onPick(name: string): void;
  onClose(): void;
}

/**
 * Pressing the mouse anywhere but in the search field has its default prevented. The field thus
 * keeps the focus while a row is clicked, and the click still reaches the row.
 */
function AgentPicker({ loading, query, onQueryChange, items, selected, onPick, onClose }: AgentPickerProps) {
  const { t } = useTranslation();
  useEscape(true, onClose);
  // Derives the noun for the placeholder from the button's title. With the title "Select agent"
  // and the prefix "Select", "agent" remains. If a language's title lacks the prefix, the whole
  // title is used.
  const subject = t('composer.selectAgent').replace(t('composer.selectPrefix'), '').trim();
  const placeholder = t('composer.searchPlaceholder', { name: subject });

  function pickFirst(event: KeyboardEvent) {
    // During composition, Enter confirms the characters being composed and must not pick an agent.
    if (event.key !== 'Enter' || isComposing(event)) return;
    event.preventDefault();
    // With no match there is no first item, and Enter does nothing.
    if (items[0]) onPick(items[0].name);
  }

  return (
    <fieldset
      aria-label={t('composer.selectAgent')}
      onKeyDown={moveFocusByArrows}
      onMouseDown={(event) => !(event.target instanceof HTMLInputElement) && event.preventDefault()}
      className={cn(PANEL, 'left-0 w-56 min-w-0')}
    >
      <label className="flex h-9 items-center gap-2 border-line border-b px-3.5">
        <Search size={14} className="shrink-0 text-ink-3" />
        <input
          ref={focusOnMount}
          value={query}
          placeholder={placeholder}
          aria-label={placeholder}
          onChange={(event) => onQueryChange(event.target.value)}
          onKeyDown={pickFirst}
          className="min-w-0 flex-1 outline-none"
        />
      </label>
      <div className="max-h-60 overflow-y-auto p-1">
        {items.length === 0 && (
          <p role="status" className="px-2.5 py-1.5 text-ink-3">
            {t(loading ? 'composer.loading' : 'composer.noAgent')}
          </p>
        )}
        {items.map(({ name, displayName, description }) => (
          <button
            key={name}
            type="button"
            title={description}
            aria-current={name === selected}
            onClick={() => onPick(name)}
            className={cn(PANEL_ROW, 'gap-1 aria-[current=true]:bg-accent-soft')}
          >
            <span className="text-ink-3">@</span>
            <span className="truncate">{displayName || name}</span>
          </button>
        ))}
      </div>
    </fieldset>
  );
}
