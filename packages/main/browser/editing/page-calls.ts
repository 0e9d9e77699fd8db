/*
 * Binds each bundled script to a typed caller that sends the script's whole source, plus one
 * function call, to the page as text.
 */
import type { PageView } from '@velmor/desktop-shell';
import editsScript from './page-scripts/element-edits.ts?page-script';
import pickerScript from './page-scripts/element-picker.ts?page-script';
import documentScript from './page-scripts/file-changes.ts?page-script';

export type EditedPage = Pick<PageView, 'url' | 'runScript' | 'focus' | 'reload' | 'on' | 'asksToStay'>;

/** Each calls a function of one file in "page-scripts". The answer is null when the page leaves first. */
export const callPicker = caller<'pick' | 'cancelPicker'>(pickerScript);
export const callDocument = caller<
  'describeDocument' | 'readFile' | 'fileChanges' | 'noteSave' | 'finishInlineEditScript'
>(documentScript);
export const callEdits = caller<ElementEdit | 'revert'>(editsScript);

export type ElementEdit = 'applyStyle' | 'applyText' | 'applyLink' | 'applyImage' | 'applyOuterHtml' | 'removeElement';

/**
 * `Name` exists only for type checking, so the unions above must match what each script's
 * `pageScript` offers.
 */
function caller<Name extends string>(script: string) {
  // Arguments travel as JSON, so `'applyText', 'a', undefined` becomes
  // `pageScript.applyText(...["a",null])`. The wrapping function keeps the script's declarations
  // local, letting repeated calls declare them again.
  return (page: EditedPage, name: Name, ...values: unknown[]): Promise<unknown> =>
    page.runScript(`(() => { ${script}\nreturn pageScript.${name}(...${JSON.stringify(values)}); })()`);
}
