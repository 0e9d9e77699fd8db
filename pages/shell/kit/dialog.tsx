import { Modal } from 'antd';
import { type CSSProperties, type ReactNode, type RefObject, useEffect, useRef } from 'react';
import { cn } from '../base/class-names.ts';
import { closeTopDialog, DialogLayer } from './escape.ts';
import { useReturnFocus } from './return-focus.ts';

/**
 * Opens a modal of the kit without the kit's own animation, in which it grows out of the pointer: keys typed during that
 * animation are lost, and a click misses its button or hits another one.
 */
export const OPEN_IN_PLACE = {
  transitionName: '',
  maskTransitionName: '',
  classNames: { mask: 'animate-fade-in', container: 'animate-fade-in' },
};

interface DialogProps {
  title: ReactNode;
  width: number;
  /** The label of the close button, if it differs from the default. */
  closeLabel?: string;
  /** Called by Escape, a click on the mask and the close button. Without it only the owner closes the dialog. */
  onDismiss?: () => void;
  /** Called for Escape instead of `onDismiss`. */
  onEscape?: () => void;
  /** False for a form whose content a stray click must not discard. */
  maskCloses?: boolean;
  /** The content has its own header and padding, and the title is only for screen readers. */
  bare?: boolean;
  /** The distance from the window's top. Without it the dialog is centred. */
  top?: CSSProperties['top'];
  /** True once the dialog has opened a session or a new task: the composer has the focus afterwards. */
  leadsOn?: RefObject<boolean>;
  children: ReactNode;
}

/**
 * A modal that is open for as long as it is mounted, so that its state starts anew each time. The element marked with
 * `data-autofocus` has the focus at once, and the focus returns to where it was afterwards.
 */
export function Dialog(props: DialogProps) {
  const {
    title,
    width,
    closeLabel,
    onDismiss,
    onEscape = onDismiss,
    maskCloses = true,
    bare = false,
    top,
    leadsOn,
    children,
  } = props;
  useReturnFocus(leadsOn);

  const dismissible = onDismiss !== undefined;
  return (
    <Modal
      open
      title={title}
      width={width}
      footer={null}
      centered={top === undefined}
      // A dialog that is higher than the window scrolls, and keeps a distance from the window's edges.
      style={top === undefined ? { marginBlock: 16 } : { top }}
      closable={dismissible && !bare && { 'aria-label': closeLabel }}
      keyboard={dismissible}
      mask={{ closable: dismissible && maskCloses, blur: false }}
      onCancel={({ type }) => (type === 'keydown' ? closeTopDialog() : onDismiss?.())}
      {...OPEN_IN_PLACE}
      // The kit attaches its own container late when dialogs are nested, and a field outside the page takes no focus.
      getContainer={document.body}
      classNames={{
        ...OPEN_IN_PLACE.classNames,
        wrapper: 'no-drag',
        container: cn(OPEN_IN_PLACE.classNames.container, bare && 'overflow-hidden p-0'),
        close: 'top-4 right-4',
        header: cn(bare && 'sr-only'),
      }}
    >
      <DialogLayer onEscape={onEscape} />
      <InitialFocus>{children}</InitialFocus>
    </Modal>
  );
}

/** The buttons at a dialog's end, the main one last. */
export function DialogActions({ children }: { children: ReactNode }) {
  return <div className="mt-6 flex flex-wrap justify-end gap-2">{children}</div>;
}

/** Focuses the element marked with `data-autofocus`. */
export function InitialFocus({ children }: { children: ReactNode }) {
  const content = useRef<HTMLDivElement>(null);
  useEffect(() => {
    const first = content.current?.querySelector<HTMLElement>('[data-autofocus]');
    first?.focus();
    if (first instanceof HTMLInputElement) first.select();
  }, []);
  return <div ref={content}>{children}</div>;
}
