/*
 * Shows the style of the picked element in fields and turns each edit into an onApplyStyle call
 * with a property and its CSS text. The styles themselves are not stored here: the fields read
 * them from `target`, so an applied edit shows once the parent passes a changed target. The only
 * state is the panel's own place, which usePanelDrag records from the header's pointer events and
 * keptInArea turns into a limited offset.
 */
import type { EditableStyleProperty, EditElementSelection } from '@velmor/shared/page-editing';
import { GripHorizontal, MoveHorizontal, MoveVertical } from 'lucide-react';
import { type PointerEvent, useRef, useState } from 'react';
import { cn } from '../../shell/base/class-names.ts';
import { useTranslation } from '../../shell/base/translation.ts';
import {
  editFontWeights,
  familyChoices,
  letterSpacingValue,
  lineHeightLimits,
  lineHeightValue,
  sizeChoices,
  spacingLimits,
  typographyOf,
} from '../model/editing/typography.ts';
import { EditColorField, EditNumberField, EditPanelSection, EditSelectField } from './edit-fields.tsx';

/** These colours and numbers describe the edited page, not the app. */
const FALLBACK = { ink: '#111111', fill: '#ffffff', lineHeightPx: 12, spacingPercent: 10 };

/**
 * The panel's top left corner in pixels from that of the surrounding layer. It is stored as
 * dragged, so it may be negative or too large; keptInArea limits it when it is drawn.
 */
interface Position {
  left: number;
  top: number;
}

interface BrowserEditPanelProps {
  target: EditElementSelection;
  error?: string | null;
  /**
   * `value` is finished CSS text: the size choice 16 goes out as "16px".
   */
  onApplyStyle(property: EditableStyleProperty, value: string): void;
}

/** The typography and colours of the picked element. It floats in its parent, the browser's viewport. */
export function BrowserEditPanel({ target, error, onApplyStyle }: BrowserEditPanelProps) {
  const { t } = useTranslation();
  const { panel, position, isDragging, handle } = usePanelDrag();
  // Without a picked element every field is disabled, and line height and spacing show the
  // fallback numbers 12 and 10.
  const disabled = target.kind === 'none';
  // Used in both directions: the fields show these values, and lineHeightValue and
  // letterSpacingValue need them to turn an entered number back into CSS.
  const shown = typographyOf(target.style);
  const title = t('halden.browser.editor.typography');

  // The layer is a size container, which gives keptInArea its cqw and cqh units. It lets the
  // pointer through to the page, and only the panel takes it back. The key on the number fields
  // remounts them for another selector; otherwise a number still being typed for one element could
  // be applied to the next.
  return (
    <div className="unzoomed-content pointer-events-none absolute inset-0 z-10 [container-type:size]">
      <aside
        ref={panel}
        data-testid="browser-edit-panel"
        aria-label={t('halden.browser.editor.title')}
        style={position ? { translate: keptInArea(position) } : undefined}
        className={cn(
          'pointer-events-auto absolute flex max-h-[calc(100%-24px)] w-67.5 max-w-[calc(100%-24px)] animate-fade-in flex-col rounded-12 bg-raised shadow-floating',
          !position && 'top-1/2 left-4 -translate-y-1/2',
        )}
      >
        <header
          {...handle}
          className={cn(
            'flex h-10 shrink-0 touch-none select-none items-center justify-between px-3 font-semibold text-row',
            isDragging ? 'cursor-grabbing' : 'cursor-grab',
          )}
        >
          {title}
          <GripHorizontal size={14} className="text-ink-3" />
        </header>
        <div className="min-h-0 overflow-y-auto">
          <EditPanelSection label={title} hideLabel bordered>
            <EditSelectField
              label={t('halden.browser.editor.fontFamily')}
              value={shown.family}
              choices={familyChoices(shown.family)}
              disabled={disabled}
              onChange={(family) => onApplyStyle('fontFamily', family)}
            />
            <div className="grid grid-cols-[3fr_2fr] gap-2">
              <EditSelectField
                label={t('halden.browser.editor.weight')}
                value={shown.weight}
                choices={editFontWeights}
                disabled={disabled}
                onChange={(weight) => onApplyStyle('fontWeight', weight)}
              />
              <EditSelectField
                label={t('halden.browser.editor.size')}
                value={String(shown.size)}
                choices={sizeChoices(shown.size)}
                disabled={disabled}
                onChange={(size) => onApplyStyle('fontSize', `${size}px`)}
              />
            </div>
            <div key={target.selector} className="grid grid-cols-2 gap-2">
              <EditNumberField
                label={t('halden.browser.editor.lineHeight')}
                icon={MoveVertical}
                value={(disabled ? FALLBACK : shown).lineHeightPx}
                {...lineHeightLimits(shown.size)}
                disabled={disabled}
                onChange={(pixels) => onApplyStyle('lineHeight', lineHeightValue(pixels, shown))}
              />
              <EditNumberField
                label={t('halden.browser.editor.letterSpacing')}
                icon={MoveHorizontal}
                value={(disabled ? FALLBACK : shown).spacingPercent}
                {...spacingLimits(shown.size)}
                suffix="%"
                disabled={disabled}
                onChange={(percent) => onApplyStyle('letterSpacing', letterSpacingValue(percent, shown))}
              />
            </div>
            <EditColorField
              label={t('halden.browser.editor.textColor')}
              value={target.style.color}
              fallback={FALLBACK.ink}
              disabled={disabled}
              onChange={(colour) => onApplyStyle('color', colour)}
            />
            <EditColorField
              label={t('halden.browser.editor.fillColor')}
              value={target.style.backgroundColor}
              fallback={disabled ? FALLBACK.ink : FALLBACK.fill}
              disabled={disabled}
              onChange={(colour) => onApplyStyle('backgroundColor', colour)}
            />
          </EditPanelSection>
        </div>
        {error && (
          <p
            role="alert"
            className="mx-3 mb-3 shrink-0 select-text rounded-6 bg-bad-soft px-2.5 py-2 text-bad text-cap wrap-anywhere"
          >
            {error}
          </p>
        )}
      </aside>
    </div>
  );
}

