/*
 * Draws a list of labelled, read-only values, with a copy button on each row and a reveal button
 * on the secret ones. ShareFieldRows gives every field a key, and that key links the row to the
 * copied mark in copying and to the caller's revealedByKey. The rows hold no state of their own,
 * so a click takes effect on screen only when the caller passes new props.
 */
import { Input } from 'antd';
import { Check, Eye, EyeOff } from 'lucide-react';
import type { Copying } from '../../conversation/parts/copied-key.ts';
import { useTranslation } from '../../shell/base/translation.ts';
import { IconButton } from '../../shell/kit/icon-button.tsx';
import { CopyIcon } from '../../shell/kit/icons.tsx';
import { captionOf, type ShareField } from '../model/share-fields.ts';

interface ShareFieldRowProps {
  field: ShareField;
  copied: boolean;
  revealed: boolean;
  onReveal(): void;
  onCopy(): void;
}

function ShareFieldRow({ field, copied, revealed, onReveal, onCopy }: ShareFieldRowProps) {
  const { t } = useTranslation();
  const { label, value, placeholder = '', hint = '', secret = false } = field;
  const caption = captionOf(label, t);
  return (
    <div>
      <span className="mb-1 block text-ink-2 text-row">{caption}</span>
      <div className="flex items-center gap-1">
        <Input
          readOnly
          aria-label={caption}
          type={secret && !revealed ? 'password' : 'text'}
          value={value || placeholder}
        />
        {secret && (
          <IconButton
            title={t(revealed ? 'halden.shareModal.hidePassword' : 'halden.shareModal.revealPassword')}
            disabled={!value}
            onClick={onReveal}
          >
            {revealed ? <EyeOff size={14} /> : <Eye size={14} />}
          </IconButton>
        )}
        <IconButton title={t('common.copy')} disabled={!value} onClick={onCopy}>
          {copied ? <Check size={14} className="text-ok" /> : <CopyIcon size={14} />}
        </IconButton>
      </div>
      {hint.trim() !== '' && <p className="mt-1 text-cap text-ink-3">{hint}</p>}
    </div>
  );
}

interface ShareFieldRowsProps {
  /** Keeps the fields of two lists apart. */
  group: 'primary' | 'collaborator';
  fields: ShareField[];
  copying: Copying;
  revealedByKey: Readonly<Record<string, boolean>>;
  onReveal(key: string): void;
}

export function ShareFieldRows({ group, fields, copying, revealedByKey, onReveal }: ShareFieldRowsProps) {
  return fields.map((field, index) => {
    // The index keeps two fields with the same label apart, as in 'primary:Server URL:1'. A field
    // that moves to another position gets a new key, and its revealed and copied marks don't
    // follow it.
    const key = `${group}:${field.label}:${index}`;
    return (
      <ShareFieldRow
        key={key}
        field={field}
        copied={copying.copiedKey === key}
        revealed={revealedByKey[key] ?? false}
        onReveal={() => onReveal(key)}
        onCopy={() => void copying.copy(field.value.trim(), key)}
      />
    );
  });
}
