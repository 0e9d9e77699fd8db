import type { PageLink } from '../channel/page-link.ts';
import type { PageView, Rectangle, Unsubscribe } from '../shell.ts';
import type { WindowPage } from '../windows/window-page.ts';
import { BrowserView } from './browser-view.ts';

interface Shown {
  view: BrowserView;
  /** Where the host has laid it; an embedded view is placed by the page. */
  at?: Rectangle;
  subscriptions: Unsubscribe[];
}

/** The views that one window shows. Its page reaches these and no others. */
export class WindowViews {
  private readonly shown = new Map<number, Shown>();
  private readonly link: PageLink;

  constructor(
    private readonly page: WindowPage,
    /** Null when the page may not contain its own views. */
    private readonly createEmbedded: ((partition: string) => BrowserView) | null,
  ) {
    this.link = page.link;
    const screenOf = async (id: number) => this.shown.get(id)?.view.screen();
    this.link.serve({
      createView: ({ partition, address }) => this.embed(partition, address),
      destroyView: (id) => this.shown.get(id)?.view.destroy(),
      resizeView: async ({ id, ...size }) => (await screenOf(id))?.resize(size),
      setViewKeyboard: async ({ id, present }) => (await screenOf(id))?.setKeyboard(present),
      nextViewPicture: async (id) => (await screenOf(id))?.nextPicture() ?? null,
      sendViewInput: async ({ id, input }) => (await screenOf(id))?.send(input),
      copyInView: async ({ id, command, by }) => (await screenOf(id))?.copy(command, by),
      viewCursor: async ({ id, x, y }) => (await (await screenOf(id))?.cursorAt(x, y)) ?? '',
    });
    this.link.onDocumentGone(() => {
      for (const { view } of this.shown.values()) {
        if (view.type === 'embedded') view.destroy();
        else stopPictures(view);
      }
    });
    page.on('load-finished', () => {
      for (const { view } of this.shown.values()) this.tellPlace(view);
    });
    page.on('destroyed', () => {
      for (const { view } of this.shown.values()) if (view.type === 'native') this.remove(view);
    });
  }

  place(view: PageView, at: Rectangle): void {
    if (!(view instanceof BrowserView) || view.type !== 'native' || view.isDestroyed()) return;
    (this.shown.get(view.id) ?? this.add(view)).at = at;
    this.tellPlace(view);
  }

  remove({ id }: PageView): void {
    const shown = this.shown.get(id);
    if (!shown) return;
    this.shown.delete(id);
    for (const unsubscribe of shown.subscriptions) unsubscribe();
    stopPictures(shown.view);
    if (shown.at) this.link.tell('removeView', id);
  }

  private tellPlace({ id, interactive }: BrowserView): void {
    const at = this.shown.get(id)?.at;
    if (at && this.page.isLive()) this.link.tell('placeView', { id, at, interactive });
  }

  private embed(partition: string, address: string): number {
    if (!this.createEmbedded) throw new Error('This window holds no page views of its own.');
    const { view } = this.add(this.createEmbedded(partition));
    // A failure reaches the host as the view's event.
    view.loadUrl(address).catch(() => undefined);
    return view.id;
  }

  private add(view: BrowserView): Shown {
    const subscriptions = [
      view.on('dom-ready', () => this.link.tell('viewReady', view.id)),
      view.on('focus-wanted', () => this.link.tell('focusView', view.id)),
      view.on('interactive-changed', () => this.tellPlace(view)),
      view.on('effect', (effect) => this.link.tell('viewEffect', { id: view.id, effect })),
      view.on('destroyed', () => this.remove(view)),
    ];
    const shown = { view, subscriptions };
    this.shown.set(view.id, shown);
    return shown;
  }
}

/** The next viewer starts a new stream, and so gets a picture even of a page that does not change. */
function stopPictures(view: BrowserView): void {
  void view.screen().then((screen) => screen?.stopPictures());
}
