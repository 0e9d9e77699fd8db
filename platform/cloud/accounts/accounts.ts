import { randomBytes, randomInt, randomUUID } from 'node:crypto';
import { join } from 'node:path';
import { Refusal } from '../http/envelope.ts';
import { localTime } from '../http/local-time.ts';
import { DocumentFolder } from '../store/document-folder.ts';

const CODE_LIFETIME_MS = 5 * 60_000;
const CODE_INTERVAL_MS = 60_000;
const CODE_TRIES = 5;
const FIRST_BALANCE = 100;

export interface Account {
  phone: string;
  username: string;
  /** Empty, an address, or a path on this service. */
  avatar: string;
  sessions: string[];
  routerKeys: RouterKey[];
  /** Keys for programs of the user's own, with whatever fields they were given. */
  apiKeys: ApiKey[];
  balance: number;
}

export interface ApiKey {
  id: string;
  apiKey: string;
  [field: string]: unknown;
}

interface RouterKey {
  id: string;
  name: string;
  apiKey: string;
  createTime: string;
  disabled: boolean;
  /** The key that the program creates after a login. Every list shows this key in full. */
  standard: boolean;
}

export interface SmsCode {
  phone: string;
  code: string;
  sentAt: number;
  wrongTries: number;
}

/** Who may sign in, with what code, and what each account holds. */
export class Accounts {
  private readonly accounts: DocumentFolder<Account>;
  private readonly codes: DocumentFolder<SmsCode>;

  constructor(
    folder: string,
    private readonly now: () => number = Date.now,
  ) {
    this.accounts = new DocumentFolder(join(folder, 'accounts'));
    this.codes = new DocumentFolder(join(folder, 'sms-codes'));
  }

  /** A used code can be replaced at once, so that a user who signs out can sign in again. */
  sendCode(phone: string): SmsCode {
    const last = this.codes.get(phone);
    if (last && this.now() - last.sentAt < CODE_INTERVAL_MS) throw new Refusal(1002, '操作过于频繁，请稍后再试');
    const code = String(randomInt(1_000_000)).padStart(6, '0');
    return this.codes.save(phone, { phone, code, sentAt: this.now(), wrongTries: 0 });
  }

  /** The codes that are still valid, newest first. */
  validCodes(): SmsCode[] {
    return [...this.codes.all()].filter((code) => this.isValid(code)).sort((a, b) => b.sentAt - a.sentAt);
  }

  /** Spends the code and opens a session; an unknown phone number makes a new account. */
  signIn(phone: string, code: string): { account: Account; session: string } {
    const sent = this.codes.get(phone);
    const open = sent && this.isValid(sent);
    if (!open || sent.code !== code) {
      if (open) this.codes.save(phone, { ...sent, wrongTries: sent.wrongTries + 1 });
      throw new Refusal(1003, '验证码错误或已过期');
    }
    this.codes.delete(phone);
    const session = randomBytes(32).toString('base64url');
    const account = this.accounts.get(phone) ?? this.newAccount(phone);
    return { account: this.change(account, { sessions: [...account.sessions, session] }), session };
  }

  signOut(session: string): void {
    const account = this.ofSession(session);
    if (account) this.change(account, { sessions: account.sessions.filter((open) => open !== session) });
  }

  ofPhone(phone: string): Account | undefined {
    return this.accounts.get(phone);
  }

  ofSession(session: string): Account | undefined {
    for (const account of this.accounts.all()) if (account.sessions.includes(session)) return account;
    return undefined;
  }

  ofRouterKey(apiKey: string): Account | undefined {
    for (const account of this.accounts.all())
      if (account.routerKeys.some((key) => key.apiKey === apiKey && !key.disabled)) return account;
    return undefined;
  }

  /** `account` must be the current record: one that was read before an `await` would restore old sessions. */
  change(account: Account, changes: Partial<Omit<Account, 'phone'>>): Account {
    return this.accounts.save(account.phone, { ...account, ...changes });
  }

  addRouterKey(account: Account, name: string): RouterKey {
    const key = this.newRouterKey(name, false);
    this.change(account, { routerKeys: [...account.routerKeys, key] });
    return key;
  }

  deleteRouterKey(account: Account, id: string): void {
    const deleted = account.routerKeys.find((key) => key.id === id);
    if (!deleted) throw unknownKey();
    const rest = account.routerKeys.filter((key) => key !== deleted);
    // The program finds a key after every login, also when the user has deleted the former one.
    this.change(account, { routerKeys: deleted.standard ? [this.newRouterKey(deleted.name, true), ...rest] : rest });
  }

  private newAccount(phone: string): Account {
    return {
      phone,
      username: `用户${phone.slice(-4)}`,
      avatar: '',
      sessions: [],
      routerKeys: [this.newRouterKey('Velmor', true)],
      apiKeys: [],
      balance: FIRST_BALANCE,
    };
  }

  private newRouterKey(name: string, standard: boolean): RouterKey {
    const apiKey = `sk-${randomBytes(24).toString('hex')}`;
    return { id: randomUUID(), name, apiKey, createTime: localTime(this.now()), disabled: false, standard };
  }

  private isValid(code: SmsCode): boolean {
    return this.now() - code.sentAt < CODE_LIFETIME_MS && code.wrongTries < CODE_TRIES;
  }
}

export function unknownKey(): Refusal {
  return new Refusal(1004, '该 API key 不存在或已删除');
}