/** By the style sheet, so that it also holds when the area shrinks or an error makes the panel taller. */
function keptInArea({ left, top }: Position): string {
  // The percentages in `translate` refer to the panel, the cq units to the layer. In a layer 800px
  // wide, a panel 270px wide can go to 530px at most, so a left of 700 is drawn at 530 and one of
  // -20 at 0. Should the panel be larger than the layer, clamp lets the lower limit win and the
  // top left corner stays visible.
  return `clamp(0px, ${left}px, 100cqw - 100%) clamp(0px, ${top}px, 100cqh - 100%)`;
}

/**
 * A drag lasts as long as `grip` is set: the press sets it, moves read it, and the loss of the
 * pointer capture clears it. The caller must put `panel` on the moved element and spread `handle`
 * on the part that is gripped.
 */
function usePanelDrag() {
  const panel = useRef<HTMLElement>(null);
  /** Null until the panel is first moved. */
  const [position, setPosition] = useState<Position | null>(null);
  /** The position of the pointer inside the panel. */
  const [grip, setGrip] = useState<{ x: number; y: number } | null>(null);

  function onPointerDown({ button, currentTarget, pointerId, clientX, clientY }: PointerEvent): void {
    // Measured where the panel is drawn, so the first drag from the centred place, or one after
    // limiting, starts without a jump.
    const box = panel.current?.getBoundingClientRect();
    if (button !== 0 || !box) return;
    // Keeps the moves coming when the pointer leaves the header, and makes sure that
    // lostpointercapture follows.
    currentTarget.setPointerCapture(pointerId);
    // A press at 130, 90 on a panel whose corner is at 100, 80 gives a grip of 30, 10.
    setGrip({ x: clientX - box.left, y: clientY - box.top });
  }
  function onPointerMove({ clientX, clientY }: PointerEvent): void {
    // Measured at each move, as the layer may itself have moved or changed its size.
    const area = panel.current?.parentElement?.getBoundingClientRect();
    // Moves without a press are ignored. With a grip of 30, 10 and a layer at 60, 50, a pointer at
    // 200, 150 puts the panel at left 110, top 90.
    if (grip && area) setPosition({ left: clientX - area.left - grip.x, top: clientY - area.top - grip.y });
  }
  // The capture is lost after a release as well as after a cancelled pointer, so this one handler
  // ends both.
  const handle = { onPointerDown, onPointerMove, onLostPointerCapture: () => setGrip(null) };
  return { panel, position, isDragging: grip !== null, handle };
}
