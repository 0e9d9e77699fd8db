/*
 * Shows message boxes and file choosers as windows and turns what the user does in them into the
 * result of a promise. A call builds the content, opens a window whose start script carries it,
 * serves the calls that come back over the page's link, and waits for the window to close. The
 * answer sits in a local variable that begins as the cancelled one, so the promise settles however
 * the window goes. The language last reported by a page and the folder of the last choice carry
 * over to later dialogs.
 */
import { existsSync } from 'node:fs';
import { basename, dirname, isAbsolute, join, parse } from 'node:path';
import { startScript } from '../channel/page-link.ts';
import { DIALOG_DOCUMENT } from '../channel/page-server.ts';
import dialogPageScript from '../in-page/dialog-page.ts?page-script';
import type { DesktopShell, Dialogs, FileFilter, MessageBoxOptions, OpenResult, WindowOptions } from '../shell.ts';
import { chosenFolder } from '../user-folders.ts';
import type { AppWindow } from '../windows/app-window.ts';
import type { AppWindows } from '../windows/app-windows.ts';
import { centredIn } from '../windows/window-opener.ts';
import type { ChooserContent, ChooserMode, Language, MessageContent } from './dialog-calls.ts';
import { DIALOG_TEXTS } from './dialog-texts.ts';
import { createFolder, judgeChoice, listFolder } from './file-choice.ts';

/** Its height follows its text. */
const MESSAGE_SIZE = { width: 420, height: 164, resizable: false };
const CHOOSER_SIZE = { width: 760, height: 500, minWidth: 600, minHeight: 360 };

/**
 * What the file dialogs have in common. Each passes its own options on, and `showChooser` fills in
 * what is absent.
 */
interface ChooserOptions {
  title?: string;
  filters?: FileFilter[];
  canCreate?: boolean;
  defaultPath?: string;
}

/** Message boxes and file dialogs, each a small window with a page of the shell's own. */
export class DialogWindows implements Dialogs {
  /**
   * Follows whichever page reported last. A tag such as "en-GB" gives 'en', and a tag that does
   * not begin with "en" gives 'zh'.
   */
  private language: Language = 'zh';
  /**
   * Where a chooser begins when the caller gives no absolute path: the folder that holds the last
   * choice, which for a chosen folder is its parent.
   */
  private lastFolder: string;
  private errorShown = false;

  constructor(
    private readonly windows: AppWindows,
    programName: string,
    private readonly paths: DesktopShell['paths'],
  ) {
    this.lastFolder = paths.home;
    windows.on('opened', ({ window }) => {
      window.page.link.serve({
        noteLanguage: (tag) => {
          this.language = tag.startsWith('en') ? 'en' : 'zh';
        },
      });
      window.page.link.serveBlocking({
        showBox: async ({ kind, text }) => {
          const { ok, cancel } = DIALOG_TEXTS[this.language];
          const buttons = kind === 'confirm' ? [ok, cancel] : [ok];
          const box = { kind: 'information', title: programName, message: text, buttons, window } as const;
          // The last button stands for closing the box. With two buttons that is index 1 and gives
          // false; with one it is index 0, so the result is true either way.
          return (await this.showMessage({ ...box, cancelButton: buttons.length - 1 })) === 0;
        },
      });
    });
  }

  async showMessage(options: MessageBoxOptions): Promise<number> {
    return (await this.showBox(options, options.kind)).index;
  }

  async askText({ text, ...options }: Parameters<Dialogs['askText']>[0]): Promise<string | null> {
    const { index, input } = await this.showBox({ ...options, cancelButton: 1 }, 'information', text);
    // Closing the box leaves index 1 and so gives null, which keeps a cancelled question apart
    // from an empty text that was confirmed.
    return index === 0 ? input : null;
  }

  /** An error that repeats itself would fill the screen with boxes, so one waits for the user and the terminal gets all. */
  showError(title: string, text: string): void {
    console.error(`${title}: ${text}`);
    if (this.errorShown) return;
    this.errorShown = true;
    this.showFailure(title, text)
      // The shell has not started; raised, this would be the next error to show.
      .catch(() => undefined)
      .finally(() => (this.errorShown = false));
  }

  /** Resolves when the user has closed the message. */
  async showFailure(title: string, text: string): Promise<void> {
    await this.showBox({ title, message: title, detail: text, buttons: [DIALOG_TEXTS[this.language].ok] }, 'error');
  }

  async openFiles(options: Parameters<Dialogs['openFiles']>[0]): Promise<OpenResult> {
    return openResultOf(await this.showChooser(options.multiple ? 'files' : 'file', options));
  }

  async openFolder(options: Parameters<Dialogs['openFolder']>[0]): Promise<OpenResult> {
    return openResultOf(await this.showChooser('folder', options));
  }

  async saveFile(options: Parameters<Dialogs['saveFile']>[0]): ReturnType<Dialogs['saveFile']> {
    const [filePath] = await this.showChooser('save', { ...options, canCreate: true });
    // A cancelled chooser gives an empty list, so `filePath` is undefined here.
    return filePath ? { canceled: false, filePath } : { canceled: true };
  }

