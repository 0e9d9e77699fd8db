/*
 * Turns data that the caller has already looked up into whole pages, in the language that the
 * request asks for. Each page picks its words with `wordsFor`, builds rows, puts them into a card
 * and hands the result to `page`, which adds the frame and makes the response. Nothing here reads
 * a store or checks a token: a missing value arrives as null or undefined and selects another
 * text.
 */
import type { Context } from 'hono';
import { html } from 'hono/html';
import type { Account, SmsCode } from '../accounts/accounts.ts';
import { localTime } from '../http/local-time.ts';
import { card, type Markup, page, wordsFor } from './page.ts';

/**
 * For `codes`, null and an empty list differ: null points the reader to the terminal, while []
 * shows the list with its "No code yet" row.
 */
export function homePage(c: Context, codes: SmsCode[] | null, modelServerUrl: string | undefined) {
  const t = wordsFor(c);
  const lead = t(
    '登录、模型路由、技能市场和远程访问都由这台电脑提供，不需要互联网。',
    'Sign-in, the model router, the skill hub and remote access run on this computer and need no internet.',
  );
  const model = modelServerUrl
    ? row(t('已设置模型服务', 'A model server is set'), new URL(modelServerUrl).host)
    : row(
        t('没有连接模型', 'No model is connected'),
        t(
          '把 VELMOR_MODEL_URL 设为模型服务的地址，然后重新启动本地云。',
          'Set VELMOR_MODEL_URL to the address of a model server, and start the local cloud again.',
        ),
      );
  const whereCodesAre = row(
    t('验证码显示在终端里', 'Codes appear in the terminal'),
    t('请查看启动本地云的那个终端。', 'Look at the terminal that started the local cloud.'),
  );
  return page(c, t('本地云正在运行', 'The local cloud is running'), lead, [
    html`<h2>${t('验证码', 'Sign-in codes')}</h2>`,
    codes ? codeList(c, codes) : card(whereCodesAre),
    html`<h2>${t('模型', 'Model')}</h2>`,
    card(model),
  ]);
}

export function codesPage(c: Context, codes: SmsCode[]) {
  const t = wordsFor(c);
  const lead = t(
    '本地云不发送短信。每个验证码 5 分钟内有效，只能使用一次。',
    'The local cloud sends no text messages. Each code works once, for 5 minutes.',
  );
  return page(c, t('验证码', 'Sign-in codes'), lead, codeList(c, codes));
}

export function balancePage(c: Context, account: Account | undefined) {
  const t = wordsFor(c);
  const lead = t('本地云不计费，也不需要充值。', 'The local cloud charges nothing and needs no top-up.');
  // The caller passes undefined when no account belongs to the token, and the page then says that
  // the link has expired, still with status 200. A balance of 100 is shown as "100.00".
  const content = account
    ? row(account.username, account.phone, account.balance.toFixed(2))
    : row(t('这个链接已失效', 'This link has expired'), t('请在 Velmor 中重新打开。', 'Open it from Velmor again.'));
  return page(c, t('余额', 'Balance'), lead, card(content));
}

export function termsPage(c: Context) {
  const t = wordsFor(c);
  const lead = t('适用于在这台电脑上运行的本地云。', 'For the local cloud that runs on this computer.');
  const rows = [
    row(
      t('用途', 'Purpose'),
      t(
        '本地云用于开发、测试和没有互联网的环境，按现状提供。',
        'It serves development, tests and machines without internet, as it is.',
      ),
    ),
    row(
      t('账号', 'Accounts'),
      t(
        '手机号不经核实。能看到本地云终端的人都能看到验证码，也就能登录任何账号。',
        'Phone numbers are not verified. Whoever can see the local cloud’s terminal can read the codes, and so sign in to any account.',
      ),
    ),
    row(
      t('其他服务', 'Other services'),
      t(
        '你连接的模型和工具适用其提供方的条款。',
        'Models and tools that you connect come under the terms of their providers.',
      ),
    ),
  ];
  return page(c, t('服务协议', 'Terms of Service'), lead, card(rows));
}

export function privacyPage(c: Context) {
  const t = wordsFor(c);
  const lead = t('本地云保存什么，又把什么发往别处。', 'What the local cloud keeps, and what it sends elsewhere.');
  const rows = [
    row(
      t('保存的内容', 'What is kept'),
      t(
        '账号、密钥、对话、上传的文件和反馈，未加密地保存在本地云的数据文件夹中。',
        'Accounts, keys, conversations, uploads and feedback lie in its data folder, not encrypted.',
      ),
    ),
    row(
      t('发往别处的内容', 'What leaves'),
      t(
        '只有设置了模型服务时，发给模型的请求才会转交给它。',
        'Only requests to a model, and only to the model server that you have set.',
      ),
    ),
    row(
      t('删除', 'Deleting'),
      t('停止本地云并删除它的数据文件夹即可。', 'Stop the local cloud and delete its data folder.'),
    ),
  ];
  return page(c, t('隐私政策', 'Privacy Policy'), lead, card(rows));
}

/** The page's script keeps this element up to date. */
function codeList(c: Context, codes: SmsCode[]): Markup {
  const t = wordsFor(c);
  const rows = codes.map(({ phone, code, sentAt }) => row(phone, localTime(sentAt), code));
  // Stands in the card when the list is empty, so that the element with the id "codes" exists
  // before the first code arrives.
  const none = row(
    t('还没有验证码', 'No code yet'),
    t(
      '在 Velmor 的登录窗口点击“获取验证码”，它就会出现在这里。',
      'Press “Get Code” in Velmor’s sign-in window, and it appears here.',
    ),
  );
  // A test finds the codes through this id and the `code` element that `row` makes, so the two
  // must change together.
  return html`<div id="codes" aria-live="polite">${card(rows.length > 0 ? rows : none)}</div>`;
}

/**
 * Without a figure the expression yields undefined, which the `html` tag renders as nothing.
 */
function row(title: string, detail: string, figure?: string): Markup {
  return html`<div class="row">
    <span class="lines">${title}<small>${detail}</small></span>${figure && html`<code class="figure">${figure}</code>`}
  </div>`;
}
