/*
 * Connects view messages from the host to elements of the page. Both kinds of view, those the host
 * places and those the page embeds, share one map from view id to element and surface, so messages
 * find either kind by id. A message for an id that is not in the map does nothing, except
 * "placeView", which adds it.
 */
import type { PageViewElement } from '../../page-contract.ts';
import { draw } from '../draw.ts';
import type { HostLink } from '../host-link.ts';
import { ViewSurface } from './view-surface.ts';

const ABOVE_EVERYTHING = '2147483647';

type ShownViews = Map<number, { element: HTMLElement; surface: ViewSurface }>;

/** Lets a page show views: those that the host places over it and, with `mayEmbed`, its own `<page-view>` elements. */
export function installViews(link: HostLink, mayEmbed: boolean): void {
  const shown: ShownViews = new Map();
  link.on('viewReady', (id) => {
    shown.get(id)?.surface.closePopups();
    shown.get(id)?.element.dispatchEvent(new Event('dom-ready'));
  });
  link.on('viewEffect', ({ id, effect }) => shown.get(id)?.surface.apply(effect));
  link.on('focusView', (id) => shown.get(id)?.surface.focus());
  link.on('placeView', ({ id, at, interactive }) => {
    const element = shown.get(id)?.element ?? document.documentElement.appendChild(draw('div'));
    const bounds = { left: `${at.x}px`, top: `${at.y}px`, width: `${at.width}px`, height: `${at.height}px` };
    Object.assign(element.style, { position: 'fixed', zIndex: ABOVE_EVERYTHING, ...bounds });
    element.inert = !interactive;
    // The first placement makes the surface; later ones only move the box and switch `inert`.
    if (!shown.has(id)) shown.set(id, { element, surface: new ViewSurface(element, link, id) });
  });
  link.on('removeView', (id) => {
    shown.get(id)?.surface.stop();
    shown.get(id)?.element.remove();
    // Removing an embedded element triggers `disconnectedCallback`, which first awaits. By then
    // this entry is gone, so no "destroyView" goes back.
    shown.delete(id);
  });
  if (mayEmbed) defineElement(link, shown);
}

function defineElement(link: HostLink, shown: ShownViews): void {
  class EmbeddedView extends HTMLElement implements PageViewElement {
    #making: Promise<number> | null = null;
    #id: number | null = null;

    getViewId(): number | null {
      return this.#id;
    }

    connectedCallback(): void {
      // A moved element connects again and keeps its view.
      this.#making ??= this.#make();
    }

    async disconnectedCallback(): Promise<void> {
      // If the element goes while "createView" is pending, this waits for the id, so that the view
      // can still be destroyed.
      const id = await this.#making;
      // An element that was only moved is back by now.
      if (id === null || this.isConnected || !shown.has(id)) return;
      shown.get(id)?.surface.stop();
      shown.delete(id);
      link.tell('destroyView', id);
      // Lets a later insertion create a new view from the attributes of that time.
      this.#making = null;
      this.#id = null;
    }

    async #make(): Promise<number> {
      const id = await link.ask('createView', {
        partition: this.getAttribute('partition') ?? '',
        address: this.getAttribute('src') || 'about:blank',
      });
      this.#id = id;
      shown.set(id, { element: this, surface: new ViewSurface(this, link, id) });
      return id;
    }
  }
  customElements.define('page-view', EmbeddedView);
}