  private async showBox(
    options: Omit<MessageBoxOptions, 'kind'>,
    kind: MessageContent['kind'],
    input: string | null = null,
  ): Promise<{ index: number; input: string }> {
    const { title, message, detail = '', buttons, defaultButton = 0, cancelButton = 0, signal } = options;
    // `window` makes the box modal, while `inFrontOf` only keeps it above a window that stays
    // usable. Given `window` alone, the box gets that as its parent too.
    const { window, inFrontOf = window } = options;
    const parent = inFrontOf && this.windows.find(inFrontOf.id);
    const area = (await parent?.bounds()) ?? this.windows.displays()[0]?.workArea;
    // The answer for every end without a pressed button: Escape, the close button, the signal, or
    // the closing of a covered parent.
    let pressed = { index: cancelButton, input: '' };
    // The parent may have closed and the signal may have fired while its bounds were awaited. A
    // listener added to a signal that has already fired is not called, so the box would stay open.
    if (parent?.isDestroyed() || signal?.aborted) return pressed;
    const choice = { buttons, defaultButton, cancelButton };
    const content: MessageContent = { type: 'message', kind, message, detail, input, ...choice };
    const position = area && centredIn(area, MESSAGE_SIZE);
    const box = this.open({ ...MESSAGE_SIZE, title, position }, content, parent);
    if (parent && window) cover(parent, box);

    box.page.link.serve({
      // The page reports its height once it has laid out the text. The box is centred again in the
      // same area, as growing would otherwise leave it off centre.
      fitDialog: (height) => {
        box.setSize(MESSAGE_SIZE.width, height);
        if (area) box.move(centredIn(area, box.getSize()));
      },
      pressButton: (press) => {
        pressed = press;
        box.destroy();
      },
    });
    // The signal only closes the window, so the caller gets the cancel button's index and no
    // rejection.
    signal?.addEventListener('abort', () => box.destroy());
    await closing(box);
    return pressed;
  }

  /** Resolves to no paths when the user cancels. */
  private async showChooser(mode: ChooserMode, options: ChooserOptions): Promise<string[]> {
    const { language } = this;
    const { title = DIALOG_TEXTS[language].titles[mode], filters = [], canCreate = false, defaultPath = '' } = options;
    // "/work/board.png" begins in /work and offers "board.png". A relative "work/board.png" begins
    // in the last folder, and only its name is used.
    const offered = isAbsolute(defaultPath) ? dirname(defaultPath) : this.lastFolder;
    // No parent is passed, so a chooser stands by itself and several can be open at once.
    const chooser = this.open(
      { ...CHOOSER_SIZE, title },
      {
        type: 'chooser',
        mode,
        language,
        folder: existsSync(offered) ? offered : this.paths.home,
        name: basename(defaultPath),
        filters,
        canCreateFolder: canCreate,
        places: this.places(),
      },
    );

    let chosen: string[] = [];
    chooser.page.link.serve({
      listFolder,
      createFolder,
      choose: async (choice) => {
        const verdict = await judgeChoice(mode, choice);
        // Only a verdict with paths ends the dialog. With a refusal or a folder to enter, the
        // window stays and the page gets the verdict to act on.
        if ('paths' in verdict) {
          chosen = verdict.paths;
          chooser.destroy();
        }
        return verdict;
      },
    });
    await closing(chooser);
    if (chosen[0]) this.lastFolder = dirname(chosen[0]);
    return chosen;
  }

  /**
   * Opens the window and adds the endings that both kinds of dialog share. The content is a
   * function because the start script has to carry the page's id, which is passed in when the
   * content is asked for.
   */
  private open(options: WindowOptions, content: MessageContent | ChooserContent, parent?: AppWindow): AppWindow {
    const contentOf = (pageId: number) => ({
      address: DIALOG_DOCUMENT,
      script: startScript(dialogPageScript, JSON.stringify({ pageId, title: options.title, content })),
    });
    const dialog = this.windows.create(options, contentOf, parent);
    dialog.page.link.serve({ cancelDialog: () => dialog.destroy() });
    // The dialog could no longer be answered.
    dialog.page.on('process-gone', () => dialog.destroy());
    return dialog;
  }

  /**
   * The user's configured desktop and documents folders come before the usual names under home.
   * Places that do not exist are left out.
   */
  private places(): ChooserContent['places'] {
    const { home, applicationData, downloads } = this.paths;
    const places: ChooserContent['places'] = [
      { name: 'home', path: home },
      { name: 'desktop', path: chosenFolder('DESKTOP', applicationData) ?? join(home, 'Desktop') },
      { name: 'documents', path: chosenFolder('DOCUMENTS', applicationData) ?? join(home, 'Documents') },
      { name: 'downloads', path: downloads },
      { name: 'computer', path: parse(home).root },
    ];
    return places.filter(({ path }) => existsSync(path));
  }
}

/** The parent takes no input while the dialog is there, and the dialog does not outlive the parent. */
function cover(parent: AppWindow, dialog: AppWindow): void {
  dialog.makeModal();
  const uncover = parent.page.ignoreInput();
  // Ended when the dialog closes first, or a parent that stays open would gather one listener for
  // each dialog it has had.
  const stopFollowing = parent.on('closed', () => dialog.destroy());
  dialog.on('closed', () => {
    stopFollowing();
    uncover();
    parent.focus();
  });
}

/**
 * Waits for the event and cannot notice a close that has already happened. Both callers reach it
 * without an await after opening the window.
 */
function closing(window: AppWindow): Promise<void> {
  return new Promise((resolve) => window.on('closed', resolve));
}

function openResultOf(filePaths: string[]): OpenResult {
  return { canceled: filePaths.length === 0, filePaths };
}
