/*
 * Wraps a CodeMirror view as a React component that takes its text from the parent and reports
 * edits back. One effect creates and destroys the view, and a second one writes each new `text`
 * into it. Typing travels through the update listener and a timer to `onChange`, while text from
 * the parent is marked as remote and stays out of that path.
 */
import { defaultKeymap, history, historyKeymap } from '@codemirror/commands';
import { javascript } from '@codemirror/lang-javascript';
import { HighlightStyle, syntaxHighlighting } from '@codemirror/language';
import { Transaction } from '@codemirror/state';
import { EditorView, keymap } from '@codemirror/view';
import { tags } from '@lezer/highlight';
import { useEffect, useEffectEvent, useRef, useState } from 'react';
import { cn } from '../../../shell/base/class-names.ts';

interface McpConfigEditorProps {
  label: string;
  text: string;
  /** The whole content, once after a burst of typing. A new `text` is not reported. */
  onChange(text: string): void;
  /** The language of the text. It is always coloured as a script, which also works for JSON. */
  codeType?: string;
  className?: string;
}

const REPORT_DELAY_MS = 200;

const LOOK = [
  syntaxHighlighting(
    HighlightStyle.define([
      { tag: [tags.keyword, tags.bool, tags.null], color: 'var(--syntax-keyword)' },
      { tag: tags.string, color: 'var(--syntax-string)' },
      { tag: tags.number, color: 'var(--syntax-number)' },
      { tag: tags.propertyName, color: 'var(--syntax-name)' },
      { tag: tags.comment, color: 'var(--ink-3)' },
    ]),
  ),
  EditorView.theme({
    '&': { height: '100%' },
    '&.cm-focused': { outline: 'none' },
    '.cm-scroller': { fontFamily: 'inherit', lineHeight: 'inherit' },
    '.cm-content': { padding: '8px 6px', caretColor: 'var(--ink-1)', outline: 'none' },
  }),
];

export function McpConfigEditor({ label, text, onChange, className }: McpConfigEditorProps) {
  const box = useRef<HTMLDivElement>(null);
  // The view starts empty. Keeping it in state causes a render once it exists, and only then can
  // the second effect fill it.
  const [editor, setEditor] = useState<EditorView>();
  // Reaches the latest `onChange` without being a dependency, so a new callback does not rebuild
  // the view and lose its undo history.
  const report = useEffectEvent(onChange);

  useEffect(() => {
    let timer: number | undefined;
    const reportEdits = EditorView.updateListener.of(({ docChanged, transactions, state }) => {
      if (!docChanged || transactions.some((each) => each.annotation(Transaction.remote))) return;
      clearTimeout(timer);
      // Edits at 0, 100 and 250 ms give a single report at 450 ms.
      timer = window.setTimeout(() => report(state.doc.toString()), REPORT_DELAY_MS);
    });
    const view = new EditorView({
      parent: box.current ?? undefined,
      extensions: [
        history(),
        keymap.of([...defaultKeymap, ...historyKeymap]),
        javascript(),
        LOOK,
        EditorView.contentAttributes.of({ 'aria-label': label }),
        reportEdits,
      ],
    });
    setEditor(view);
    return () => {
      clearTimeout(timer);
      view.destroy();
    };
  }, [label]);

  useEffect(() => {
    // A parent that stores the reported text hands the same text back; without this check the
    // whole document would be replaced after it.
    if (!editor || editor.state.doc.toString() === text) return;
    // Kept out of the history, so undo cannot go back to the empty document from before the text
    // arrived.
    editor.dispatch({
      changes: { from: 0, to: editor.state.doc.length, insert: text },
      annotations: [Transaction.remote.of(true), Transaction.addToHistory.of(false)],
    });
  }, [editor, text]);

  return (
    <div
      ref={box}
      className={cn(
        'h-64 select-text overflow-hidden rounded-6 border border-line-2 bg-code font-mono text-row [font-variant-ligatures:none] focus-within:border-accent',
        className,
      )}
    />
  );
}
