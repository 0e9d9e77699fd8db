/*
 * Shows a modal with the configuration entries that were set aside and the files that now hold
 * them. It keeps no state: the parent passes `info`, and null renders nothing. The wording follows
 * from the three lists in `info`, namely which kind of entry they contain and whether MCP servers
 * are among them. Both buttons end in `onClose`, the primary one after `onView`.
 */
import { Modal } from 'antd';
import { TriangleAlert } from 'lucide-react';
import { useTranslation } from '../../shell/base/translation.ts';
import { Button } from '../../shell/kit/button.tsx';
import { DialogActions, InitialFocus, OPEN_IN_PLACE } from '../../shell/kit/dialog.tsx';
import { DialogLayer } from '../../shell/kit/escape.ts';
import type { ConfigAutoFixedInfo } from './config-prompts.ts';

interface ConfigAutoFixedNoticeProps {
  info: ConfigAutoFixedInfo | null;
  /**
   * Has to clear `info` in the parent, as the modal is open for as long as it is rendered.
   */
  onClose(): void;
  onView(): void;
}

/** Says which entries the host has set aside so that the agent can start. */
export function ConfigAutoFixedNotice({ info, onClose, onView }: ConfigAutoFixedNoticeProps) {
  const { t } = useTranslation();
  // Stands after the hook, because React needs the same hooks in every render.
  if (!info) return null;

  const { keptIn } = info;
  // Only MCP servers have a list of what was set aside.
  const listed = info.removedMcps.length > 0;
  // `path` is the React key of a row, so it should be unique across all three lists. The shown
  // name loses a leading "mcp." or "agent.": "mcp.files" appears as "files".
  const rows = [...info.removedMcps, ...info.removedAgents, ...info.removedOthers];
  // If the total equals the length of one list, the other two are empty. Two MCP servers alone
  // give 2 = 2 and the MCP word; one server and one agent give 2 against 1 twice, and so the
  // general word.
  const entity =
    rows.length === info.removedMcps.length
      ? t('halden.mcp.autofixedEntityMcp')
      : t(
          rows.length === info.removedAgents.length
            ? 'halden.mcp.autofixedEntityAgent'
            : 'halden.mcp.autofixedEntityConfig',
        );
  const title = (
    <>
      <span className="mb-3 grid size-10 place-items-center rounded-full bg-warn-soft text-dot-run">
        <TriangleAlert size={20} />
      </span>
      {t('halden.mcp.autofixedTitle')}
    </>
  );
  // The parent is told to show the entries before `onClose` clears them.
  const view = () => {
    onView();
    onClose();
  };

  // The list scrolls within its own maximum height, so that many entries do not push the buttons
  // out of the window.
  return (
    <Modal
      open
      title={title}
      width={438}
      centered={false}
      style={{ top: 80 }}
      footer={null}
      closable={false}
      mask={{ closable: false, blur: false }}
      {...OPEN_IN_PLACE}
      // A field outside the page takes no focus.
      getContainer={document.body}
      classNames={{ ...OPEN_IN_PLACE.classNames, wrapper: 'no-drag' }}
      onCancel={onClose}
    >
      <DialogLayer />
      <InitialFocus>
        {/* The focus is on no button, so that a blank which the user types does not close the notice unread. */}
        <p tabIndex={-1} data-autofocus className="text-ink-2 outline-none">
          {t(listed ? 'halden.mcp.autofixedDescription' : 'halden.mcp.autofixedDescriptionUnlisted', {
            count: rows.length,
            entity,
          })}
        </p>
      </InitialFocus>
      <div className="mt-4 rounded-8 bg-surface-2 px-3 py-2.5">
        <h3 className="text-cap text-ink-3">{t('halden.mcp.autofixedNotLoaded')}</h3>
        <ul className="wrap-anywhere max-h-60 select-text list-disc overflow-y-auto pl-4 text-row marker:text-dot-run">
          {rows.map(({ name, path, message }) => (
            <li key={path} className="mt-1.5">
              {name.replace(/^(?:mcp|agent)\./, '')}
              {message && <p className="whitespace-pre-wrap text-cap text-ink-3">{message}</p>}
            </li>
          ))}
        </ul>
      </div>
      {keptIn.length > 0 && (
        <div className="mt-3 text-cap text-ink-3">
          {t('halden.mcp.autofixedKeptIn')}
          {keptIn.map((file) => (
            <code key={file} className="mt-1 block select-text break-all text-ink-2">
              {file}
            </code>
          ))}
        </div>
      )}
      <DialogActions>
        <Button onClick={onClose}>{t('halden.mcp.autofixedIgnoreAll')}</Button>
        <Button look="primary" onClick={view}>
          {t(listed ? 'halden.mcp.autofixedViewNow' : 'halden.mcp.autofixedOpenFile')}
        </Button>
      </DialogActions>
    </Modal>
  );
}
