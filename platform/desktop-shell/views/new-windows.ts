import type { PageTarget } from '../chromium/page-target.ts';
import type { EventPayload } from '../chromium/protocol-client.ts';
import type { OpenerFrame, WindowRequest } from '../shell.ts';
import type { PageQuestions } from './page-questions.ts';
import type { Gates } from './view-browser.ts';
import type { ViewFrames, WantedWindow } from './view-frames.ts';
import type { ViewNavigation } from './view-navigation.ts';
import type { ViewScreen } from './view-screen.ts';

type Request = EventPayload<'Fetch.requestPaused'>['request'];

/** An empty page, which no site trusts. */
const NOWHERE = { address: 'about:blank' };

interface NewWindow {
  id: string;
  name: string;
  /** Runs calls in the document that has asked for it. The frame may show one of another site since. */
  script: ReturnType<ViewFrames['scriptOf']>;
  /** What the user had pressed before, as `ViewScreen` counts it. */
  presses: number;
  isEmpty: boolean;
  isClosed: boolean;
}

interface Needs {
  target: PageTarget;
  gates: Gates;
  frames: ViewFrames;
  screen: ViewScreen;
  navigation: ViewNavigation;
  questions: PageQuestions;
  /** Whether the page may go to the address itself. */
  mayLead(request: WindowRequest): boolean;
}

/**
 * The browser opens the new windows of a view's page unseen, because only it knows whether the page may have them. The
 * first request of each is stopped, and the frame that has asked leads the view there itself. So the browser sends what
 * belongs to that frame: cookies, origin, referrer, the content of a form.
 */
export class NewWindows {
  /** A page has one at a time. It may stay empty for long: some pages first ask their server for the address. */
  private window: NewWindow | null = null;
  private wanted: WantedWindow = { name: '' };

  constructor(private readonly needs: Needs) {
    const { target, frames } = needs;
    const { browser } = target.client;
    frames.on('window-wanted', (wanted) => {
      // Nothing is to be loaded from there, and the host's own pages begin there, too.
      if (wanted.clicked?.url === NOWHERE.address) return;
      this.wanted = wanted;
      void wanted.clicked?.decided.then(() => {
        if (this.wanted === wanted) this.wanted = { name: '' };
      });
    });
    target.onDocument(() => this.close());
    target.session.onEnd(() => this.close());
    target.whileAlive(browser.on('Target.targetCreated', ({ targetInfo }) => this.open(targetInfo)));
    // The address of a "blob:" is not requested.
    const follow = ({ targetInfo: { targetId, url } }: EventPayload<'Target.targetInfoChanged'>) => {
      if (targetId !== this.window?.id) return;
      if (url.startsWith('about:')) this.window.isEmpty = true;
      else if (url) void this.lead({ url });
    };
    target.whileAlive(browser.on('Target.targetInfoChanged', follow));
  }

  /** Loads an address as the frame of another view would do that has asked for it in a new window. */
  async load(url: string, opener: OpenerFrame): Promise<void> {
    const { target, gates, frames, navigation } = this.needs;
    // The browser has allowed this file to a local page, which has no cookies.
    if (/^file:/i.test(url)) return navigation.load(url);
    const gate = gates.get(target.id) ?? (() => true);
    const bypassWorkers = (bypass: boolean) => target.session.send('Network.setBypassServiceWorker', { bypass });
    gates.set(target.id, () => 'empty');
    try {
      await bypassWorkers(true);
      await navigation.load(opener.address);
    } finally {
      gates.set(target.id, gate);
      await bypassWorkers(false);
    }
    await frames.scriptOf(target.id)(`leadTo(${JSON.stringify({ url, ...opener })})`, true);
  }

  private open(created: EventPayload<'Target.targetCreated'>['targetInfo']): void {
    const { targetId: id, openerId, openerFrameId, url } = created;
    const { target, gates, frames, screen, navigation } = this.needs;
    const { name, clicked } = this.wanted;
    const frameId = openerFrameId ?? clicked?.frameId;
    if (!frameId || (openerId ?? target.id) !== target.id || (!openerId && url !== clicked?.url)) return;
    this.wanted = { name: '' };
    this.close();
    const script = frames.scriptOf(frameId);
    const window = { id, name, script, presses: screen.presses, isEmpty: false, isClosed: false };
    this.window = window;
    gates.set(id, (request) => {
      if (this.window === window) void this.lead({ ...request, url: request.url + (request.urlFragment ?? '') });
      return false;
    });
    // The host's own scripts count as clicks, too.
    if (!navigation.isBeingUsed()) this.close();
    // A page behind another tab keeps its size when the view gets a new one.
    else target.client.browser.post('Target.activateTarget', { targetId: target.id });
  }

  private async lead({ url, headers = {}, postDataEntries = [] }: Partial<Request> & { url: string }): Promise<void> {
    const { window } = this;
    const { screen, navigation, questions, mayLead } = this.needs;
    if (!window || window.isClosed) return;
    this.closeTarget(window);
    // The page answers this only after its own question to the user, which `asksToStay` would end.
    const found = await window.script('opener()');
    const { name, script, isEmpty, presses } = window;
    const isLate = isEmpty && presses !== screen.presses;
    // The question tells the page that it is being left, so one that stays anyway is not asked.
    const keepsPage = isLate || navigation.isTyped || (await questions.asksToStay());
    // The page has gone on by itself.
    if (this.window !== window) return;
    this.window = null;

    const enctype = headers['Content-Type']?.split(';')[0];
    const request = { url, hasReferrer: 'Referer' in headers, enctype, ...formIn(postDataEntries) };
    const opener = { ...NOWHERE, ...(found as Partial<OpenerFrame> | undefined), ...request };
    const inFront = !isLate && navigation.isBeingUsed();
    const hasFiles = postDataEntries.some(({ bytes }) => bytes === undefined);
    // The files are known to the frame alone.
    if (!hasFiles && !mayLead({ url, name, keepsPage, inFront, opener })) return;
    const hasLed = found !== undefined && (await script(`leadTo(${JSON.stringify(request)})`, true));
    if (hasLed === false) await this.load(url, { ...opener, ...NOWHERE });
  }

  private close(): void {
    if (this.window) this.closeTarget(this.window);
    this.window = null;
  }

  private closeTarget(window: NewWindow): void {
    window.isClosed = true;
    this.needs.target.client.browser.post('Target.closeTarget', { targetId: window.id });
  }
}

/** What a form sends, unless only its frame can tell that: in parts, or in another encoding than UTF-8. */
function formIn(content: NonNullable<Request['postDataEntries']>): Pick<OpenerFrame, 'form'> {
  const text = Buffer.concat(content.map(({ bytes = '' }) => Buffer.from(bytes, 'base64'))).toString();
  const fields = new URLSearchParams(text);
  return String(fields) === text ? { form: { charset: 'utf-8', fields: [...fields] } } : {};
}
